import { useViewportStore } from '@xyflow/react'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { shortTitle } from './card-body.tsx'
import css from './far-title.module.css'

/** Below each of these zooms, names are written larger. */
const STEPS = [0.6, 0.4, 0.25]

/** 0 where the cards can be read as they are. */
export function useDistance(): number {
  return useViewportStore(({ transform: [, , zoom] }) => STEPS.filter((step) => zoom < step).length)
}

/** From far away a card shows its name and nothing else. */
export function FarTitle({ node, distance }: { node: CanvasNode; distance: number }) {
  return (
    <strong className={css.far} data-distance={distance}>
      {shortTitle(node)}
    </strong>
  )
}
