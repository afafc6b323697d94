/*
 * Reads the usage sources at intervals, holds the latest state and tells it to listeners.
 * `UsageServiceLive` loads the saved state, hands it to a `UsageMeter` and wraps the meter's
 * methods in effects. A reading ends in `#commitLive` or `#commitFailure`, which both publish
 * through `#commit`; `#enrich` can add what a longer look finds. Live states are saved, while a
 * failed reading keeps the known figures and marks them stale.
 */
import { Context, Effect, Layer } from 'effect'
import type { UsageSnapshot, UsageState } from '../../../shared/ipc/records/usage.ts'
import { Subscribers } from '../../base/subscribers.ts'
import { makeCodexbarSource } from './codexbar.ts'
import { preferNativeUsageSnapshots } from './prefer-native.ts'
import { UsageCache } from './usage-cache.ts'
import { hasQuotas } from './usage-source.ts'
import type { UsageSource } from './usage-source.ts'

const USAGE_POLL_INTERVAL_MS = 300_000

export interface UsageDoctorItem {
  readonly id: 'usage'
  readonly label: 'Provider Usage'
  readonly status: 'ok' | 'warning'
  readonly detail: string
}

/** How much of their plans the agents have used. Its operations never fail: old figures stay until new ones come. */
export class UsageService extends Context.Service<
  UsageService,
  {
    readonly current: Effect.Effect<UsageState>
    readonly refresh: () => Effect.Effect<UsageState>
    /** Reads now and from then on every five minutes. */
    readonly start: () => Effect.Effect<void>
    /** The listener hears the current state at once. */
    readonly subscribe: (listener: (state: UsageState) => void) => Effect.Effect<() => void>
    readonly doctor: Effect.Effect<UsageDoctorItem>
  }
>()('@orlend/UsageService') {}

export class UsageSources extends Context.Service<UsageSources, readonly UsageSource[]>()(
  '@orlend/UsageSources',
) {}

/**
 * Codexbar is the one source in use. The list also decides which saved snapshots are shown after a
 * restart, as those of other sources are dropped.
 */
export const StationUsageSourcesLive = Layer.sync(UsageSources)(() => [makeCodexbarSource()])

export const UsageServiceLive = Layer.effect(UsageService)(
  Effect.gen(function* () {
    const sources = yield* UsageSources
    const cache = yield* UsageCache
    // A cache that cannot be read counts as empty, so the service comes up all the same.
    const lastGood = yield* cache.loadLastGood.pipe(Effect.orElseSucceed(() => undefined))
    // A failed save is ignored, as the figures are already held in memory.
    const save = (state: UsageState) => Effect.runPromise(Effect.ignore(cache.saveLastGood(state)))
    const meter = new UsageMeter(sources, lastGood, save)
    // Ends the polling when the scope of the layer closes.
    yield* Effect.addFinalizer(() => Effect.sync(() => meter.stop()))
    return {
      current: Effect.sync(() => meter.state),
      refresh: () => Effect.promise(() => meter.refresh()),
      start: () => Effect.sync(() => meter.start()),
      subscribe: (listener) => Effect.sync(() => meter.subscribe(listener)),
      doctor: Effect.promise(() => meter.doctor()),
    }
  }),
)

class UsageMeter {
  state: UsageState
  readonly #sources: readonly UsageSource[]
  readonly #save: (state: UsageState) => Promise<void>
  readonly #subscribers = new Subscribers<UsageState>('[usage] listener failed:')
  /**
   * The reading under way, if there is one, shared by all who ask meanwhile.
   */
  #refreshing: Promise<UsageState> | undefined
  #timer: NodeJS.Timeout | undefined

  constructor(
    sources: readonly UsageSource[],
    lastGood: UsageState | undefined,
    save: (state: UsageState) => Promise<void>,
  ) {
    this.#sources = sources
    this.#save = save
    // `#active` needs `#sources`, so this must come after its assignment. If no quotas are left
    // after the filtering, the meter starts with an empty state that is not marked stale.
    const snapshots = this.#active(lastGood?.snapshots ?? [])
    const state = { snapshots, stale: true, lastLiveAt: lastGood?.lastLiveAt }
    this.state = hasQuotas(state) ? state : { snapshots: [] }
  }

  start(): void {
    // A second start must not set a second timer.
    if (this.#timer) return
    // `unref` keeps the timer from holding the process open. It fires first after five minutes,
    // hence the reading right below.
    this.#timer = setInterval(() => void this.refresh(), USAGE_POLL_INTERVAL_MS).unref()
    void this.refresh()
  }

  stop(): void {
    clearInterval(this.#timer)
  }

  subscribe(listener: (state: UsageState) => void): () => void {
    const unsubscribe = this.#subscribers.add(listener)
    listener(this.state)
    return unsubscribe
  }

  refresh(): Promise<UsageState> {
    // Calls during a reading get its promise instead of starting another. `finally` clears it
    // after success and failure alike, so the next call reads anew.
    return (this.#refreshing ??= this.#read().finally(() => {
      this.#refreshing = undefined
    }))
  }

  async doctor(): Promise<UsageDoctorItem> {
    const found = await Promise.all(
      this.#sources.map(async ({ id, detect }) => ((await detect()) ? [id] : [])),
    )
    const ids = found.flat()
    const item = { id: 'usage', label: 'Provider Usage' } as const
    if (ids.length === 0) {
      return { ...item, status: 'warning', detail: 'codexbar not on PATH (usage bar hidden)' }
    }
    const quotas = this.state.snapshots
      .flatMap((snapshot) => (snapshot.ok ? snapshot.quotas : []))
      .filter(({ status }) => status === 'ok')
    // Gives for example `codexbar · 3 providers · showing last-good`.
    const notes = [
      ids.join(', '),
      `${quotas.length} providers`,
      ...(this.state.stale ? ['showing last-good'] : []),
      ...(quotas.some(({ extras }) => extras?.partial === true) ? ['partial'] : []),
    ]
    return { ...item, status: 'ok', detail: notes.join(' · ') }
  }

  async #read(): Promise<UsageState> {
    const fetched = await Promise.all(this.#sources.map((source) => source.fetch()))
    const snapshots = preferNativeUsageSnapshots(this.#active(fetched))
    // What only the longer look finds would otherwise be gone from the bar until it has looked again.
    const showsMore = hasQuotas({ snapshots }) && countOf(this.state.snapshots) > countOf(snapshots)
    // If 5 quotas are shown and the reading brings 3, the longer look is awaited before anything
    // is published. Only if it finds nothing are the 3 committed.
    const better = showsMore ? await this.#enrich(snapshots) : undefined
    if (better) return better
    const state = hasQuotas({ snapshots }) ? this.#commitLive(snapshots) : this.#commitFailure(snapshots)
    // Here the longer look runs on its own: the caller gets the plain state now, and listeners
    // hear the richer one later.
    if (!showsMore) void this.#enrich(snapshots)
    return state
  }

  #commitLive(snapshots: readonly UsageSnapshot[]): UsageState {
    const state = { snapshots, stale: false, lastLiveAt: new Date().toISOString() }
    // Not awaited, so listeners need not wait for the database.
    void this.#save(state)
    return this.#commit(state)
  }

  /**
   * Keeps the known snapshots and the time they were live. Without a failed snapshot, as when all
   * succeed with no quotas, no `lastError` is set.
   */
  #commitFailure(snapshots: readonly UsageSnapshot[]): UsageState {
    const failed = snapshots.find(({ ok }) => !ok)
    const lastError = failed && (failed.error ?? failed.reason ?? 'usage refresh failed')
    const { snapshots: known, lastLiveAt } = this.state
    const kept = hasQuotas(this.state) ? { snapshots: known, lastLiveAt } : { snapshots: [] }
    return this.#commit({ ...kept, stale: true, ...(lastError !== undefined && { lastError }) })
  }

  #commit(state: UsageState): UsageState {
    this.state = state
    this.#subscribers.tell(state)
    return state
  }

  async #enrich(fetched: readonly UsageSnapshot[]): Promise<UsageState | undefined> {
    // `enrich` is optional; a source without it answers `undefined` and is filtered out.
    const answers = await Promise.all(this.#sources.map((source) => source.enrich?.()))
    const better = this.#active(answers.filter((answer) => answer !== undefined)).filter((snapshot) =>
      hasQuotas({ snapshots: [snapshot] }),
    )
    if (better.length === 0) return undefined
    const merged = new Map<string, UsageSnapshot>()
    // If the reading brought no quotas but the state has some, the known snapshots are the base,
    // so those of other sources are not lost.
    const base = hasQuotas({ snapshots: fetched }) || !hasQuotas(this.state) ? fetched : this.state.snapshots
    // Later entries win: a better snapshot replaces the whole one of the same source and keeps its
    // place in the order.
    for (const snapshot of [...base, ...better]) merged.set(snapshot.source, snapshot)
    // The merge can bring back quotas that were dropped before, so the ranking has to be done
    // again.
    return this.#commitLive(preferNativeUsageSnapshots([...merged.values()]))
  }

  #active(snapshots: readonly UsageSnapshot[]): readonly UsageSnapshot[] {
    return snapshots.filter(({ source }) => this.#sources.some(({ id }) => id === source))
  }
}

/**
 * Counts quotas, not snapshots, whether or not they are ok.
 */
const countOf = (snapshots: readonly UsageSnapshot[]): number =>
  snapshots.reduce((count, { quotas }) => count + quotas.length, 0)
