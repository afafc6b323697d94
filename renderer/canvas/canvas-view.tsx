import { usePageState } from '../app/state.ts'
import css from './canvas-view.module.css'

/** The node-graph field of the open canvas. */
export function CanvasView() {
  const nodes = usePageState((state) => state.doc.nodes.length)
  return (
    <div className={css.field}>
      <p>{nodes === 0 ? 'This canvas is empty.' : `${nodes} nodes`}</p>
    </div>
  )
}
