/*
 * Draws a panel over the React Flow canvas when the document has no nodes, or when a search or
 * flag filter leaves none in the flow.
 */
import { Panel, useNodesStore } from '@xyflow/react'
import { usePageState } from '../app/state.ts'
import css from './empty-field.module.css'

/** Says why there is nothing to see, and what to do. */
export function EmptyField() {
  const isEmpty = usePageState((state) => state.doc.nodes.length === 0)
  const isFiltered = usePageState((state) => Boolean(state.searchQuery.trim() || state.flagFilter))
  const showsNothing = useNodesStore(({ nodes }) => nodes.length === 0)
  if (isEmpty) {
    return (
      <Panel position="center-left" className={css.empty}>
        <p>This canvas is empty.</p>
        <small>Double-click to write a note, or right-click for everything else.</small>
      </Panel>
    )
  }
  // With no search or filter on, nothing is said, even while the flow holds no nodes and the
  // document does.
  if (!isFiltered || !showsNothing) return null
  return (
    <Panel position="center-left" role="status" className={css.empty}>
      <p>Nothing on this canvas matches.</p>
      <small>Clear the search or the filter to see everything again.</small>
    </Panel>
  )
}
