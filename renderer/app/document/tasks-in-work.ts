import { nodeKind } from '../../../shared/canvas/kinds.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { WorkPlace } from '../../../shared/ipc/records/canvas.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { isClaimedState } from '../../../shared/work/task-states.ts'
import { getOrlendApi } from '../bridge.ts'

// Tasks that agents have when their queue, its canvas or a machine is to be deleted.

const MOST_NAMED = 3

export const hasTasksInWork = ({ devev }: CanvasNode): boolean =>
  devev?.tasks?.items.some(({ state }) => isClaimedState(state)) ?? false

/** The queues among nodes that go; nothing when there are none. */
export function queuesIn(canvas: string, nodes: readonly CanvasNode[]): WorkPlace | undefined {
  const nodeIds = nodes.filter((node) => nodeKind(node) === 'task').map(({ id }) => id)
  return nodeIds.length > 0 ? { canvas, nodeIds } : undefined
}

/** What becomes of them, for the question before; empty when there are none. */
export async function fateOfTasks(place: WorkPlace | undefined): Promise<string> {
  const tasks =
    place &&
    (await getOrlendApi()
      ?.workTasksInWork?.(place)
      .catch(() => []))
  if (!tasks || tasks.length === 0) return ''
  const named = tasks.slice(0, MOST_NAMED).map((task) => `“${task}”`)
  const more = tasks.length > MOST_NAMED ? ` and ${tasks.length - MOST_NAMED} more` : ''
  const what = tasks.length === 1 ? 'A task in work' : `${tasks.length} tasks in work`
  return `${what} will be canceled: ${named.join(', ')}${more}.`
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
