import { Context, Layer } from 'effect'
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import type { SeatNow, SeatState } from '../../shared/ipc/records/terminal.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import {
  ensureManagedSeatRunning,
  farSeats,
  isManagedSeatRuntimeLocal,
  managedPulseDeliver,
  seatStateRuntime,
  seatTroubles,
  subscribeManagedPulseReady,
  toldTrouble,
} from '../harness/index.ts'
import type { SeatHost, SeatRuntimeAuthority, SeatTrouble } from '../harness/index.ts'
import { termPlane } from '../terminal/index.ts'

/** A new run of a seat, for whatever reason. */
const NEW_RUN = ['generation_bound', 'generation_replaced', 'binding_reconfigured']

/**
 * A program that ends at once would otherwise be started over and over. The pause doubles each time. Less than the interval
 * in which the kernel looks by itself, or every second look would come a moment too early.
 */
const RESTART_PAUSE_MS = 25_000
const LONGEST_PAUSE_MS = 15 * 60_000
/** A run that was this long has not ended at once. */
const RUN_MS = 60_000

interface Start {
  readonly at: number
  /** How long the next start waits if this run ends at once. */
  pauseMs: number
  /** It has taken what it was told. If it ends soon, that is another matter, as a task on which it fails. */
  hasWorked?: boolean
  /** When its program was last seen running. */
  ranAt: number
}

/** What the kernel does with the seats of agents. */
export class KernelSeats extends Context.Service<
  KernelSeats,
  {
    readonly ensureRunning: (
      canvasName: string,
      doc: CanvasDoc,
      node: CanvasNode,
      authority: SeatRuntimeAuthority,
    ) => 'running' | 'started' | 'elsewhere'
    readonly isLocal: typeof isManagedSeatRuntimeLocal
    /**
     * Whether the agent could be told of a task now: it waits at an empty field. One that works may take long, and its task
     * would wait while others sit idle; or it asks the operator something, or he has left a line there.
     */
    readonly canTakeTask: (bindingId: string) => boolean
    /** Names the run of the program in a seat; nothing while none runs. */
    readonly runOf: (bindingId: string) => string | undefined
    /**
     * What the agent does, here or on another machine; nothing while none is known there. With its station given, an agent
     * that the station does not name is gone.
     */
    readonly stateOf: (bindingId: string, home?: InstallationId) => SeatState | undefined
    /** What its state comes from. */
    readonly reasonOf: (bindingId: string) => string | undefined
    /** What keeps the agent from its work, as long as only the operator can change it. */
    readonly troubleOf: (bindingId: string) => SeatTrouble | undefined
    /** Called whenever one of these two may have changed. */
    readonly onState: (listener: () => void) => void
    /** Hears what every agent does, here and on other machines. */
    readonly onSeat: (listener: (seat: SeatNow) => void) => void
    /** Types into a seat that is free at this moment. */
    readonly type: (bindingId: string, text: string) => Promise<boolean>
    /** Called whenever a seat may take something new. */
    readonly onWake: (listener: () => void) => void
  }
>()('@orlend/KernelSeats') {
  static readonly layer = Layer.sync(KernelSeats)(() => makeKernelSeats(termPlane.host))
}

export function makeKernelSeats(host: SeatHost, now = () => performance.now()): KernelSeats['Service'] {
  const lastStarts = new Map<string, Start>()

  const farSeat = (bindingId: string) => farSeats.latest().find((seat) => seat.bindingId === bindingId)

  return {
    ensureRunning(canvasName, doc, node, authority) {
      const bindingId = actorDeliverySurfaceOf(node)?.bindingId
      if (bindingId === undefined) return 'elsewhere'
      const status = host.get(bindingId)?.status
      const last = lastStarts.get(bindingId)
      if (status === 'running' || status === 'starting') {
        if (last) last.ranAt = now()
        return 'running'
      }
      if (!isManagedSeatRuntimeLocal(canvasName, node, authority)) return 'elsewhere'
      const hasRun = !last || last.ranAt - last.at >= RUN_MS
      if (!hasRun && now() - last.at < last.pauseMs) return 'elsewhere'
      // To look once more whether its folder is there costs nothing.
      const couldStart = seatTroubles.of(bindingId)?.kind !== 'cannot-start'
      const isSound = hasRun || last.hasWorked || !couldStart
      const pauseMs = isSound ? RESTART_PAUSE_MS : Math.min(2 * last.pauseMs, LONGEST_PAUSE_MS)
      lastStarts.set(bindingId, { at: now(), ranAt: now(), pauseMs })
      return ensureManagedSeatRunning(canvasName, doc, node, authority, host) ? 'started' : 'elsewhere'
    },
    isLocal: isManagedSeatRuntimeLocal,
    canTakeTask: (bindingId) => {
      const seat = seatStateRuntime.machine.getSlot(bindingId)
      return seat?.state === 'idle' && seat.field === ''
    },
    runOf: (bindingId) => seatStateRuntime.machine.getSlot(bindingId)?.epoch,
    stateOf: (bindingId, home) =>
      seatStateRuntime.getState(bindingId) ??
      (home === undefined ? farSeat(bindingId)?.state : farSeats.stateOf(home, bindingId)),
    reasonOf: (bindingId) => (seatStateRuntime.machine.getSlot(bindingId) ?? farSeat(bindingId))?.reason,
    troubleOf: (bindingId) => {
      const far = farSeat(bindingId)
      return seatTroubles.of(bindingId) ?? (far && toldTrouble(far))
    },
    onState(listener) {
      seatTroubles.subscribe(listener)
      farSeats.subscribe(listener)
    },
    onSeat(listener) {
      seatStateRuntime.subscribe(listener)
      farSeats.subscribe(listener)
    },
    type: async (bindingId, text) => {
      const start = lastStarts.get(bindingId)
      const isTyped = await managedPulseDeliver(bindingId, text)
      if (isTyped && start) {
        start.hasWorked = true
        start.pauseMs = RESTART_PAUSE_MS
      }
      return isTyped
    },
    onWake(listener) {
      subscribeManagedPulseReady(listener)
      farSeats.subscribe(({ state }) => state === 'idle' && listener())
      seatStateRuntime.subscribe(({ state, reason }) => {
        if (state === 'idle' || state === 'gone' || (state === 'unknown' && NEW_RUN.includes(reason)))
          listener()
      })
    },
  }
}
