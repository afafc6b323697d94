import { useEffect } from 'react'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { focusCard } from '../../app/selection.ts'
import { state$ } from '../../app/state.ts'

/** Whoever deletes by keyboard the selected card, or that on which he is, goes on from the nearest, not from the top. */
export function useFocusAfterDeletion(): void {
  useEffect(
    () =>
      state$.subscribe((now, before) => {
        if (now.doc === before.doc || now.canvasName !== before.canvasName) return
        if (now.doc.nodes.length >= before.doc.nodes.length) return
        const meant = new Set([before.selectedNodeId, ...before.selectedNodeIds, cardWithKeyboard()])
        const left = new Set(now.doc.nodes.map(({ id }) => id))
        const gone = before.doc.nodes.find(({ id }) => meant.has(id) && !left.has(id))
        // By then the card has left the page, and the focus with it.
        if (gone) setTimeout(() => document.activeElement === document.body && focusNearest(gone), 50)
      }),
    [],
  )
}

const cardWithKeyboard = (): string | null | undefined =>
  document.activeElement?.closest('.react-flow__node')?.getAttribute('data-id')

function focusNearest(gone: CanvasNode): void {
  const shown = new Set(
    Array.from(document.querySelectorAll('.react-flow__node'), (card) => card.getAttribute('data-id')),
  )
  const nearest = nearestNode(
    gone,
    state$.getState().doc.nodes.filter(({ id }) => shown.has(id)),
  )
  if (nearest) focusCard(nearest.id)
}

/** A region only where there is no card. */
function nearestNode(to: CanvasNode, nodes: readonly CanvasNode[]): CanvasNode | undefined {
  const cards = nodes.filter(({ type }) => type !== 'group')
  const distance = (node: CanvasNode) =>
    Math.hypot(node.x + node.width / 2 - to.x - to.width / 2, node.y + node.height / 2 - to.y - to.height / 2)
  return (cards.length > 0 ? cards : nodes).toSorted((a, b) => distance(a) - distance(b))[0]
}
