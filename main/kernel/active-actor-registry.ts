/*
 * Indexes a list of actor references once, by node and by seat within a canvas, and answers
 * lookups from those maps. The list must not change afterwards, or the maps no longer match it.
 */
import type { NodeRef } from '../../shared/canvas/types.ts'
import type { ActorRef, ActorSeatId } from '../../shared/work/types.ts'

/** Every place where an agent's seat is shown. What is shown twice in one place resolves to nothing. */
export class ActiveActorRegistry {
  readonly refs: readonly ActorRef[]
  readonly #byNode: ReadonlyMap<string, readonly ActorRef[]>
  readonly #bySeat: ReadonlyMap<string, readonly ActorRef[]>

  constructor(refs: readonly ActorRef[]) {
    this.refs = refs
    // The separator keeps joined names apart: 'a' with 'bc' and 'ab' with 'c' would otherwise
    // share the key 'abc'.
    this.#byNode = Map.groupBy(refs, ({ canvasName, nodeId }) => `${canvasName}\0${nodeId}`)
    this.#bySeat = Map.groupBy(refs, ({ canvasName, seatId }) => `${canvasName}\0${seatId}`)
  }

  resolve({ canvasName, nodeId }: NodeRef): ActorRef | undefined {
    return only(this.#byNode.get(`${canvasName}\0${nodeId}`))
  }

  actorOnCanvas(seatId: ActorSeatId, canvasName: string): ActorRef | undefined {
    return only(this.#bySeat.get(`${canvasName}\0${seatId}`))
  }

  /**
   * Compares by position, so the same references in another order count as different.
   */
  holds(refs: readonly ActorRef[]): boolean {
    return (
      refs.length === this.refs.length &&
      refs.every((ref, index) => {
        const own = this.refs[index]!
        return ref.seatId === own.seatId && ref.canvasName === own.canvasName && ref.nodeId === own.nodeId
      })
    )
  }
}

/**
 * A key that is missing from the map arrives as `undefined` and becomes an empty list.
 */
const only = (found: readonly ActorRef[] = []): ActorRef | undefined =>
  found.length === 1 ? found[0] : undefined
