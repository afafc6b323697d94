import { NodeResizer } from '@xyflow/react'
import { resizeNode } from '../../app/document/geometry.ts'
import css from './resizer.module.css'

interface Props {
  nodeId: string
  minWidth: number
  minHeight: number
}

/** The handles at the corners and edges of what is selected. */
export function Resizer({ nodeId, ...least }: Props) {
  return (
    <NodeResizer
      {...least}
      lineClassName={css.line}
      handleClassName={css.handle}
      onResizeEnd={(_event, box) => resizeNode(nodeId, box)}
    />
  )
}
