import type { CanvasDoc, CanvasNode, GroupNode } from './types.ts'

/** A region is a group node. */
export const isGroup = (node: CanvasNode): node is GroupNode => node.type === 'group'

type Box = Pick<CanvasNode, 'x' | 'y' | 'width' | 'height'>

/** Touching the border from inside still counts. */
export const isFullyContained = (group: Box, node: Box): boolean =>
  node.x >= group.x &&
  node.y >= group.y &&
  node.x + node.width <= group.x + group.width &&
  node.y + node.height <= group.y + group.height

/**
 * The members of every region, all in document order. Regions are members of none, but what lies in an inner
 * region is a member of the outer one too.
 */
export function groupMembers(doc: CanvasDoc): ReadonlyMap<string, readonly string[]> {
  const candidates = doc.nodes.filter((node) => !isGroup(node))
  return new Map(
    doc.nodes
      .filter(isGroup)
      .map((group) => [
        group.id,
        candidates.filter((node) => isFullyContained(group, node)).map(({ id }) => id),
      ]),
  )
}
