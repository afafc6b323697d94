/*
 * Works out which installation runs a node's seat: the host of its delivery surface gives a
 * candidate, which counts only if isLocal confirms it for that installation. Answers are
 * remembered by node object, in a WeakMap that does not keep replaced nodes alive.
 */
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import type { ActorRef, InstallationId } from '../../shared/work/types.ts'
import type { Factory } from './factory.ts'
import type { KernelSeats } from './seats.ts'

interface Seat {
  readonly actor: ActorRef
  /** Nothing when no station that is known runs it. */
  readonly home: InstallationId | undefined
}

/** Which installation runs the seat behind each node. */
export class SeatHomes {
  readonly #factory: Factory
  readonly #isLocal: KernelSeats['Service']['isLocal']
  readonly #known = new WeakMap<CanvasNode, Seat>()

  constructor(factory: Factory, { isLocal }: Pick<KernelSeats['Service'], 'isLocal'>) {
    this.#factory = factory
    this.#isLocal = isLocal
  }

  of(canvasName: string, node: CanvasNode): Seat | undefined {
    const actor = this.#factory.authorityFor(canvasName, node)?.actor
    if (!actor) return undefined
    const known = this.#known.get(node)
    // A node whose actor is no longer the same one is worked out anew. An undefined home is
    // remembered just like a found one.
    if (known?.actor === actor) return known
    const { hostId = '' } = actorDeliverySurfaceOf(node) ?? {}
    const installationId = this.#factory.station.homes.get(hostId)
    const runsThere =
      installationId !== undefined && this.#isLocal(canvasName, node, { actor, installationId, hostId })
    const seat = { actor, home: runsThere ? installationId : undefined }
    this.#known.set(node, seat)
    return seat
  }
}
