import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { ActorRef, ActorSeatId } from '../../../shared/work/types.ts'
import { placeOf } from '../../app/machines.ts'
import type { PageState } from '../../app/state.ts'
import { nodeTitle } from '../../app/document/node-text.ts'

// Each card of a board asks for these whenever the page changes.

const active = new WeakMap<readonly ActorRef[], ReadonlySet<ActorSeatId>>()

export function activeSeats({ actorRefs }: Pick<PageState, 'actorRefs'>): ReadonlySet<ActorSeatId> {
  const seats = active.get(actorRefs) ?? new Set(actorRefs.map(({ seatId }) => seatId))
  active.set(actorRefs, seats)
  return seats
}

/** The card of the agent in a seat. */
export const nodeOfSeat = (
  { actorRefs }: Pick<PageState, 'actorRefs'>,
  seatId: ActorSeatId | undefined,
): string | undefined => actorRefs.find((actor) => actor.seatId === seatId)?.nodeId

let names: { readonly of: readonly unknown[]; readonly bySeat: ReadonlyMap<ActorSeatId, string> } | undefined

/** What the agent in a seat is called on the canvas, and on which other machine it runs. */
export function seatName(state: PageState, seatId: ActorSeatId | undefined): string | undefined {
  if (seatId === undefined) return undefined
  const { actorRefs, doc, machineLinks } = state
  const of = [actorRefs, doc.nodes, machineLinks]
  if (!names || of.some((part, index) => part !== names!.of[index])) {
    const nodes = new Map(doc.nodes.map((node) => [node.id, node]))
    const named = actorRefs.flatMap(({ seatId, nodeId }) => {
      const node = nodes.get(nodeId)
      return node ? [[seatId, nodeTitle(node) + elsewhere(state, node)] as const] : []
    })
    names = { of, bySeat: new Map(named) }
  }
  return names!.bySeat.get(seatId)
}

function elsewhere(state: PageState, node: CanvasNode): string {
  const place = placeOf(state, node)
  if (!place || place.isHere) return ''
  return ` on ${place.machine}${place.trouble ? `, ${place.trouble}` : ''}`
}
