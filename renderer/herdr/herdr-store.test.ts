/*
 * Checks how the page's knowledge of panes changes under looks, questions, failures and polls,
 * with the store as the place where results are read back. A fake bridge answers from the queue
 * `answers` and notes what it was asked and which streams were closed. Timers are faked, so
 * debounces, polls and the toast move on just when a test advances the clock. Several tests seed
 * the entry of node 'n', run a refresh against the queue and then compare the entry.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CanvasDoc, DevevHerdr } from '../../shared/canvas/types.ts'
import type { HerdrPaneMeta, HerdrOpResult } from '../../shared/ipc/records/herdr.ts'
import { replaceOrlendApi } from '../app/bridge.ts'
import type { PageBridge } from '../app/bridge.ts'
import { state$ } from '../app/state.ts'
import { markViewportBusy, releaseViewportBusy } from '../canvas/field/viewport-busy.ts'
import { initialHerdrConnection, reduceHerdrConnection, shouldAutoReconnect } from './connection.ts'
import type { HerdrConnectionEvent } from './connection.ts'
import {
  canAutoReconnect,
  connectionStateOf,
  herdr$,
  setConnectionEvent,
  setHerdrToast,
} from './herdr-store.ts'
import { refreshHerdrMeta, registerHerdrMetaPoll, scheduleRefreshHerdrMeta } from './meta-refresh.ts'
import { closeHerdrTerminal, openHerdrTerminal, openHerdrWizard, setTerminalStreamId } from './pane-views.ts'
import { applyHerdrPaneSeenStatus, markHerdrPaneSeenLocal, releasePendingSeen } from './seen-marks.ts'
import { applyHerdrServiceMap } from './service-map.ts'

const PANE: DevevHerdr = { host: 'box', paneId: 'p1' }

/** What the host says of a pane, asked one after the other. */
let answers: (Partial<HerdrPaneMeta> | Extract<HerdrOpResult<never>, { ok: false }> | Promise<unknown>)[] = []
let asked: string[] = []
let closedStreams: string[] = []

const bridge: PageBridge = {
  herdrGetMeta: async (_host, _session, paneId) => {
    asked.push(paneId)
    // An empty queue gives undefined, which ends as a plain success with just the pane id. A
    // promise in the queue holds the question open until the test resolves it.
    const answer = (await answers.shift()) as Partial<HerdrPaneMeta> & { readonly ok?: false }
    if (answer?.ok === false) return answer as unknown as HerdrOpResult<HerdrPaneMeta>
    return { ok: true, data: { paneId, ...answer } }
  },
  herdrStreamClose: async (id) => {
    closedStreams.push(id)
    return { ok: true }
  },
}

beforeEach(() => {
  vi.useFakeTimers()
  replaceOrlendApi(bridge)
  answers = []
  asked = []
  closedStreams = []
  // Puts back the fields of the store, connections included. Registered polls live in module
  // variables that this does not reach, so a test that registers them has to stop them itself.
  herdr$.setState(herdr$.getInitialState())
})
afterEach(() => vi.useRealTimers())

const entry = () => herdr$.getState().metaByNodeId['n']

test('a connection gives up after five tries, and any sign of life brings it back', () => {
  const after = (...types: HerdrConnectionEvent['type'][]) =>
    types.reduce((connection, type) => reduceHerdrConnection(connection, { type }), initialHerdrConnection())
  const tries = Array<'reconnect_start'>(5).fill('reconnect_start')

  // Five tries leave the state degraded with the count at 5, and automatic tries end there. A
  // sixth `reconnect_start` is what turns it to failed.
  expect(after('stream_drop', ...tries)).toMatchObject({ state: 'degraded', reconnectAttempts: 5 })
  expect(shouldAutoReconnect(after('stream_drop', ...tries))).toBe(false)
  expect(after('stream_drop', ...tries, 'reconnect_start').state).toBe('failed')
  expect(after('manual_fail', 'pane_missing').state).toBe('lost')
  expect(after('pane_closed', 'ok')).toEqual(initialHerdrConnection())
  const lost = after('pane_missing')
  // Further trouble does not move a lost pane. The very same object has to come back, because
  // `setConnectionEvent` compares by identity to decide whether to write to the store.
  for (const type of ['stream_drop', 'host_unreachable', 'reconnect_start', 'pane_missing'] as const) {
    expect(reduceHerdrConnection(lost, { type })).toBe(lost)
  }
  // No connection is stored for the node yet, and that counts as nothing to reconnect, although
  // `connectionStateOf` would answer 'connected'.
  expect(canAutoReconnect('n')).toBe(false)
  setConnectionEvent('n', { type: 'stream_drop' })
  expect(canAutoReconnect('n')).toBe(true)
})

test('the wizard takes the place of all open views, and their panes run on', () => {
  for (const id of ['a', 'b']) {
    openHerdrTerminal(id, PANE, id)
    setTerminalStreamId(id, `stream ${id}`)
  }
  // Opening a view again renews its title but must keep its stream id; without the id there would
  // be no stream to close when the wizard comes.
  openHerdrTerminal('a', PANE, 'again')
  expect(herdr$.getState().terminals['a']).toMatchObject({ title: 'again', streamId: 'stream a' })
  openHerdrWizard({ x: 0, y: 0 })
  expect(herdr$.getState()).toMatchObject({ terminals: {}, focusedNodeId: null, wizardOpen: true })
  expect(closedStreams).toEqual(['stream a', 'stream b'])
  expect(herdr$.getState().metaByNodeId['a']?.pendingSeen).toBe(false)
  closeHerdrTerminal()
})

// In the first row 'idle' is cached and a look is pending, so the host's 'done' is shown as
// 'idle', and the look stays pending because 'done' confirms nothing. In the fifth row nobody has
// looked, so the same 'done' replaces 'working'.
test.each<[string, string | undefined, boolean, string | undefined, string | undefined, boolean]>([
  // cached, looked at and unconfirmed, the host's word, shown, still unconfirmed
  ['a look outlasts the old word of the host', 'idle', true, 'done', 'idle', true],
  ['an agent that works is not done', 'working', true, 'done', 'working', true],
  ['the host confirms', 'idle', true, 'idle', 'idle', false],
  ['the host goes on', 'idle', true, 'blocked', 'blocked', false],
  ['done is news to whoever has not looked', 'working', false, 'done', 'done', false],
  ['no word is no news', 'blocked', false, 'unknown', 'blocked', false],
  ['no word at all', undefined, false, 'unknown', 'unknown', false],
])('%s', async (_name, cached, pendingSeen, word, shown, stillPending) => {
  // Without a cached status `meta` is left out altogether, so the refresh passes through the
  // loading entry first.
  const meta = cached && { paneId: 'p1', agentStatus: cached }
  herdr$.setState({ metaByNodeId: { n: { status: 'ok', pendingSeen, ...(meta && { meta }) } } })
  answers = [{ agentStatus: word }]
  await refreshHerdrMeta('n', PANE)
  expect(entry()?.meta?.agentStatus).toBe(shown)
  expect(entry()?.pendingSeen ?? false).toBe(stillPending)
})

test('a look during a question counts, even when the view is closed again', async () => {
  const { promise, resolve } = Promise.withResolvers()
  herdr$.setState({ metaByNodeId: { n: { status: 'ok', meta: { paneId: 'p1', agentStatus: 'done' } } } })
  answers = [promise]
  const refreshed = refreshHerdrMeta('n', PANE)
  // The question has to be under way before the look, so that it starts with the old `seenGen`.
  // Were the look counted first, the merge would see no newer look and keep 'done'.
  await vi.advanceTimersByTimeAsync(1)
  markHerdrPaneSeenLocal('n', PANE)
  // The pending mark is gone before the answer arrives, so it is the raised `seenGen` that still
  // turns 'done' into 'idle'.
  releasePendingSeen('n')
  resolve({ agentStatus: 'done' })
  await refreshed
  expect(entry()?.meta?.agentStatus).toBe('idle')
  applyHerdrPaneSeenStatus('n', 'working')
  expect(entry()?.meta?.agentStatus).toBe('working')
})

test('what is asked during a question becomes one more, for the newest pane', async () => {
  const first = refreshHerdrMeta('n', PANE)
  // Lets the flight take up p1. Without this step p2 and p3 would overwrite p1 before it was
  // asked, and a single question for p3 would remain.
  await vi.advanceTimersByTimeAsync(0)
  const later = ['p2', 'p3'].map((paneId) => refreshHerdrMeta('n', { ...PANE, paneId }))
  await Promise.all([first, ...later])
  expect(asked).toEqual(['p1', 'p3'])
  expect(entry()?.meta?.paneId).toBe('p3')
})

test('a pane has nothing from the one whose place it took', async () => {
  answers = [{ agent: 'claude', preview: 'all tests pass', agentStatus: 'working' }, {}]
  await refreshHerdrMeta('n', PANE)
  await refreshHerdrMeta('n', { ...PANE, paneId: 'p2' })
  // The second answer was empty, so anything carried over from p1 would show up here.
  expect(entry()?.meta).toEqual({ paneId: 'p2' })
})

test('a failure keeps what was known, and what looks the same is not written again', async () => {
  // Answers for the first five refreshes; the sixth finds the queue empty and gets a plain
  // success.
  answers = [
    { cwd: '/shop', processes: [{ name: 'vim' }] },
    { label: 'other' },
    { processes: [] },
    { ok: false, code: 'timeout', message: 'no answer' },
    { ok: false, code: 'not_found', message: 'pane p1 not found' },
  ]
  await refreshHerdrMeta('n', PANE)
  const before = entry()
  await refreshHerdrMeta('n', PANE)
  // `label` is not among the painted fields, and the processes that the host left out are carried
  // over, so the entry must still be the identical object.
  expect(entry()).toBe(before)
  await refreshHerdrMeta('n', PANE)
  // An empty list is an answer, unlike a field left out, so it replaces the earlier process.
  expect(entry()?.meta).toMatchObject({ cwd: '/shop', processes: [] })
  await refreshHerdrMeta('n', PANE)
  expect(entry()).toMatchObject({ status: 'error', error: 'no answer', meta: { cwd: '/shop' } })
  expect(connectionStateOf('n')).toBe('degraded')
  await refreshHerdrMeta('n', PANE)
  expect(connectionStateOf('n')).toBe('lost')
  await refreshHerdrMeta('n', PANE)
  expect(entry()?.error).toBeUndefined()
  expect(connectionStateOf('n')).toBe('connected')
})

test('polls leave alone what does not answer, and wait while the canvas moves', async () => {
  const stops = ['ok', 'lost', 'failed'].map((id) => registerHerdrMetaPoll(id, { ...PANE, paneId: id }))
  setConnectionEvent('lost', { type: 'pane_missing' })
  setConnectionEvent('failed', { type: 'manual_fail' })
  answers = Array.from({ length: 20 }, () => ({}))
  const polled = async (seconds: number) => {
    asked = []
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    // A successful answer has set this pane back to connected, so it is marked lost again for the
    // next stretch.
    setConnectionEvent('lost', { type: 'pane_missing' })
    return asked.toSorted()
  }
  // The first tick comes at 12 s. The lost pane has no earlier poll and is asked at once; the
  // failed one is passed over.
  expect(await polled(12)).toEqual(['lost', 'ok'])
  // The ticks at 24, 36, 48 and 60 s come 12 to 48 s after the last poll of the lost pane, less
  // than the 60 s it has to wait. At 72 s the gap is exactly 60 s and it is asked again.
  expect(await polled(48)).toEqual(['ok', 'ok', 'ok', 'ok'])
  expect(await polled(12)).toEqual(['lost', 'ok'])
  // Stops one second short of the tick at 84 s, so that the canvas is busy when it comes.
  await vi.advanceTimersByTimeAsync(11_000)
  markViewportBusy()
  expect(await polled(1)).toEqual([])
  releaseViewportBusy()
  for (const stop of stops) stop()
  expect(await polled(60)).toEqual([])
})

test('a host that changes without end is still asked, though not while the canvas moves', async () => {
  const change = async (times: number) => {
    asked = []
    for (let time = 0; time < times; time++) {
      scheduleRefreshHerdrMeta('n', PANE)
      await vi.advanceTimersByTimeAsync(100)
    }
    return asked.length
  }
  // Calls 100 ms apart would push a debounce of 280 ms ahead for ever. The cap of 1000 ms makes it
  // fire after about one second of changes, and again a second later.
  expect(await change(30)).toBeGreaterThanOrEqual(2)
  await vi.advanceTimersByTimeAsync(1000)
  markViewportBusy()
  expect(await change(15)).toBe(0)
  releaseViewportBusy()
  // The last call came 100 ms before the loop ended, so its own timer still has 180 ms to run.
  // Within 160 ms the postponed question is therefore the single one to show.
  await vi.advanceTimersByTimeAsync(160)
  expect(asked).toEqual(['p1'])
})

test('a service is told to every node of its pane, and to no other session', () => {
  const node = (id: string, herdr: DevevHerdr) =>
    ({ id, type: 'text', x: 0, y: 0, width: 1, height: 1, text: '', devev: { herdr } }) as const
  const doc: CanvasDoc = {
    nodes: [
      node('plain', PANE),
      node('null', { ...PANE, session: null }),
      node('named', { ...PANE, session: 'night' }),
      node('other', { ...PANE, paneId: 'p2' }),
    ],
    edges: [],
  }
  state$.setState({ doc })
  applyHerdrServiceMap({ hostId: 'box', session: null, paneId: 'p1', health: 'live', interesting: true })
  // A session left out and a null one count as the same; 'named' differs in its session and
  // 'other' in its pane.
  expect(Object.keys(herdr$.getState().metaByNodeId)).toEqual(['plain', 'null'])
})

test('a newer message has its full time', () => {
  setHerdrToast('one')
  // The first message would end at 4000 ms. The second starts at 3000 ms, so it must outlive that
  // moment, still stand at 6000 ms and end at 7000 ms.
  vi.advanceTimersByTime(3000)
  setHerdrToast('two')
  vi.advanceTimersByTime(3000)
  expect(herdr$.getState().toast).toBe('two')
  vi.advanceTimersByTime(1000)
  expect(herdr$.getState().toast).toBe('')
})
