import { nodeKind } from '../../../shared/canvas/kinds.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { WorkPlace } from '../../../shared/ipc/records/canvas.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { taskBrief } from '../../../shared/work/item-text.ts'
import { isClaimedState } from '../../../shared/work/task-states.ts'
import { getOrlendApi } from '../bridge.ts'
import { state$ } from '../state.ts'

// Tasks that agents have when their queue, its canvas or a machine is to be deleted.

const MOST_NAMED = 3

export const hasTasksInWork = ({ devev }: CanvasNode): boolean =>
  devev?.tasks?.items.some(({ state }) => isClaimedState(state)) ?? false

/** The queues among nodes that go; nothing when there are none. */
export function queuesIn(canvas: string, nodes: readonly CanvasNode[]): WorkPlace | undefined {
  const nodeIds = nodes.filter((node) => nodeKind(node) === 'task').map(({ id }) => id)
  return nodeIds.length > 0 ? { canvas, nodeIds } : undefined
}

/**
 * What becomes of the tasks in the queues of a place, and of those that the agents among the nodes have, for the question
 * before; empty when there are none.
 */
export async function fateOfTasks(
  place: WorkPlace | undefined,
  nodes: readonly CanvasNode[] = [],
): Promise<string> {
  return [await fateOfQueues(place), fateOfAgentsTasks(nodes)].filter(Boolean).join(' ')
}

function fateOfAgentsTasks(nodes: readonly CanvasNode[]): string {
  const { actorRefs, doc } = state$.getState()
  const leaving = new Set(nodes.map(({ id }) => id))
  const seats = new Set(actorRefs.flatMap(({ nodeId, seatId }) => (leaving.has(nodeId) ? seatId : [])))
  const tasks = doc.nodes
    .flatMap(({ id, devev }) => (leaving.has(id) ? [] : (devev?.tasks?.items ?? [])))
    .filter(({ state, claimedBy }) => isClaimedState(state) && claimedBy && seats.has(claimedBy))
  if (tasks.length === 0) return ''
  const fate = tasks.length === 1 ? 'stays in work until you settle it' : 'stay in work until you settle them'
  return `${listed(tasks.map(taskBrief))} ${fate}.`
}

async function fateOfQueues(place: WorkPlace | undefined): Promise<string> {
  const tasks =
    place &&
    (await getOrlendApi()
      ?.workTasksInWork?.(place)
      .catch(() => []))
  if (!tasks || tasks.length === 0) return ''
  const what = tasks.length === 1 ? 'A task in work' : `${tasks.length} tasks in work`
  return `${what} will be canceled: ${listed(tasks)}.`
}

function listed(tasks: readonly string[]): string {
  const named = tasks.slice(0, MOST_NAMED).map((task) => `“${task}”`)
  return named.join(', ') + (tasks.length > MOST_NAMED ? ` and ${tasks.length - MOST_NAMED} more` : '')
}

/** Cancels them. Answers why nothing may be deleted, or nothing. */
export async function endTasks(place: WorkPlace | undefined): Promise<string> {
  if (!place) return ''
  try {
    const answer = await getOrlendApi()?.workEndTasks?.(place)
    return answer?.ok === false ? answer.message : ''
  } catch (error) {
    return messageOf(error)
  }
}
