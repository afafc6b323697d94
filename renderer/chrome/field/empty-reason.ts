import type { CanvasNode, DevevFlag } from '../../../shared/canvas/types.ts'
import { passesFlag, searchText } from '../../app/document/node-text.ts'

export type EmptyReason = 'search' | 'flag' | 'empty'

/** Why the field has nothing to show. Regions are ground, not content. */
export function emptyReason(
  all: readonly CanvasNode[],
  searchQuery: string,
  flagFilter: DevevFlag | '',
): EmptyReason | undefined {
  const nodes = all.filter(({ type }) => type !== 'group')
  const flagged = nodes.filter((node) => passesFlag(node, flagFilter))
  const query = searchQuery.trim().toLowerCase()
  if (query && !flagged.some((node) => searchText(node).includes(query))) return 'search'
  if (flagFilter && flagged.length === 0) return 'flag'
  return nodes.length === 0 ? 'empty' : undefined
}
