import type { CanvasNode, DevevFlag } from '../../../shared/canvas/types.ts'
import { passesFlag, searchText } from '../../app/document/node-text.ts'

export type EmptyReason = 'search' | 'flag' | 'empty'

/** Why the field has nothing to show. Regions are ground, not content, unless they are searched for. */
export function emptyReason(
  all: readonly CanvasNode[],
  searchQuery: string,
  flagFilter: DevevFlag | '',
): EmptyReason | undefined {
  const query = searchQuery.trim().toLowerCase()
  if (query) {
    const isFound = all.some((node) => passesFlag(node, flagFilter) && searchText(node).includes(query))
    return isFound ? undefined : 'search'
  }
  const nodes = all.filter(({ type }) => type !== 'group')
  if (flagFilter && !nodes.some((node) => passesFlag(node, flagFilter))) return 'flag'
  return nodes.length === 0 ? 'empty' : undefined
}
