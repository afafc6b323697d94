import { nodeKind } from '../../../shared/canvas/kinds.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { WorkPlace } from '../../../shared/ipc/records/canvas.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { getOrlendApi } from '../bridge.ts'

// Tasks that agents have when their queue, its canvas or a machine is to be deleted.

/** The queues among nodes that go; nothing when there are none. */
export function queuesIn(canvas: string, nodes: readonly CanvasNode[]): WorkPlace | undefined {
  const nodeIds = nodes.filter((node) => nodeKind(node) === 'task').map(({ id }) => id)
  return nodeIds.length > 0 ? { canvas, nodeIds } : undefined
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
