/*
 * Checks the watch rules carried by text nodes against fetched glyphs and the factory's snapshots,
 * and fires a pulse for a node when its rule newly comes true. One pass of evaluateAll fetches the
 * glyphs first, then walks the canvases and stores status and detail as the runtime of each
 * watching node on this station. Maps keyed by canvas and node carry the memory from pass to pass.
 * The firing time comes from outside, through markFired, and later passes carry it over.
 */
import { findFreshEntity } from '../../shared/canvas/snapshots.ts'
import { isNodeEligibleOnStation } from '../../shared/canvas/station-hosts.ts'
import type { DevevWatch } from '../../shared/canvas/types.ts'
import type { SnapshotState, WatcherEvaluation, WatcherRuntime } from '../../shared/ipc/records/factory.ts'
import { type Factory, namespacedKey } from './factory.ts'
import { evaluateGlyphsDone, evaluateGlyphsEnteredState, type Glyph, type GlyphIndex } from './glyphs.ts'
import type { Pulses } from './pulses.ts'

const GLYPH_FETCH_TIMEOUT_MS = 2000
const MAX_CONCURRENT_GLYPH_FETCHES = 4

interface Options {
  readonly factory: Factory
  readonly fire: Pulses['fire']
  /** Answers nothing for a project that it does not know. */
  readonly fetchGlyphs?: (project: string) => Promise<readonly Glyph[] | undefined>
}

/** Look at things outside the canvas, and fire when what they wait for has come to pass. */
export class Watchers {
  readonly #options: Options
  readonly #runtimes = new Map<string, WatcherRuntime>()
  /** How each stood when it was last known: only a change fires, and so nothing does right after a start. */
  readonly #lastStatus = new Map<string, WatcherEvaluation['status']>()
  readonly #seenGlyphs = new Map<string, Map<string, string>>()

  constructor(options: Options) {
    this.#options = options
  }

  /** By canvas and node. */
  get runtimes(): ReadonlyMap<string, WatcherRuntime> {
    return this.#runtimes
  }

  async evaluateAll(): Promise<void> {
    const { factory, fire } = this.#options
    const glyphs = await this.#fetchGlyphs()
    /** What is left here in the end watches nothing any more, or on another station. */
    const gone = new Set(this.#runtimes.keys())
    // Walks a copy, so a canvas added or dropped while pulses go out does not change the list in
    // mid-pass.
    for (const [canvasName, doc] of Array.from(factory.docs)) {
      try {
        for (const node of doc.nodes) {
          const watch = node.type === 'text' ? node.devev?.watch : undefined
          if (!watch) continue
          const key = namespacedKey(canvasName, node.id)
          // Comes before the station check, so that the last status is kept up to date for nodes
          // of other stations too. A rule satisfied while its node belonged elsewhere then does
          // not fire when the node moves here.
          const { fired, ...evaluation } = this.#evaluate(key, watch, factory.snapshots, glyphs)
          if (!isNodeEligibleOnStation(node, factory.station.hostId)) continue
          gone.delete(key)
          const lastFiredAt = this.#runtimes.get(key)?.lastFiredAt
          this.#runtimes.set(key, { ...evaluation, ...(lastFiredAt !== undefined && { lastFiredAt }) })
          // The runtime is stored by now, which markFired needs: it changes only an entry that
          // exists.
          if (fired) fire(canvasName, doc, node.id, 'watcher', evaluation.detail)
        }
      } catch (error) {
        console.error(`Kernel evaluation failed for canvas "${canvasName}":`, error)
      }
    }
    // Only the runtimes go. The last status stays, so a node that returns is compared with its
    // last evaluation.
    for (const key of gone) this.#runtimes.delete(key)
  }

  markFired(canvasName: string, nodeId: string, at: number): void {
    const key = namespacedKey(canvasName, nodeId)
    const runtime = this.#runtimes.get(key)
    if (runtime) this.#runtimes.set(key, { ...runtime, lastFiredAt: at })
  }

  purge(canvasName: string): void {
    for (const memory of [this.#runtimes, this.#lastStatus, this.#seenGlyphs]) {
      // The separator keeps a purge of "a" from taking the keys of "ab" along.
      for (const key of memory.keys()) if (key.startsWith(`${canvasName}::`)) memory.delete(key)
    }
  }

  #evaluate(key: string, watch: DevevWatch, snapshots: SnapshotState, glyphs: GlyphIndex) {
    if (watch.kind === 'glyphs_entered_state') {
      const seen = this.#seenGlyphs.get(key) ?? new Map<string, string>()
      this.#seenGlyphs.set(key, seen)
      const { entered, ...evaluation } = evaluateGlyphsEnteredState(watch, glyphs, seen)
      return { ...evaluation, fired: entered.length > 0 }
    }
    const evaluation =
      watch.kind === 'glyphs_done'
        ? evaluateGlyphsDone(watch, glyphs)
        : evaluateStatThreshold(watch, snapshots)
    const before = this.#lastStatus.get(key)
    // An unknown result is not remembered: pending, unknown, satisfied still fires, while
    // satisfied, unknown, satisfied does not fire again.
    if (evaluation.status !== 'unknown') this.#lastStatus.set(key, evaluation.status)
    return { ...evaluation, fired: before === 'pending' && evaluation.status === 'satisfied' }
  }

  /** Each project once, however many canvases watch it. One that does not answer in time stays unknown. */
  async #fetchGlyphs(): Promise<GlyphIndex> {
    const { factory, fetchGlyphs } = this.#options
    const index = new Map<string, readonly Glyph[]>()
    if (!fetchGlyphs) return index
    const watches = [...factory.docs.values()].flatMap(({ nodes }) => nodes.map(({ devev }) => devev?.watch))
    const projects = [...new Set(watches.flatMap((watch) => (isGlyphWatch(watch) && watch.project) || []))]
    // Batches run one after another: nine projects go out as 4, 4 and 1, which takes about three
    // timeouts at worst.
    for (let at = 0; at < projects.length; at += MAX_CONCURRENT_GLYPH_FETCHES) {
      const batch = projects.slice(at, at + MAX_CONCURRENT_GLYPH_FETCHES)
      await Promise.all(
        batch.map(async (project) => {
          const { promise: late, resolve } = Promise.withResolvers<undefined>()
          const timer = setTimeout(resolve, GLYPH_FETCH_TIMEOUT_MS, undefined)
          // A fetch that loses the race is not cancelled; its late answer is dropped, and the next
          // pass asks again.
          const glyphs = await Promise.race([fetchGlyphs(project), late]).finally(() => clearTimeout(timer))
          // An empty list is entered as well, which tells a project without glyphs from one that
          // did not answer.
          if (glyphs) index.set(project, glyphs)
        }),
      )
    }
    return index
  }
}

const isGlyphWatch = (watch: DevevWatch | undefined): watch is DevevWatch =>
  watch?.kind === 'glyphs_done' || watch?.kind === 'glyphs_entered_state'

const COMPARE = {
  gt: { symbol: '>', holds: (stat: number, value: number) => stat > value },
  lt: { symbol: '<', holds: (stat: number, value: number) => stat < value },
  eq: { symbol: '=', holds: (stat: number, value: number) => stat === value },
}

export function evaluateStatThreshold(watch: DevevWatch, snapshots: SnapshotState): WatcherEvaluation {
  const { source, key, stat, op, value } = watch
  const unknown = (detail: string): WatcherEvaluation => ({ status: 'unknown', detail })
  // The value is compared with undefined because 0 is a valid threshold.
  if (!source || !key || !stat || !op || value === undefined) return unknown('incomplete stat rule')
  const entity = findFreshEntity(snapshots, source, key)
  if (!entity) return unknown(`${source}:${key} unavailable or stale`)
  // Own properties only: a stat called "toString" would otherwise find the inherited function.
  const given = Object.hasOwn(entity.stats, stat) ? entity.stats[stat] : undefined
  // Numbers in text count too: "12" with op gt and value 10 is satisfied, with a detail such as
  // "load 12 > 10".
  const read = given === undefined ? NaN : Number(given)
  if (!Number.isFinite(read)) return unknown(`${stat} not numeric`)
  const { symbol, holds } = COMPARE[op]
  return {
    status: holds(read, value) ? 'satisfied' : 'pending',
    detail: `${stat} ${read} ${symbol} ${value}`,
  }
}
