import { isInPanel, isTextEditing } from './page-keys.ts'
import { state$ } from './state.ts'

export const selectionOf = (nodeId: string) =>
  ({ selectedNodeId: nodeId, selectedNodeIds: [nodeId], selectedEdgeId: '' }) as const

/** Selects the node alone and brings it into sight. The keyboard goes there too, once the view has arrived. */
export function focusNode(nodeId: string): void {
  state$.setState({ ...selectionOf(nodeId), focusNodeId: nodeId, addedNodeId: '' })
}

/** For whoever used a control that now leaves the page: he goes on from the card, not from the top of the page. */
export function focusCardOnceLost(nodeId: string): void {
  setTimeout(() => document.activeElement === document.body && focusCard(nodeId), 50)
}

/** Gives the keyboard to a card, unless the operator has gone on to a text, a panel or the card's own buttons meanwhile. */
export function focusCard(nodeId: string): void {
  const { activeElement } = document
  if (isTextEditing(activeElement) || isInPanel(activeElement)) return
  const card = document.querySelector<HTMLElement>(`.react-flow__node[data-id="${CSS.escape(nodeId)}"]`)
  if (!card?.contains(activeElement)) card?.focus({ preventScroll: true })
}
