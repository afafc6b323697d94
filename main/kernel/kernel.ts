/*
 * Runs the canvases in cycles. Notices from canvases, snapshots, pauses, seats, remotes and a
 * clock only note what has changed and ask the scheduler for a cycle. A cycle reads the changed
 * canvases into the shared factory, starts seats, hands out waiting pulses, checks timers and
 * watchers, claims work and delivers it, and then publishes a snapshot to the subscribers. The
 * parts do not pass results to each other: they read and write the one factory, so the order of
 * the steps matters. Arming a region and pulsing it by hand go past the cycle and publish for
 * themselves.
 */
import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import { Context, Effect, Layer } from 'effect'
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import type { ExecutionGraph } from '../../shared/canvas/execution-graph.ts'
import { identityHints } from '../../shared/canvas/snapshots.ts'
import type { CanvasDoc, NodeRef } from '../../shared/canvas/types.ts'
import { isNodeEligibleOnStation } from '../../shared/canvas/station-hosts.ts'
import { findNode } from '../../shared/canvas/work-target.ts'
import type { DoctorResult } from '../../shared/ipc/records/application.ts'
import type {
  ExecutionSnapshot,
  KernelCanvasEntry,
  KernelSnapshot,
  PulseOptions,
} from '../../shared/ipc/records/factory.ts'
import { Subscribers } from '../base/subscribers.ts'
import { CanvasesService } from '../canvas/index.ts'
import { StateEngine } from '../state/index.ts'
import { connectedStations } from '../station/index.ts'
import { WorkRepository } from '../records/index.ts'
import { WorkService } from '../work/index.ts'
import { ActiveActorRegistry } from './active-actor-registry.ts'
import { ClaimRound } from './claim-round.ts'
import { makeCoalescedKernelCycleScheduler } from './cycle-scheduler.ts'
import { Deliveries } from './deliveries.ts'
import { Factory, namespacedKey, splitNamespacedKey, UNCONFIGURED } from './factory.ts'
import { HeldUpWork } from './held-up/held-up.ts'
import type { KernelServices } from './kernel-services.ts'
import { DEBUG_PULSE_RING_SIZE, KernelStateRepository } from './kernel-state.ts'
import { PausePlane } from './pause-plane.ts'
import { Pulses } from './pulses.ts'
import { SeatHomes } from './seat-homes.ts'
import { KernelSeats } from './seats.ts'
import { Outages } from './outages.ts'
import { SnapshotsService } from './snapshots-service.ts'
import { readStationScope } from './station-scope.ts'
import { SchedulerRepository } from './timer-storage.ts'
import { Timers } from './timers.ts'
import { Watchers } from './watchers.ts'

/** Nothing else tells the time on a quiet canvas. What no notice has told of is found then too. */
const TIMER_CLOCK_MS = 30_000
/**
 * Pulses can be logged between two cycles, and listeners hear of them at the latest after about
 * this time.
 */
const PULSE_LOG_POLL_MS = 3000
const OBSERVATION_PREFIX = '[orlend:kernel-observation] '

/**
 * A failure to store is answered as a value, so the caller has to look at `ok`.
 */
type ArmResult = { readonly ok: true } | { readonly ok: false; readonly error: string }

/** Makes the canvases run: seats start, work finds free agents, timers and watchers wake them. */
export class KernelService extends Context.Service<KernelService, Kernel>()('@orlend/KernelService') {}

/**
 * Only builds the kernel. Nothing is read and no clock runs until `start` is called.
 */
export const KernelLive = Layer.effect(KernelService)(
  Effect.gen(function* () {
    return new Kernel({
      canvases: yield* CanvasesService,
      snapshots: yield* SnapshotsService,
      kernelState: yield* KernelStateRepository,
      pause: yield* PausePlane,
      scheduler: yield* SchedulerRepository,
      state: yield* StateEngine,
      work: yield* WorkService,
      repository: yield* WorkRepository,
      seats: yield* KernelSeats,
      remotes: connectedStations,
    })
  }),
)

export class Kernel {
  readonly #services: KernelServices
  readonly #factory: Factory
  readonly #pulses: Pulses
  readonly #watchers: Watchers
  readonly #timers: Timers
  readonly #claims: ClaimRound
  /**
   * `#cycles` is set up further down. That works because the callback reads it only when a wait is
   * over, not while the fields are being made.
   */
  readonly #outages = new Outages(() => this.#cycles.schedule())
  readonly #deliveries: Deliveries
  readonly #heldUp: HeldUpWork
  readonly #cycles = makeCoalescedKernelCycleScheduler(() => this.#runCycle())
  readonly #subscribers = new Subscribers<KernelSnapshot>('[kernel] snapshot listener failed:')
  /**
   * Keyed by the graph itself, so an entry can go as soon as nobody holds that graph any more.
   */
  readonly #executions = new WeakMap<ExecutionGraph, ExecutionSnapshot>()
  /** Canvases that are to be read before the next cycle. */
  readonly #changed = new Set<string>()
  /** Canvases that could not be read. To try it takes long, so it waits until they change, or for the clock of the timers. */
  readonly #unread = new Set<string>()
  /**
   * Set before the first wait in `start`, so a second call returns at once, even while the first
   * is still reading.
   */
  #started = false
  /**
   * Until this is true `#storePulses` writes nothing. Otherwise the first new pulse could replace
   * the stored ones before they were read.
   */
  #arePulsesRead = false
  /**
   * False until the canvases were listed once. That first time all of them count as changed.
   */
  #isListed = false
  /**
   * Set when the armed regions could not be read at the start, and not cleared in this run.
   * `armRegion` then refuses each change, and the snapshot carries the text as its fault.
   */
  #armingFault: string | undefined
  /** Whom the last refresh was asked about. */
  #known: ReadonlySet<string> = new Set()
  /**
   * The log as it was last published. It is compared by identity, not by content.
   */
  #publishedPulses: unknown

  constructor(services: KernelServices) {
    this.#services = services
    const factory = new Factory(services.pause.stateFor)
    const pulses = new Pulses({
      factory,
      send: services.seats.type,
      // Pulses and watchers need each other: the watchers are given `fire`, and the pulses report
      // back here. The arrow function looks up `#watchers` only when a pulse arrives, by when the
      // constructor is through.
      onLiveWatcherPulse: (canvasName, nodeId, at) => this.#watchers.markFired(canvasName, nodeId, at),
      onChange: () => this.#storePulses(),
    })
    // Handed on as a bare function, so it has to be bound to keep its `this`.
    const fire = pulses.fire.bind(pulses)
    this.#factory = factory
    this.#pulses = pulses
    this.#watchers = new Watchers({ factory, fire })
    this.#timers = new Timers({ factory, scheduler: services.scheduler, fire })
    const seatHomes = new SeatHomes(factory, services.seats)
    this.#claims = new ClaimRound(factory, services, seatHomes)
    const outages = this.#outages
    this.#deliveries = new Deliveries(factory, services, seatHomes, outages)
    // `unread` is the set itself and not a copy, so the held-up work sees each canvas that is
    // added or removed later.
    const known = { factory, outages, unread: this.#unread, ...services }
    this.#heldUp = new HeldUpWork(known, () => this.#publish())
  }

  get doctor(): DoctorResult {
    const detail = `${this.#factory.docs.size} canvas(es) hydrated`
    return { id: 'kernel', label: 'Kernel', status: 'ok', detail }
  }

  /**
   * The live map, under namespaced keys. A region that was disarmed stays in it with `false`, so
   * look at the value and not at whether the key is there.
   */
  get armed(): ReadonlyMap<string, boolean> {
    return this.#factory.armed
  }

  get nextFire(): ReadonlyMap<string, number> {
    return this.#timers.nextFire
  }

  /**
   * The order counts: armed regions first, then the pulses that waited, then the subscriptions,
   * and the first cycle last. A cycle that ran earlier would take armed regions for disarmed ones.
   */
  async start(): Promise<void> {
    if (this.#started) return
    this.#started = true
    const { canvases, snapshots, pause, seats, remotes, kernelState } = this.#services
    await Effect.runPromise(kernelState.listArmedRegions).then(
      (regions) => {
        for (const { canvasName, regionId } of regions) {
          this.#factory.armed.set(namespacedKey(canvasName, regionId), true)
        }
        // Reached only when the armed regions were read. After a failure the stored pulses are
        // neither restored nor replaced, since `#arePulsesRead` stays false.
        return this.#restorePulses()
      },
      ({ message }: Error) => {
        this.#armingFault = `arming state unreadable (${message}) — armed regions were NOT resumed and arming changes will fail until the SQLite state is repaired; nothing was overwritten`
        console.error(`[kernel] ${this.#armingFault}`)
      },
    )
    // The name is noted before the cycle is asked for, so that the cycle finds it.
    canvases.subscribeChanges((name) => {
      this.#changed.add(name)
      this.#cycles.schedule()
    })
    snapshots.subscribe(this.#cycles.schedule)
    pause.subscribe(this.#cycles.schedule)
    seats.onSeat((seat) => this.#outages.hear(seat))
    seats.onWake(this.#cycles.schedule)
    remotes.onActivated(this.#cycles.schedule)
    // Asks only for a new look at the held-up work, not for a whole cycle.
    seats.onState(() => this.#heldUp.lookSoon())
    // Canvases that could not be read count as changed again here, which is what gives them
    // another try without a notice. Neither clock keeps the process alive, because both are
    // unreferenced.
    setInterval(() => {
      for (const name of this.#unread) this.#changed.add(name)
      this.#cycles.schedule()
    }, TIMER_CLOCK_MS).unref()
    // Pulses that wait their turn are logged after the cycle that fired them.
    setInterval(
      () => this.#pulses.log !== this.#publishedPulses && this.#publish(),
      PULSE_LOG_POLL_MS,
    ).unref()
    this.#cycles.schedule()
  }

  /**
   * A canvas that cannot be read after this breaks the cycle off, instead of being kept for
   * another try.
   */
  end(): void {
    this.#cycles.end()
  }

  /** For tests: resolves once nothing is left to do. */
  settled(): Promise<void> {
    return this.#cycles.settled()
  }

  subscribe(listener: (snapshot: KernelSnapshot) => void): () => void {
    return this.#subscribers.add(listener)
  }

  async armRegion(canvasName: string, regionId: string, armed: boolean): Promise<ArmResult> {
    if (this.#armingFault !== undefined) return { ok: false, error: this.#armingFault }
    const stored = this.#services.kernelState.setRegionArmed(canvasName, regionId, armed)
    // The map follows the store: it changes only once the write has succeeded, so a failed one
    // leaves it as it was.
    return Effect.runPromise(stored).then(
      () => {
        this.#factory.armed.set(namespacedKey(canvasName, regionId), armed)
        this.#publish()
        return { ok: true }
      },
      ({ message }: Error) => ({
        ok: false,
        error: `arming not saved (${message}) — nothing changed; the region stays as it was`,
      }),
    )
  }

  async pulseRegion(
    canvasName: string,
    regionId: string,
    { summary = 'manual pulse', dry }: PulseOptions = {},
  ): Promise<void> {
    // Whoever has just changed what the agents are told presses the button at once, before the next cycle.
    const { doc } = await Effect.runPromise(this.#services.canvases.read(canvasName))
    // The fresh document replaces the one of the last cycle, so the pulse and the snapshot after
    // it both see the change. If the canvas cannot be read, the call rejects and nothing is sent.
    this.#factory.docs.set(canvasName, doc)
    const source = { canvasName, sourceNodeId: regionId, regionId }
    await this.#pulses.deliver({ ...source, kind: 'manual', summary, forceDry: dry })
    this.#publish()
  }

  /** An agent has asked for a change of its work. It hears of its task again when that could not be stored. */
  markStored({ canvasName, nodeId }: NodeRef, isStored: boolean): void {
    // Looked up in the documents of the last read. Without the canvas, the node or a delivery
    // surface nothing is noted.
    const doc = this.#factory.docs.get(canvasName)
    const node = doc && findNode(doc, nodeId)
    const surface = node && actorDeliverySurfaceOf(node)
    if (surface) this.#outages.markStored(surface.bindingId, isStored)
  }

  getSnapshot(): KernelSnapshot {
    const { docs, armed } = this.#factory
    const canvases = Object.fromEntries(
      [...docs].map(([canvasName, doc]): [string, KernelCanvasEntry] => {
        // Picks the entries of one canvas and shortens their keys to the node's id: the entry of
        // region `r` on `main` becomes `{ r: value }` under `main` and is left out under any other
        // canvas. Keys that cannot be split are left out too.
        const ofCanvas = <Value>(entries: Iterable<readonly [string, Value]>) =>
          Object.fromEntries(
            [...entries].flatMap(([key, value]) => {
              const [canvas, id] = splitNamespacedKey(key) ?? []
              return canvas === canvasName && id !== undefined ? [[id, value]] : []
            }),
          )
        return [
          canvasName,
          {
            watchers: ofCanvas(this.#watchers.runtimes),
            armed: ofCanvas([...armed].filter((entry): entry is [string, true] => entry[1])),
            nextFire: ofCanvas(this.#timers.nextFire),
            outlooks: this.#outlooksOf(canvasName, doc),
            execution: this.#executionOf(canvasName, doc),
          },
        ]
      }),
    )
    const orphanedArming = this.#orphanedArming()
    // Fault, orphaned arming and held-up work are absent when there is nothing to tell, not
    // present as `undefined`.
    return {
      canvases,
      pulseLog: this.#pulses.log,
      ...(this.#armingFault !== undefined && { fault: this.#armingFault }),
      ...(orphanedArming.length > 0 && { orphanedArming }),
      ...(this.#heldUp.list && { heldUp: this.#heldUp.list }),
    }
  }

  #outlooksOf(canvasName: string, doc: CanvasDoc): KernelCanvasEntry['outlooks'] {
    const sources = doc.nodes.flatMap((node) => {
      if (node.type !== 'text' || !isNodeEligibleOnStation(node, this.#factory.station.hostId)) return []
      // A node with both a timer and a watch counts as a timer.
      const kind = node.devev?.timer ? 'timer' : node.devev?.watch ? 'watcher' : undefined
      const outlook = kind && this.#pulses.outlookOf(canvasName, doc, node.id, kind)
      return outlook ? [[node.id, outlook] as const] : []
    })
    return Object.fromEntries(sources)
  }

  /**
   * An error still reaches the scheduler, but only after the held-up work was looked at and a
   * snapshot published.
   */
  async #runCycle(): Promise<void> {
    try {
      await this.#work()
    } finally {
      // What has broken it off may be told there, such as a damaged database.
      this.#heldUp.look()
      this.#publish()
    }
  }

  async #work(): Promise<void> {
    const { canvases, repository, snapshots, state } = this.#services
    const factory = this.#factory
    const scope = await Effect.runPromise(
      state.read('kernel.station-scope', readStationScope).pipe(Effect.orElseSucceed(() => undefined)),
    )
    factory.station = scope ?? UNCONFIGURED
    await this.#readChanged()
    // A station without a role has no active actors here, and further down it neither claims nor
    // delivers.
    const refs = factory.station.role === '' ? [] : await Effect.runPromise(canvases.activeActorRefs)
    // The registry is replaced only when the refs differ from those it holds.
    if (!factory.actors.holds(refs)) factory.actors = new ActiveActorRegistry(refs)
    factory.snapshots = await Effect.runPromise(snapshots.current)

    await this.#startSeats()
    this.#pulses.deliverWaiting()
    // Without the station's own name every timer would count as somebody else's.
    const timers = scope && this.#timers.check(this.#changed.size + this.#unread.size === 0)
    // The check of the timers has already begun and runs beside the watchers. It was told whether
    // all canvases are read: with none changed and one unread the sum is 1, so it hears `false`.
    await Promise.all([this.#watchers.evaluateAll(), timers])
    if (factory.station.role !== '') {
      await this.#claims.claim()
      // Claiming takes time, and canvases may have changed meanwhile. Deliveries should go by the
      // documents as they are now.
      await this.#readChanged()
      await this.#deliveries.deliver()
    }
    // Comes last, so that it includes what this cycle decided. If an earlier step throws, the
    // former value stays.
    factory.decided = await Effect.runPromise(repository.decidedItems)
  }

  async #readChanged(): Promise<void> {
    const { canvases, snapshots } = this.#services
    const { docs } = this.#factory
    if (this.#isListed && this.#changed.size === 0) return
    const listed = (await Effect.runPromise(canvases.list)).map(({ name }) => name)
    // A pulse may have waited on a canvas that is gone since.
    const waiting = this.#pulses.waiting.map(({ canvasName }) => canvasName)
    // Canvases of waiting pulses are added even when they are not listed: the loop then finds them
    // gone and purges their pulses.
    if (!this.#isListed) for (const name of [...listed, ...waiting]) this.#changed.add(name)
    this.#isListed = true
    // Goes through a copy, since notices may add names during the waits.
    for (const name of Array.from(this.#changed)) {
      // Taken off before the read. A change that arrives during it puts the name back and is read
      // next time; taken off afterwards, it would be lost.
      this.#changed.delete(name)
      this.#unread.delete(name)
      if (!listed.includes(name)) {
        docs.delete(name)
        for (const part of [this.#watchers, this.#pulses]) part.purge(name)
        continue
      }
      try {
        docs.set(name, (await Effect.runPromise(canvases.read(name))).doc)
      } catch (error) {
        if (this.#cycles.hasEnded()) throw error
        // The document read earlier, if there is one, stays in use until a later try succeeds.
        this.#unread.add(name)
        console.error(`[kernel] canvas ${name} could not be read:`, error)
      }
      // Lets other events have their turn between two canvases.
      await setImmediate()
    }
    // A refresh asks outside programs: a busy factory changes its canvases many times a second, its agents seldom.
    const hints = identityHints([...docs.values()], this.#factory.snapshots)
    // Asks only for hints that are new. With `a:1` and `b:2` known, `a:1` alone brings no refresh,
    // and neither does an empty list.
    if (hints.every(({ source, key }) => this.#known.has(`${source}:${key}`))) return
    this.#known = new Set(hints.map(({ source, key }) => `${source}:${key}`))
    // Not waited for, so that the outside programs do not hold up the cycle.
    void Effect.runPromise(snapshots.refresh(hints))
  }

  /** A start holds up everything else for a moment, and the card of the next one may be gone or paused after it. */
  async #startSeats(): Promise<void> {
    // The names are copied, because the reads inside the loop may add or remove canvases.
    for (const canvasName of Array.from(this.#factory.docs.keys())) {
      while (this.#startNextSeat(canvasName)) {
        await sleep(5)
        await this.#readChanged()
      }
    }
  }

  /** Answers whether there was one to start. */
  #startNextSeat(canvasName: string): boolean {
    const factory = this.#factory
    const doc = factory.docs.get(canvasName)
    // What has changed since is looked at in the next cycle.
    if (!doc || !factory.plays(canvasName) || this.#changed.has(canvasName)) return false
    // Stops at the first seat that was started. The next pass begins again at the first node, so
    // `ensureRunning` must not answer `started` for a seat that already runs, or the loop in
    // `#startSeats` would not end.
    return doc.nodes.some((node) => {
      const authority = factory.authorityFor(canvasName, node)
      if (!authority || factory.isPaused(canvasName, node.id)) return false
      return this.#services.seats.ensureRunning(canvasName, doc, node, authority) === 'started'
    })
  }

  #publish(): void {
    const { log } = this.#pulses
    const snapshot = this.getSnapshot()
    // Noted before the listeners are told. If the log is replaced while they run, the poll sees
    // the difference and publishes again.
    this.#publishedPulses = log
    this.#subscribers.tell(snapshot)
    if (process.env.ORLEND_KERNEL_OBSERVATIONS === '1') {
      const pulseLog = log.slice(-DEBUG_PULSE_RING_SIZE)
      process.stdout.write(`${OBSERVATION_PREFIX}${JSON.stringify({ pulseLog })}\n`)
    }
  }

  /** What waited at the last end. Without the armed regions nobody could say whether it still may. */
  async #restorePulses(): Promise<void> {
    try {
      this.#pulses.restore(await Effect.runPromise(this.#services.kernelState.readDebugPulseRing))
    } catch (error) {
      console.error('[kernel] the pulses that waited at the last end cannot be read:', error)
    }
    // Set after a failed read too, so new pulses are stored from then on. Set after the restore,
    // so that a change told during it is not written back.
    this.#arePulsesRead = true
  }

  /** What waits comes after the log, since only the end of the list is kept. */
  #storePulses(): void {
    if (!this.#arePulsesRead) return
    const { log, waiting } = this.#pulses
    const stored = this.#services.kernelState.replaceDebugPulseRing([...log, ...waiting])
    // A failed write is dropped silently: it must not disturb the pulse that caused it.
    Effect.runPromise(Effect.ignore(stored)).catch(() => undefined)
  }

  /** Armed regions that are gone. They stay armed: an undone deletion brings them back. */
  #orphanedArming(): readonly string[] {
    const { docs, armed } = this.#factory
    // Before any canvas is read every armed region would look gone.
    if (docs.size === 0) return []
    return [...armed].flatMap(([key, isArmed]) => {
      const [canvasName = '', id = ''] = splitNamespacedKey(key) ?? []
      const isUnread =
        !docs.has(canvasName) && (this.#changed.has(canvasName) || this.#unread.has(canvasName))
      // A canvas that is still to be read may well hold the region, so its regions are not
      // reported yet. A key without an id is skipped as well.
      if (!isArmed || id === '' || isUnread) return []
      const doc = docs.get(canvasName)
      return doc && findNode(doc, id) ? [] : [key]
    })
  }

  /** The same object as long as the canvas stays the same. */
  #executionOf(canvasName: string, doc: CanvasDoc): ExecutionSnapshot {
    const graph = this.#factory.graphOf(canvasName, doc)
    const known = this.#executions.get(graph)
    if (known) return known
    // Turned into plain objects and arrays, so that the snapshot holds simple data.
    const execution = {
      phaseByEdgeId: Object.fromEntries(graph.phaseByEdgeId),
      detailByEdgeId: Object.fromEntries(graph.detailByEdgeId),
      blocked: [...graph.blocked],
      blockedEdgeIds: [...graph.blockedEdgeIds],
      reasonsByNodeId: Object.fromEntries(graph.reasonsByNodeId),
    }
    this.#executions.set(graph, execution)
    return execution
  }
}
