/*
 * Shows a hint on how to begin while the document has no nodes, and draws nothing as soon as it
 * has one.
 */
import { Panel } from '@xyflow/react'
import { usePageState } from '../../app/state.ts'
import css from './canvas-graph.module.css'

export function EmptyField() {
  const isEmpty = usePageState((state) => state.doc.nodes.length === 0)
  if (!isEmpty) return null
  return (
    <Panel position="center-left" className={css.empty}>
      <p>This canvas is empty.</p>
      <small>Double-click to write a note, or right-click for everything else.</small>
    </Panel>
  )
}
