/*
 * Asks the host about panes and writes the merged answers and connection events to the herdr
 * store. Bursts of changes go through a debounce, then through a wait for the canvas to rest, and
 * end in `refreshHerdrMeta`, which keeps one flight per node. Polls end there too, but skip their
 * tick while the canvas is busy.
 */
import type { DevevHerdr } from '../../shared/canvas/types.ts'
import { messageOf } from '../../shared/message-of.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { viewportBusy$ } from '../canvas/index.ts'
import { connectionStateOf, metaEntryOf, setConnectionEvent, setMetaEntry } from './herdr-store.ts'
import type { HerdrMetaCacheEntry } from './herdr-store.ts'
import { herdrMetaPaintEqual, mergeHerdrMetaAfterRefresh, nextPendingSeen } from './meta-merge.ts'

const META_REFRESH_DEBOUNCE_MS = 280
/** On a host that changes all the time, cards would wait for ever. */
const LONGEST_DEBOUNCE_MS = 1000
const META_POLL_MS = 12_000
const DEGRADED_POLL_MS = 60_000

interface Flight {
  /** Asked for again meanwhile, for this pane. */
  next: DevevHerdr | undefined
  readonly done: Promise<void>
}

/**
 * Holds a node from its first request until its flight has nothing left to ask.
 */
const flights = new Map<string, Flight>()

/** One question at a time for each node: what is asked meanwhile becomes one more. */
export function refreshHerdrMeta(nodeId: string, herdr: DevevHerdr): Promise<void> {
  const running = flights.get(nodeId)
  if (running) {
    // Overwrites an earlier waiting request: with p1 under way, asking for p2 and then p3 leads to
    // p1 and p3. All callers share one promise, which settles after the last question.
    running.next = herdr
    return running.done
  }
  // The start is put off by a microtask because `run` needs `flight`, which is not yet assigned
  // while this object is being built.
  const flight: Flight = { next: herdr, done: Promise.resolve().then(() => run(nodeId, flight)) }
  flights.set(nodeId, flight)
  return flight.done
}

async function run(nodeId: string, flight: Flight): Promise<void> {
  try {
    while (flight.next) {
      const herdr = flight.next
      // Cleared before the wait, so that whatever stands here afterwards was asked meanwhile. No
      // wait lies between the last check and the removal from the map, so no request gets lost in
      // between.
      flight.next = undefined
      await fetchMeta(nodeId, herdr)
    }
  } finally {
    flights.delete(nodeId)
  }
}

async function fetchMeta(nodeId: string, { host, session = null, paneId }: DevevHerdr): Promise<void> {
  const ask = getOrlendApi()?.herdrGetMeta
  if (!ask || !paneId) return setMetaEntry(nodeId, { status: 'error', error: 'pane not bound' })

  const before = metaEntryOf(nodeId)
  // Remembered from before the question; the merge compares it with the later count to notice a
  // look taken meanwhile.
  const { seenGen, pendingSeen } = before ?? {}
  if (!before?.meta) setMetaEntry(nodeId, { status: 'loading', seenGen, pendingSeen })
  const answer = await ask(host, session, paneId).catch(
    (cause: unknown) => ({ ok: false, code: 'unreachable', message: messageOf(cause) }) as const,
  )
  // Read again after the wait, because looks may have changed the entry since. A failure keeps its
  // meta and replaces just status and error.
  const latest: Partial<HerdrMetaCacheEntry> = { ...before, ...metaEntryOf(nodeId) }

  if (!answer.ok || !answer.data) {
    const code = answer.ok ? undefined : answer.code
    if (code === 'unreachable' || code === 'timeout') setConnectionEvent(nodeId, { type: 'host_unreachable' })
    if (code === 'not_found') setConnectionEvent(nodeId, { type: 'pane_missing' })
    const error = (!answer.ok && answer.message) || 'meta failed'
    return setMetaEntry(nodeId, { ...latest, status: 'error', error })
  }

  setConnectionEvent(nodeId, { type: 'ok' })
  const meta = mergeHerdrMetaAfterRefresh(metaEntryOf(nodeId), seenGen ?? 0, answer.data)
  const pending = nextPendingSeen(latest.pendingSeen, answer.data.agentStatus)
  // Skipping an equal write keeps the entry's identity, so what selects it has no reason to render
  // again.
  const isSame =
    latest.status === 'ok' &&
    herdrMetaPaintEqual(latest.meta, meta) &&
    Boolean(latest.pendingSeen) === Boolean(pending)
  if (!isSame) setMetaEntry(nodeId, { status: 'ok', meta, seenGen: latest.seenGen, pendingSeen: pending })
}

const postponed = new Map<string, DevevHerdr>()

viewportBusy$.subscribe((isBusy) => {
  if (isBusy) return
  const due = [...postponed]
  postponed.clear()
  for (const [nodeId, herdr] of due) void refreshHerdrMeta(nodeId, herdr)
})

/** Now, or once the canvas rests; answers how to give up the wait. */
export function refreshHerdrMetaAtRest(nodeId: string, herdr: DevevHerdr): () => void {
  if (viewportBusy$.getState()) postponed.set(nodeId, herdr)
  else void refreshHerdrMeta(nodeId, herdr)
  // Takes back a postponed request; a question already started runs on.
  return () => void postponed.delete(nodeId)
}

const debounces = new Map<string, { readonly since: number; readonly timer: ReturnType<typeof setTimeout> }>()

/** For changes that come in bursts. */
export function scheduleRefreshHerdrMeta(nodeId: string, herdr: DevevHerdr): void {
  const earlier = debounces.get(nodeId)
  clearTimeout(earlier?.timer)
  const since = earlier?.since ?? Date.now()
  // With the first call at 0 ms and another at 800 ms, the wait is min(280, 200) = 200, so the
  // timer fires at 1000 ms.
  const wait = Math.min(META_REFRESH_DEBOUNCE_MS, since + LONGEST_DEBOUNCE_MS - Date.now())
  const timer = setTimeout(() => {
    debounces.delete(nodeId)
    refreshHerdrMetaAtRest(nodeId, herdr)
  }, wait)
  debounces.set(nodeId, { since, timer })
}

const polled = new Map<string, DevevHerdr>()
const lastPollAt = new Map<string, number>()
let pollTimer: ReturnType<typeof setInterval> | undefined

/** For panes whose changes nobody tells; answers how to stop. */
export function registerHerdrMetaPoll(nodeId: string, herdr: DevevHerdr): () => void {
  polled.set(nodeId, herdr)
  pollTimer ??= setInterval(poll, META_POLL_MS)
  return () => {
    // A stop from an earlier registration must not end the newer one of the same node, hence the
    // comparison by identity.
    if (polled.get(nodeId) !== herdr) return
    polled.delete(nodeId)
    lastPollAt.delete(nodeId)
    if (polled.size > 0) return
    clearInterval(pollTimer)
    pollTimer = undefined
  }
}

function poll(): void {
  if (viewportBusy$.getState()) return
  const now = Date.now()
  for (const [nodeId, herdr] of polled) {
    const state = connectionStateOf(nodeId)
    if (state === 'failed') continue
    // A node never polled counts from 0 and passes at once. Afterwards a troubled pane gets about
    // one tick in five.
    if (state !== 'connected' && now - (lastPollAt.get(nodeId) ?? 0) < DEGRADED_POLL_MS) continue
    lastPollAt.set(nodeId, now)
    void refreshHerdrMeta(nodeId, herdr)
  }
}
