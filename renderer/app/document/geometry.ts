/*
 * Writes new places and sizes of nodes into the document, rounded to whole numbers, and commits
 * the result through `commitDoc`. Nodes that are not touched keep their object identity.
 */
import { state$ } from '../state.ts'
import { commitDoc } from './document.ts'
import type { Point, Rectangle } from './placement.ts'
import { wholeNumber } from './values.ts'

// Moves and resizes can be undone, but the graph stays: the field does not rebuild for them.

export function resizeNode(id: string, { x, y, width, height }: Rectangle): void {
  const { doc } = state$.getState()
  const place = {
    x: wholeNumber(x),
    y: wholeNumber(y),
    width: wholeNumber(width),
    height: wholeNumber(height),
  }
  commitDoc(
    { ...doc, nodes: doc.nodes.map((node) => (node.id === id ? { ...node, ...place } : node)) },
    false,
    true,
  )
}

export function syncPositions(positions: ReadonlyMap<string, Point>): void {
  const { doc } = state$.getState()
  let moved = false
  const nodes = doc.nodes.map((node) => {
    const position = positions.get(node.id)
    if (!position) return node
    const x = wholeNumber(position.x)
    const y = wholeNumber(position.y)
    // Compared after rounding: a node at 10 reported at 10.4 has not moved. If this holds for all
    // nodes, nothing is committed.
    if (x === node.x && y === node.y) return node
    moved = true
    return { ...node, x, y }
  })
  if (moved) commitDoc({ ...doc, nodes }, false, true)
}
