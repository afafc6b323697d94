import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import { canvasMutationsQuiesced } from './admission.ts'
import type { RunningPrograms } from './programs.ts'

/**
 * The page's yes-or-no question; yes where nobody can be asked. What ends with a yes stands on a line of its own: then
 * Enter means no. A quit waits for no answer.
 */
export function confirmDestructive(message: string): boolean {
  if (canvasMutationsQuiesced()) return false
  return globalThis.window?.confirm?.(message) ?? true
}

export function confirmDeletion(
  doc: CanvasDoc,
  nodes: readonly CanvasNode[],
  programs: RunningPrograms,
  /** What becomes of the tasks in them that agents have. */
  tasks = '',
): boolean {
  const ids = new Set(nodes.map(({ id }) => id))
  const edges = doc.edges.filter(({ fromNode, toNode }) => ids.has(fromNode) || ids.has(toNode)).length
  const question = [
    nodes.length === 1 ? 'Delete this node?' : `Delete ${nodes.length} nodes?`,
    edges > 0 && `Connected edges (${edges}) will also be removed.`,
  ]
  const fates = [nodes.length === 1 ? fateOfProgram(programs) : fateOfPrograms(programs), tasks]
  const somethingEnds = programs.ending > 0 || tasks !== ''
  const parts = [question, fates].map((part) => part.filter(Boolean).join(' '))
  return confirmDestructive(parts.filter(Boolean).join(somethingEnds ? '\n' : ' '))
}

function fateOfProgram({ ending, staying }: RunningPrograms): string {
  if (ending > 0) return 'Its program is running and will be stopped.'
  return staying > 0 ? 'Its program keeps running.' : ''
}

/** Empty when none runs. */
export function fateOfPrograms({ ending, staying }: RunningPrograms): string {
  const fates = [
    ending > 0 && `${ending} running ${ending === 1 ? 'program' : 'programs'} will be stopped.`,
    staying > 0 && `${staying} ${staying === 1 ? 'program keeps' : 'programs keep'} running.`,
  ]
  return fates.filter(Boolean).join(' ')
}
