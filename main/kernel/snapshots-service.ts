/*
 * Keeps the last answer of the entity source in memory, asks again once a minute and tells the
 * subscribers whenever an answer is stored. The timer and the callers share one `refresh`, which
 * joins a fetch under way when that covers the wanted hints and otherwise starts another beside
 * it. A failed fetch becomes a bundle that is not ok and is combined with the bundle before it.
 * The doctor row is worked out from the same state. Nothing is fetched before `start` or `refresh`
 * is called.
 */
import { Context, Effect, Layer } from 'effect'
import { retainLastKnownFacts } from '../../shared/canvas/snapshots.ts'
import type { DoctorResult } from '../../shared/ipc/records/application.ts'
import type { IdentityHint, SnapshotBundle, SnapshotState } from '../../shared/ipc/records/factory.ts'
import { messageOf } from '../../shared/message-of.ts'
import { Subscribers } from '../base/subscribers.ts'

const POLL_INTERVAL_MS = 60_000

/** Asks for everything that the source knows. Until somebody connects agents from elsewhere there is nothing. */
export const EntitySource = Context.Reference<() => Promise<SnapshotBundle>>('@orlend/EntitySource', {
  defaultValue: () => async () => ({
    source: 'hermes',
    fetchedAt: new Date().toISOString(),
    ok: true,
    entities: [],
  }),
})

/** What is known of the things outside the canvases that their nodes stand for. */
export class SnapshotsService extends Context.Service<
  SnapshotsService,
  {
    readonly current: Effect.Effect<SnapshotState>
    /** A refresh that is under way answers when it covers these hints. */
    readonly refresh: (hints?: readonly IdentityHint[]) => Effect.Effect<SnapshotState>
    readonly start: () => Effect.Effect<void>
    readonly subscribe: (listener: (state: SnapshotState) => void) => () => void
    readonly doctor: Effect.Effect<DoctorResult>
  }
>()('@orlend/SnapshotsService') {}

export const SnapshotsLive = Layer.effect(SnapshotsService)(
  Effect.gen(function* () {
    const fetchBundle = yield* EntitySource
    const subscribers = new Subscribers<SnapshotState>('[snapshots] listener failed:')
    // Holds one bundle at most. The list is empty only until the first fetch has ended.
    let state: SnapshotState = { bundles: [] }
    let latestHints: readonly IdentityHint[] = []
    // Numbers the fetches in the order of their start; `committed` is the number of the newest one
    // whose answer was stored.
    let sequence = 0
    let committed = 0
    let inFlight:
      | { readonly covered: ReadonlySet<string>; readonly result: Promise<SnapshotState> }
      | undefined
    let timer: NodeJS.Timeout | undefined

    // A rejection of the source turns into a bundle with `ok: false`, so that a failure is stored
    // and told like any other answer.
    const attempt = () =>
      fetchBundle().catch((error: unknown): SnapshotBundle => ({
        source: 'hermes',
        fetchedAt: new Date().toISOString(),
        ok: false,
        stale: true,
        error: messageOf(error),
        entities: [],
      }))

    const refresh = (hints: readonly IdentityHint[] = []): Promise<SnapshotState> => {
      // Kept even when the call joins a running fetch: the timer repeats the hints of the latest
      // call.
      latestHints = hints
      const wanted = hints.map(({ source, key }) => `${source}:${key}`)
      // Without hints any running fetch will do, since `every` holds for an empty list. If
      // `hermes:1` runs and `hermes:2` is wanted, a second fetch starts.
      if (inFlight && wanted.every((hint) => inFlight!.covered.has(hint))) return inFlight.result
      const mine = ++sequence
      const result = attempt().then((attempted) => {
        // A newer fetch may have taken the place by now, and its entry must stay until it has
        // ended itself.
        if (inFlight?.result === result) inFlight = undefined
        // A slower one must not overwrite what a later one has found.
        if (mine >= committed) {
          committed = mine
          state = { bundles: [retainLastKnownFacts(state.bundles[0], attempted)] }
          subscribers.tell(state)
        }
        // One that came too late answers with the newer state: when fetch 2 ends before fetch 1,
        // `committed` is 2 and the answer of 1 is dropped.
        return state
      })
      inFlight = { covered: new Set(wanted), result }
      return result
    }

    yield* Effect.addFinalizer(() => Effect.sync(() => clearInterval(timer)))
    return {
      current: Effect.sync(() => state),
      refresh: (hints) => Effect.promise(() => refresh(hints)),
      start: () =>
        Effect.sync(() => {
          // A second `start` must not add another interval, because the finalizer clears just the
          // one in `timer`.
          if (timer) return
          // The interval alone does not keep the process alive.
          timer = setInterval(() => void refresh(latestHints), POLL_INTERVAL_MS).unref()
          void refresh(latestHints)
        }),
      subscribe: (listener) => subscribers.add(listener),
      doctor: Effect.sync(() => doctorRow(state.bundles[0])),
    }
  }),
)

function doctorRow(bundle: SnapshotBundle | undefined): DoctorResult {
  const row = { id: 'snapshots', label: 'Adapter Snapshots' }
  const staleFacts = bundle?.entities.filter(({ stale }) => stale === true).length ?? 0
  const freshFacts = (bundle?.entities.length ?? 0) - staleFacts
  // An ok bundle without a time of its last success counts by the time of its fetch. A failed one
  // must not, or the failure would pass for a success.
  const seenAt = bundle?.lastSuccessfulAt ?? (bundle?.ok ? bundle.fetchedAt : undefined)
  const metadata = {
    fleetBlind: String(!bundle?.ok),
    freshFacts: String(freshFacts),
    staleFacts: String(staleFacts),
    ...(seenAt !== undefined && { lastSuccessfulAt: seenAt }),
  }
  if (!bundle) {
    return { ...row, status: 'warning', detail: 'hermes not refreshed yet · fleet state unknown', metadata }
  }
  if (bundle.ok) return { ...row, status: 'ok', detail: `hermes fresh · ${freshFacts} fact(s)`, metadata }
  const why = bundle.error ?? 'hermes refresh failed'
  const detail = `fleet-blind · ${why} · ${freshFacts} current / ${staleFacts} last-known fact(s)`
  return { ...row, status: 'warning', detail, metadata }
}
