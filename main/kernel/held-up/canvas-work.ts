import { actorDeliverySurfaceOf } from '../../../shared/canvas/delivery-surface.ts'
import type { ActorDeliverySurface } from '../../../shared/canvas/delivery-surface.ts'
import { cardTitle } from '../../../shared/canvas/node-title.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import { findNode } from '../../../shared/canvas/work-target.ts'
import { claimedByOf, isClaimedState } from '../../../shared/work/task-states.ts'
import type { ActorSeatId, Task } from '../../../shared/work/types.ts'
import { boardOf } from '../claims.ts'
import type { Factory } from '../factory.ts'

// Looked for after every cycle, in canvases that are nearly always the same as before.

export interface Agent {
  readonly node: CanvasNode
  readonly name: string
  readonly surface: ActorDeliverySurface
}

const agents = new WeakMap<CanvasDoc, readonly Agent[]>()

/** The agents of a canvas that have a seat. */
export function agentsOn(doc: CanvasDoc): readonly Agent[] {
  const known = agents.get(doc)
  if (known) return known
  const found = doc.nodes.flatMap((node) => {
    const surface = actorDeliverySurfaceOf(node)
    return surface ? { node, surface, name: cardTitle(node) } : []
  })
  agents.set(doc, found)
  return found
}

const inWork = new WeakMap<readonly Task[], readonly Task[]>()

/** The tasks or requests of a sink that an agent holds: it works on them, or waits for the operator. */
export function itemsInWork({ devev }: CanvasNode): readonly Task[] {
  const items = (devev?.requests ?? devev?.tasks)?.items
  if (!items) return NONE
  const known = inWork.get(items)
  if (known) return known
  const found = items.filter(({ state }) => isClaimedState(state))
  inWork.set(items, found)
  return found
}

const NONE: readonly Task[] = []

/** The tasks of a queue that wait for an agent. */
export const waitingTasks = ({ decided }: Factory, queue: CanvasNode): readonly Task[] =>
  boardOf(queue).open.filter(({ id }) => !decided.has(id))

/** The seats of all agents that hold a task or have asked something. */
export const seatsWithWork = ({ docs }: Factory): ReadonlySet<ActorSeatId | undefined> =>
  new Set([...docs.values()].flatMap(({ nodes }) => nodes.flatMap(itemsInWork)).map(claimedByOf))

/** The card of the agent in a seat. */
export function agentInSeat(
  { actors }: Factory,
  canvasName: string,
  doc: CanvasDoc,
  seatId: ActorSeatId | undefined,
): CanvasNode | undefined {
  const actor = seatId && actors.actorOnCanvas(seatId, canvasName)
  return actor ? findNode(doc, actor.nodeId) : undefined
}
