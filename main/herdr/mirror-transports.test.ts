/*
 * Tests the local and the remote transport against a real socket server in a temporary folder.
 * Each test sets answer, which decides what the server does with the id in the first line it reads
 * on a connection. The local cases cover framing, refusals, timeouts and the life of an event
 * stream; the remote ones replace the forward by an object that leads to the same socket or to
 * none. One local transport serves all the local tests, which works since it opens a connection
 * for each call.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { LocalMirrorTransport } from './local-mirror-transport.ts'
import { RemoteMirrorTransport } from './remote-mirror-transport.ts'

/**
 * Socket paths may hold only about a hundred bytes, so the folder has a short name.
 */
const folder = mkdtempSync('/tmp/or-')
const path = join(folder, 'herdr.sock')
const transport = new LocalMirrorTransport(path)

/** What the other end does once it was asked something. */
let answer: (socket: Socket, id: string) => void
let server: Server
beforeEach(async () => {
  server = createServer((socket) => {
    socket.on('error', () => {})
    const lines = createInterface({ input: socket }).on('error', () => {})
    lines.once('line', (line) => answer(socket, JSON.parse(line).id))
  })
  await new Promise<void>((listening) => server.listen(path, listening))
})
afterEach(async () => {
  // What it has not heard yet would be answered by the next test.
  await new Promise((closed) => server.close(closed))
  rmSync(path, { force: true })
})

const say = (...messages: unknown[]) => messages.map((message) => `${JSON.stringify(message)}\n`).join('')
const error = (message?: string) => ({ error: { message } })

test('an answer is known by its id, and may come in pieces', async () => {
  answer = (socket, id) => {
    // An empty line, an array, something that is no JSON and an answer with a foreign id come
    // first and must be passed over.
    const bytes = Buffer.from(`\r\n[]\nnonsense\n${say({ id: 'another', result: 1 }, { id, result: 'où' })}`)
    // One byte at a time, so that even the two bytes of ù are written apart and must be joined
    // before decoding.
    for (const byte of bytes) socket.write(Buffer.of(byte))
  }
  expect(await transport.request('session.snapshot', {})).toBe('où')
})

/**
 * One byte more than 8 MiB, without a line end.
 */
const huge = 'x'.repeat(8 * 1024 * 1024 + 1)
test.each<[string, typeof answer, string, string]>([
  ['refuses', (socket, id) => socket.write(say({ id, ...error('not now') })), 'not now', 'not now'],
  [
    'refuses without a word',
    (socket, id) => socket.write(say({ id, ...error() })),
    'herdr error on ask',
    'events.subscribe rejected',
  ],
  [
    'hangs up',
    (socket) => socket.destroy(),
    'herdr socket closed before ask response',
    'herdr events connection closed before ack',
  ],
  [
    'never ends its line',
    (socket) => socket.write(huge),
    'herdr mirror socket exceeded max NDJSON buffer on ask',
    'herdr events socket exceeded max NDJSON buffer',
  ],
])('a server that %s fails the call', async (_, behaviour, requestError, eventsError) => {
  answer = behaviour
  await expect(transport.request('ask', {})).rejects.toThrow(requestError)
  await expect(
    transport.openEvents(
      [],
      () => {},
      () => {},
    ),
  ).rejects.toThrow(eventsError)
})

test('a server that says nothing is given up', async () => {
  answer = () => {}
  await expect(transport.request('ask', {}, 20)).rejects.toThrow('herdr socket timeout on ask')
})

test('events count from the acknowledgement on, and their end is told once, unless it was asked for', async () => {
  const event = (name: string) => ({ event: name, data: {} })
  const sockets: Socket[] = []
  answer = (socket, id) => {
    sockets.push(socket)
    // One write holds all three: early comes before the acknowledgement and is dropped, first
    // comes right behind it and is heard.
    socket.write(say(event('early'), { id, result: {} }, event('first')))
  }
  // A listener that throws must not keep later events from being heard.
  const heard = vi.fn(() => {
    throw new Error('of the listener')
  })
  const ended = vi.fn()
  await transport.openEvents([], heard, ended)
  // The last event goes out together with the end of the connection, and still has to be heard.
  sockets[0]!.end(say(event('last')))
  await vi.waitFor(() => expect(ended.mock.calls).toEqual([['events connection closed']]))
  expect(heard.mock.calls).toEqual([[event('first')], [event('last')]])

  const close = await transport.openEvents([], heard, ended)
  close()
  await vi.waitFor(() => expect(sockets[1]!.destroyed).toBe(true))
  expect(ended).toHaveBeenCalledOnce()
})

test('a forward is shared, and opened again when it is gone', async () => {
  answer = (socket, id) => socket.write(say({ id, result: 'yes' }))
  const forwards: { end: () => void; close: () => Promise<void> }[] = []
  let localSocket = path
  const remote = new RemoteMirrorTransport(async () => {
    const { promise: closed, resolve: end } = Promise.withResolvers<void>()
    const close = vi.fn(async () => end())
    forwards.push({ end, close })
    return { localSocket, closed, close }
  })
  const ask = () => remote.request('ask', {})
  expect(await Promise.all([ask(), ask()])).toEqual(['yes', 'yes'])
  // Two requests at once wait for the same forward.
  expect(forwards).toHaveLength(1)

  forwards[0]!.end()
  // Gives the transport a turn to notice that the forward has ended.
  await new Promise(setImmediate)
  localSocket = join(folder, 'gone.sock')
  await expect(ask()).rejects.toThrow('ENOENT')
  localSocket = path
  // The forward that led nowhere is not kept, so this request opens another and gets through.
  expect(await ask()).toBe('yes')

  remote.dispose()
  await expect(ask()).rejects.toThrow('transport disposed')
  await vi.waitFor(() => forwards.forEach(({ close }) => expect(close).toHaveBeenCalled()))
})

test('a forward that comes too late is closed', async () => {
  const opening = Promise.withResolvers<void>()
  const close = vi.fn(async () => {})
  const remote = new RemoteMirrorTransport(async () => {
    await opening.promise
    return { localSocket: path, closed: new Promise(() => {}), close }
  })
  const request = remote.request('ask', {})
  remote.dispose()
  // The forward arrives only now, after the transport was disposed, so the transport itself has to
  // close it.
  opening.resolve()
  await expect(request).rejects.toThrow('transport disposed')
  expect(close).toHaveBeenCalledOnce()
})
