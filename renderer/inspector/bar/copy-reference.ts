/*
 * Checks that the node is still the selected one and occurs exactly once in the document, then
 * formats its reference and writes it to the clipboard. Failures along the way, a refused write
 * included, become an answer with ok false, so a caller can show detail in both cases.
 */
import { formatNodeRef } from '../../../shared/canvas/node-ref.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { state$ } from '../../app/state.ts'

/** Puts the selected node's reference onto the clipboard; answers it, or why that failed. */
export async function copyReference(
  nodeId: string,
): Promise<{ readonly ok: boolean; readonly detail: string }> {
  const { canvasName, doc, selectedNodeId } = state$.getState()
  try {
    if (selectedNodeId !== nodeId || doc.nodes.filter(({ id }) => id === nodeId).length !== 1) {
      throw new Error('node is no longer the current unique selection')
    }
    const reference = formatNodeRef({ canvasName, nodeId })
    if (!navigator.clipboard?.writeText) throw new Error('clipboard is unavailable')
    await navigator.clipboard.writeText(reference)
    return { ok: true, detail: reference }
  } catch (cause) {
    return { ok: false, detail: messageOf(cause) }
  }
}
