import { groupMembers } from '../../../shared/canvas/regions.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import { canvasMutationsQuiesced } from './admission.ts'
import type { Losses } from './losses.ts'
import { listed, titlesToPick } from './node-text.ts'

declare global {
  /** Asks in a window of its own. The page goes on meanwhile, but takes no clicks and keys. */
  var askUser: ((question: string) => Promise<boolean>) | undefined
}

const open = new Set<string>()

/**
 * A yes-or-no question; yes where nobody can be asked. What ends with a yes stands on a line of its own: then Enter
 * means no. A quit waits for no answer. A key that is held down asks once.
 */
export async function confirmDestructive(message: string): Promise<boolean> {
  if (canvasMutationsQuiesced() || open.has(message)) return false
  open.add(message)
  try {
    return (await globalThis.askUser?.(message)) ?? true
  } finally {
    open.delete(message)
  }
}

/** More would push what is lost with them out of sight. */
const MOST_CARDS = 12

export function confirmDeletion(
  doc: CanvasDoc,
  nodes: readonly CanvasNode[],
  { lost, staying }: Losses,
): Promise<boolean> {
  const ids = new Set(nodes.map(({ id }) => id))
  const edges = doc.edges.filter(({ fromNode, toNode }) => ids.has(fromNode) || ids.has(toNode)).length
  const members = groupMembers(doc)
  const leavesCards = nodes.some(({ id }) => members.get(id)?.some((member) => !ids.has(member)))
  const names = titlesToPick(doc.nodes, doc).filter((_, index) => ids.has(doc.nodes[index]!.id))
  const question = [
    nodes.length === 1 ? 'Delete this node?' : `Delete ${nodes.length} nodes?`,
    `${listed(names, MOST_CARDS)}.`,
    ...lost,
    ...staying,
    ...(leavesCards ? ['The cards inside stay.'] : []),
    ...(edges > 0 ? [`Connected edges (${edges}) will also be removed.`] : []),
  ]
  return confirmDestructive(question.join(lost.length > 0 ? '\n' : ' '))
}
