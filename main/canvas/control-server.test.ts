/*
 * Runs a real control server on a socket in a temporary set of canvases and talks to it as a
 * client would, mostly from this process and once from a separate one. Every test starts with a
 * fresh server under default limits; those that need other limits or a held read replace it
 * through restartServer. The shared server variable must point at the running server, because the
 * helpers connect to its path and the cleanup closes it. Places are freed some time after an
 * answer, so tests that wait for one poll instead of asking once.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { lstatSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { createConnection } from 'node:net'
import type { Socket } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { openCanvases } from './canvases.fixture.ts'
import { startCanvasControlServer } from './control-server.ts'
import type { CanvasControlLimits, CanvasControlOptions, CanvasControlServer } from './control-server.ts'

let canvases: Awaited<ReturnType<typeof openCanvases>>
let server: CanvasControlServer

const snapshots = { bundles: [] }
/**
 * Options are spread last, so a test can replace a default such as currentSnapshots.
 */
const start = (limits?: CanvasControlLimits, options?: Partial<CanvasControlOptions>) =>
  startCanvasControlServer(
    { home: canvases.home, run: canvases.run, currentSnapshots: async () => snapshots, ...options },
    limits,
  )

/** Closes the server of the last test and starts another. */
async function restartServer(...args: Parameters<typeof start>): Promise<void> {
  // The old server has to go first: a second one in the same directory is refused while the first
  // holds the lease.
  await server.close()
  server = await start(...args)
}

beforeEach(async () => {
  canvases = await openCanvases()
  server = await start()
})
afterEach(async () => {
  // Some tests have closed the server by now, so this relies on close being callable more than
  // once.
  await server.close()
  await canvases.discard()
})

async function connect(): Promise<Socket> {
  const socket = createConnection(server.socketPath)
  // Node throws an 'error' event that nobody listens for, and the server may cut a connection
  // while a test is still writing to it.
  socket.on('error', () => {})
  await once(socket, 'connect')
  return socket
}

/**
 * Leaves its own side open, so the server must answer on the line feed alone. Reading finishes
 * only when the server ends the connection, and JSON.parse would throw on a second answer.
 */
async function send(...chunks: (string | Buffer)[]): Promise<any> {
  const socket = await connect()
  for (const chunk of chunks) {
    socket.write(chunk)
    // Gives the event loop a turn, so that the pieces can arrive as separate chunks.
    await new Promise(setImmediate)
  }
  return JSON.parse(await text(socket))
}

const request = (members: object = {}) =>
  JSON.stringify({ protocol_version: 'orlend-canvas-control/v1', op: 'list', ...members })
const refused = (code: string, message: unknown) => ({
  ok: false,
  error: { code, message, retryable: false },
})

test('another process lists and reads the canvases', async () => {
  const { run, service, home } = canvases
  const node = { id: 'é', type: 'text', x: 0, y: 0, width: 1, height: 1, text: 'é' } as const
  await run(service.write('plan', { nodes: [node], edges: [] }))
  await run(service.create('a'))

  // With -e there is no script file in argv, so argv[1] is the socket path and argv[2] the request
  // line. The client ends its side right after the line and still expects the answer.
  const script = `
    const socket = require('node:net').createConnection(process.argv[1])
    socket.end(process.argv[2] + '\\n')
    socket.pipe(process.stdout)`
  const ask = async (line: string) => {
    const client = spawn(process.execPath, ['-e', script, `${home}/.orlend/canvas/control.sock`, line])
    return JSON.parse(await text(client.stdout))
  }
  const modifiedAt = expect.any(String)
  expect(await ask(request({ id: 'first' }))).toEqual({
    protocol_version: 'orlend-canvas-control/v1',
    ok: true,
    op: 'list',
    data: [
      { name: 'a', modifiedAt, nodes: 0, edges: 0 },
      { name: 'plan', modifiedAt, nodes: 1, edges: 0 },
    ],
    id: 'first',
  })
  const { revision } = await run(service.read('plan'))
  // Asks for "Plan" and gets "plan": the answer carries the stored name, not the one that was
  // sent.
  expect(await ask(request({ op: 'read', args: { name: 'Plan' } }))).toMatchObject({
    data: { name: 'plan', revision, doc: { nodes: [node], edges: [] }, actorRefs: [], snapshots },
  })
  // The mask drops the file type bits and leaves the permissions: the owner may read and write,
  // others nothing.
  expect(lstatSync(server.socketPath).mode & 0o777).toBe(0o600)
})

describe('answers once and goes on serving', () => {
  // Pads with blanks, which the decoder trims. 65,535 bytes and a line feed make 65,536, exactly
  // the limit of 64 * 1024; one blank more exceeds it.
  const padded = (bytes: number) => request().padEnd(bytes)
  test.each([
    ['nothing', '\n', refused('ProtocolError', 'malformed JSON frame')],
    ['bytes that are no text', Buffer.from([0xff, 0x0a]), refused('ProtocolError', 'malformed JSON frame')],
    ['endless depth', `${'['.repeat(60_000)}\n`, refused('ProtocolError', 'malformed JSON frame')],
    ['a list', '[]\n', refused('ProtocolError', expect.any(String))],
    [
      'another protocol',
      `${request({ protocol_version: 'v2' })}\n`,
      refused('ProtocolError', expect.any(String)),
    ],
    ['another operation', `${request({ op: '__proto__' })}\n`, refused('ProtocolError', expect.any(String))],
    ['an unknown member', `${request({ more: 1 })}\n`, refused('ProtocolError', expect.any(String))],
    ['a bad id', `${request({ id: 'a b' })}\n`, refused('ProtocolError', expect.any(String))],
    ['the longest line', `${padded(65_535)}\n`, { ok: true }],
    [
      'a longer one',
      `${padded(65_536)}\n`,
      refused('ProtocolError', 'canvas control request exceeds 65536 bytes'),
    ],
    ['far more', padded(5_000_000), refused('ProtocolError', 'canvas control request exceeds 65536 bytes')],
    [
      'two lines',
      `${request()}\n${request()}\n`,
      refused('ProtocolError', 'send exactly one NDJSON request per connection'),
    ],
    [
      'arguments for a list',
      `${request({ id: 'x', args: { name: 'a' } })}\n`,
      { ...refused('InputError', expect.any(String)), op: 'list', id: 'x' },
    ],
    [
      'a read without a name',
      `${request({ op: 'read', args: null })}\n`,
      refused('InputError', expect.any(String)),
    ],
    [
      'a path for a name',
      `${request({ op: 'read', args: { name: '../a' } })}\n`,
      refused('InputError', expect.any(String)),
    ],
    [
      'an unknown canvas',
      `${request({ op: 'read', args: { name: 'a' } })}\n`,
      refused('CanvasError', 'canvas "a" is not in the active portfolio'),
    ],
  ])('%s', async (_, line, answer) => {
    expect(await send(line)).toMatchObject(answer)
    // After each bad line a good request must still succeed. It is cut after 9 characters to show
    // that chunks are joined, and its carriage return must do no harm.
    expect(await send(request().slice(0, 9), `${request().slice(9)}\r\n`)).toMatchObject({ ok: true })
  })

  test('half a line', async () => {
    const socket = await connect()
    socket.end('{')
    expect(JSON.parse(await text(socket)).error.message).toBe(
      'canvas control request ended before a complete frame',
    )
  })
})

test('limits can be lowered', async () => {
  const name = 'a'.repeat(64)
  await canvases.run(canvases.service.create(name))
  await restartServer({ activeClients: 1, requestTimeoutMs: 1000, responseBytes: 256 })
  // Takes the only place and sends nothing, so the next client is refused until the timeout of one
  // second has answered this one.
  const silent = await connect()
  expect(await send(`${request()}\n`)).toMatchObject({
    error: { code: 'RuntimeDown', message: 'canvas control peer limit reached', retryable: true },
  })
  expect(await text(silent)).toContain('canvas control request timed out')
  const long = { op: 'read', args: { name } }
  // Polls because the place may be free only a moment after the silent client got its answer. The
  // read then exceeds 256 bytes, while the refusal that replaces it fits and keeps the op.
  await expect
    .poll(() => send(`${request(long)}\n`))
    .toMatchObject({ op: 'read', error: { code: 'ResponseTooLarge' } })
})

/** Its text is more than a connection holds until the client reads. */
async function writeLongCanvas(): Promise<void> {
  const place = { x: 0, y: 0, width: 1, height: 1 }
  const node = { id: 'a', type: 'text', ...place, text: 'x'.repeat(4_000_000) } as const
  await canvases.run(canvases.service.write('a', { nodes: [node], edges: [] }))
}

test('a client that never reads its answer loses its place', async () => {
  await writeLongCanvas()
  await restartServer({ activeClients: 1, requestTimeoutMs: 1000 })
  const idle = await connect()
  // Paused, the client takes in no more than the buffers hold, so the server cannot finish writing
  // and its timeout has to end the connection.
  idle.pause().write(`${request({ op: 'read', args: { name: 'a' } })}\n`)
  expect(await send(`${request()}\n`)).toMatchObject({ error: { code: 'RuntimeDown' } })
  await expect.poll(() => send(`${request()}\n`)).toMatchObject({ ok: true })
  idle.destroy()
})

describe('shutdown', () => {
  /** Its reads wait for the gate. */
  async function restartWithGate(limits?: CanvasControlLimits) {
    // Holds a read at its last step, after the canvas itself has been loaded, until the test
    // resolves it.
    const gate = Promise.withResolvers<typeof snapshots>()
    const currentSnapshots = vi.fn(() => gate.promise)
    await restartServer(limits, { currentSnapshots })
    await canvases.run(canvases.service.create('a'))
    // Waits until the read has asked for the snapshots, so that shutdown surely meets a running
    // request.
    return { gate, isReading: () => expect.poll(() => currentSnapshots.mock.calls.length).toBe(1) }
  }

  test('lets a running read answer and refuses everyone else', async () => {
    const { gate, isReading } = await restartWithGate()
    // Whoever connects first is served first.
    const half = await connect()
    half.write('{')
    // Not awaited here, since the answer cannot come before the gate opens.
    const running = send(`${request({ op: 'read', args: { name: 'a' } })}\n`)
    await isReading()

    server.beginShutdown()
    expect(server.ready()).toBe(false)
    // The half request is refused at once, while the gate is still shut and the read still
    // waiting.
    expect(await text(half)).toContain('canvas control is shutting down')
    gate.resolve(snapshots)
    expect(await running).toMatchObject({ ok: true })
    expect(await server.close()).toMatchObject({ clean: true, retainedLabels: [] })
    expect(lstatSync(server.socketPath, { throwIfNoEntry: false })).toBeUndefined()
  })

  test('names what is still running at the deadline', async () => {
    const { gate, isReading } = await restartWithGate({ shutdownDeadlineMs: 300 })
    const socket = await connect()
    socket.write(`${request({ op: 'read', args: { name: 'a' } })}\n`)
    await isReading()
    // One request shows up twice: "frame" spans the whole way from line to response,
    // "dispatch:read" the operation within it.
    expect(await server.close()).toMatchObject({ clean: false, retainedLabels: ['dispatch:read', 'frame'] })
    gate.resolve(snapshots)
    await expect.poll(() => server.close()).toMatchObject({ clean: true })
  })

  test('is not held up by a client that never reads its answer', async () => {
    await writeLongCanvas()
    await restartServer({ shutdownDeadlineMs: 300 })
    const socket = await connect()
    socket.pause().write(`${request({ op: 'read', args: { name: 'a' } })}\n`)
    // Once bytes arrive, the read itself is done and only the client is holding things up, which
    // must not count as unfinished work.
    await expect.poll(() => socket.bytesRead).toBeGreaterThan(0)
    expect(await server.close()).toMatchObject({ clean: true })
    socket.destroy()
  })

  test('leaves a file alone that has taken the place of the socket', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    // Moves the socket aside and puts an ordinary file at its path, which close must then report
    // and not delete.
    renameSync(server.socketPath, `${server.socketPath}.old`)
    writeFileSync(server.socketPath, 'mine')
    expect(await server.close()).toMatchObject({ retainedLabels: ['listener', 'socket-path'] })
    expect(lstatSync(server.socketPath).isFile()).toBe(true)
    expect(log).toHaveBeenCalled()

    // With the foreign file gone, a repeated close can complete.
    rmSync(server.socketPath)
    expect(await server.close()).toMatchObject({ clean: true })
    log.mockRestore()
  })
})

test('one directory has one server', async () => {
  expect(server.ready()).toBe(true)
  await expect(start()).rejects.toThrow('control listener lease unavailable')
  // The failed start must not have disturbed the socket of the first server.
  expect(await send(`${request()}\n`)).toMatchObject({ ok: true, data: [] })
})
