import type { CanvasEdge } from '../../shared/canvas/types.ts'
import { nodeById } from '../app/document/edit.ts'
import { nodeTitle } from '../app/document/node-text.ts'
import { usePageState } from '../app/state.ts'
import { apart } from '../ui/apart.ts'

/** From where to where. A node that is gone is named by its id. */
export function useEdgeTitle({ fromNode, toNode }: CanvasEdge): string {
  return usePageState(({ doc }) => {
    const titles = [fromNode, toNode].map((id) => {
      const node = nodeById(doc, id)
      return node ? apart(nodeTitle(node)) : id
    })
    return titles.join(' → ')
  })
}
