import type { ActorRef, ActorSeatId } from '../../../shared/work/types.ts'
import type { PageState } from '../../app/state.ts'
import { shortTitle } from '../../cards/card-body.tsx'

// Each card of a board asks for these whenever the page changes.

const active = new WeakMap<readonly ActorRef[], ReadonlySet<ActorSeatId>>()

export function activeSeats({ actorRefs }: Pick<PageState, 'actorRefs'>): ReadonlySet<ActorSeatId> {
  const seats = active.get(actorRefs) ?? new Set(actorRefs.map(({ seatId }) => seatId))
  active.set(actorRefs, seats)
  return seats
}

let names: { readonly of: readonly unknown[]; readonly bySeat: ReadonlyMap<ActorSeatId, string> } | undefined

/** What the agent in a seat is called on the canvas. */
export function seatName(state: PageState, seatId: ActorSeatId | undefined): string | undefined {
  if (seatId === undefined) return undefined
  const { actorRefs, doc } = state
  if (names?.of[0] !== actorRefs || names.of[1] !== doc.nodes) {
    const nodes = new Map(doc.nodes.map((node) => [node.id, node]))
    const named = actorRefs.flatMap(({ seatId, nodeId }) => {
      const node = nodes.get(nodeId)
      return node ? [[seatId, shortTitle(node)] as const] : []
    })
    names = { of: [actorRefs, doc.nodes], bySeat: new Map(named) }
  }
  return names!.bySeat.get(seatId)
}
