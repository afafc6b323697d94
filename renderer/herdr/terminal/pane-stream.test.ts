/*
 * Runs `attachPane` against a bridge and a screen that are both fakes, and reads from shared
 * variables what came of it: `calls` for the bridge, `seen` for the status texts, `screen` for the
 * picture. Before each test these are reset and the node “n” gets a terminal. A test may then
 * change `server`, `start` or `answers`, calls `attach`, publishes events as the host would, and
 * lets the promises run out with `settled` before it compares.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type {
  HerdrMirrorEvent,
  HerdrStreamEvent,
  HerdrStreamOpenResult,
} from '../../../shared/ipc/records/herdr.ts'
import { replaceOrlendApi } from '../../app/bridge.ts'
import type { PageBridge } from '../../app/bridge.ts'
import { connectionStateOf, herdr$, setConnectionEvent } from '../herdr-store.ts'
import { closeHerdrTerminal, openHerdrTerminal } from '../pane-views.ts'
import { utf8ToBase64 } from './base64.ts'
import { attachPane } from './pane-stream.ts'
import type { PaneStream } from './pane-stream.ts'

/**
 * Text in round brackets is the remembered picture, text without them was drawn by the stream.
 */
let screen: string
let seen: string[]
let calls: string[]
let server: { ok: boolean; terminalId?: string }
/** What a client does as soon as it runs. */
let start: (streamId: string) => void
/**
 * Opening a stream waits for this after the client has started. A promise that is still pending
 * keeps the page from learning the stream's id.
 */
let answers: Promise<void>
let room: Promise<void> | undefined
/**
 * The listener that `attachPane` registered, so its result is what the bridge would get back.
 */
let publish: (event: HerdrStreamEvent) => unknown
let mirror: (event: HerdrMirrorEvent) => void
let stream: PaneStream

const frame = (streamId: string, text: string, full = false): HerdrStreamEvent => ({
  streamId,
  type: 'frame',
  bytes: utf8ToBase64(text),
  encoding: 'ansi',
  full,
})
const closed = (streamId: string, code: string): HerdrStreamEvent => ({ streamId, type: 'closed', code })
const draws = (streamId: string) => void publish(frame(streamId, `<${streamId}>`, true))
/**
 * A timer fires after the promise callbacks that are already queued, so a chain that waits for no
 * timer of its own has finished by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))

const api: PageBridge = {
  herdrEnsureServer: async () =>
    server.ok
      ? { ok: true, data: { running: true, started: false } }
      : { ok: false, code: 'unreachable', message: 'host box unreachable' },
  herdrGetMeta: async (_host, _session, paneId) =>
    server.terminalId
      ? { ok: true, data: { paneId, terminalId: server.terminalId } }
      : { ok: false, code: 'not_found', message: '' },
  herdrObserveRetained: async () => ({ frames: [utf8ToBase64('before')] }),
  herdrStreamOpen: async ({ terminalId, cols, rows }): Promise<HerdrStreamOpenResult> => {
    // Counted before the call is noted, hence the 1: the first stream is s1, the next s2.
    const streamId = `s${calls.filter((call) => call.startsWith('open')).length + 1}`
    calls.push(`open ${terminalId} ${cols}×${rows}`)
    // Runs before the answer, so the first frame arrives under an id the page does not know yet
    // and has to be kept.
    start(streamId)
    await answers
    return { ok: true, streamId, retained: { frames: [] } }
  },
  herdrStreamClose: async (streamId) => (calls.push(`close ${streamId}`), { ok: true }),
  // `atob` gives one character for each byte, so “é”, two bytes in UTF-8, is noted as “Ã©”.
  herdrStreamInput: async (streamId, data) => (calls.push(`${streamId} gets ${atob(data)}`), { ok: true }),
  onHerdrStreamEvent: (listener) => {
    publish = listener
    return () => (publish = () => undefined)
  },
  onHerdrMirrorEvent: (listener) => {
    mirror = listener
    return () => undefined
  },
}

beforeEach(() => {
  screen = ''
  seen = []
  calls = []
  room = undefined
  server = { ok: true, terminalId: 't1' }
  start = draws
  answers = Promise.resolve()
  replaceOrlendApi(api)
  // The host reports t1 for this pane. An open call with “stale” would mean that the page trusted
  // its old binding.
  openHerdrTerminal('n', { host: 'box', paneId: 'p', terminalId: 'stale' }, 'pane')
})
afterEach(() => {
  // After a test that has released the stream itself this finds no id and closes nothing.
  stream.release()
  closeHerdrTerminal('n')
})

async function attach(): Promise<void> {
  stream = attachPane({
    api,
    nodeId: 'n',
    onStatus: (status) => seen.push(status),
    onPhase: () => undefined,
    screen: {
      // Opening answers with no frames, which must leave the picture as it is.
      remember: ({ frames }) => frames.length > 0 && (screen = `(${frames.map(atob).join('')})`),
      draw: (bytes, isWhole) => {
        const text = new TextDecoder().decode(bytes)
        screen = isWhole ? text : screen + text
      },
      fit: async () => ({ cols: 90, rows: 30 }),
      settle: () => undefined,
      // Read at each call, so a test can fill `room` after attaching.
      room: () => room,
    },
  })
  await settled()
}

test('shows the pane, also what it drew before the page knew the stream', async () => {
  await attach()
  publish(frame('s1', ' and more'))
  publish(frame('other', 'not this'))
  expect(screen).toBe('<s1> and more')
  expect(calls).toEqual(['open t1 90×30'])
  expect(herdr$.getState().terminals.n?.streamId).toBe('s1')

  // The host is to wait for this very promise, but not on account of another stream's output.
  room = Promise.resolve()
  expect(publish(frame('s1', '.'))).toBe(room)
  expect(publish(frame('other', '.'))).toBeUndefined()
  stream.input('é')
  expect(calls.at(-1)).toBe('s1 gets Ã©')
  stream.release()
  expect(calls.at(-1)).toBe('close s1')
  expect(herdr$.getState().terminals.n?.streamId).toBeUndefined()
})

test('a server that comes back is taken up again, with the new terminal of the pane', async () => {
  await attach()
  server = { ok: false }
  publish(closed('s1', 'exit'))
  expect(seen.at(-1)).toBe('reconnecting…')
  // The stream is opening again here, so the text is kept at first. It is dropped when the server
  // turns out to be unreachable, and the list of calls below shows that it was not sent later.
  stream.input('lost')
  await settled()
  expect([seen.at(-1), connectionStateOf('n')]).toEqual(['host box unreachable', 'degraded'])

  server = { ok: true, terminalId: 't2' }
  // Fresh state from the pane's own host is what wakes a lost stream. Its terminal is now t2, and
  // the frame of s2 makes it connected.
  mirror({ hostId: 'box', kind: 'state', fresh: true })
  await settled()
  expect(screen).toBe('<s2>')
  expect([seen.at(-1), connectionStateOf('n')]).toEqual(['connected', 'connected'])
  expect(calls).toEqual(['open t1 90×30', 'open t2 90×30'])
})

test('a client that ends at once is not started again without end', async () => {
  await attach()
  // The timer lets the open call answer first, so the client ends after the page has taken its id.
  // It draws nothing, so the count of reopens is not set back.
  start = (streamId) => void setTimeout(() => publish(closed(streamId, 'exit')))
  publish(closed('s1', 'exit'))
  // The card still hears from the host, which says nothing about the client.
  const card = setInterval(() => setConnectionEvent('n', { type: 'ok' }))
  await new Promise((resolve) => setTimeout(resolve, 300))
  clearInterval(card)
  // The first stream and five reopens: the close of the sixth finds the count at its limit.
  expect(calls).toHaveLength(1 + 5)
  expect(seen.at(-1)).toBe('closed · exit')
})

test.each([
  ['pane_gone', 'pane closed', 'lost'],
  ['superseded', 'closed · superseded', 'degraded'],
  ['client_close', 'detached', 'degraded'],
])('after %s it rests', async (code, status, connection) => {
  await attach()
  server = { ok: true }
  publish(closed('s1', code))
  await settled()
  expect([seen.at(-1), connectionStateOf('n')]).toEqual([status, connection])
  // Server and terminal still answer, so a second attempt would show up here. The code alone
  // decides that there is none.
  expect(calls).toHaveLength(1)
})

test('what is typed on the way to the pane arrives whole, and never at another program', async () => {
  const opening = Promise.withResolvers<void>()
  answers = opening.promise
  // Returns while the open call is still waiting, as `settled` does not wait for it.
  await attach()
  stream.input('l')
  stream.input('s')
  opening.resolve()
  await settled()
  // One call with both letters, sent once the stream has its id.
  expect(calls.at(-1)).toBe('s1 gets ls')

  publish(closed('s1', 'exit'))
  stream.input('same')
  await settled()
  // The pane still has terminal t1, so what was typed between the streams goes to the same
  // program.
  expect(calls.at(-1)).toBe('s2 gets same')

  server = { ok: true, terminalId: 't2' }
  publish(closed('s2', 'exit'))
  stream.input('other')
  await settled()
  // Terminal t2 is not the one the text was meant for, so the last call is the opening and no
  // input follows.
  expect(calls.at(-1)).toBe('open t2 90×30')

  publish(closed('s3', 'pane_gone'))
  stream.input('none')
  expect(seen.at(-1)).toBe('input dropped · stream not ready')
})

test('a stream that comes too late is closed', async () => {
  const opening = Promise.withResolvers<void>()
  answers = opening.promise
  await attach()
  // Releasing makes the attempt outdated. There is no id to close yet, so the attempt itself
  // closes s1 when the answer comes.
  stream.release()
  opening.resolve()
  await settled()
  expect(calls.slice(1)).toEqual(['close s1'])
  // The frame of s1 had arrived early, but is not drawn after the release.
  expect(screen).toBe('(before)')
})
