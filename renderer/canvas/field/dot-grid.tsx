import { useReactFlowStoreApi } from '@xyflow/react'
import { useEffect, useRef } from 'react'
import css from './canvas-graph.module.css'

const GAP = 26

/** The ground of the field. A layer that is only shifted costs nothing while the field pans. */
export function DotGrid() {
  const { viewportStore } = useReactFlowStoreApi()
  const grid = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const { style } = grid.current!
    const place = ([x, y, zoom]: readonly [number, number, number]) => {
      const gap = GAP * zoom
      style.setProperty('--gap', `${gap}px`)
      style.transform = `translate(${x % gap}px, ${y % gap}px)`
      // From far away the dots stand so close that they would grey the ground.
      style.opacity = `${Math.min(1, (2 * zoom) ** 2)}`
    }
    place(viewportStore.getState().transform)
    return viewportStore.subscribe((now, before) => {
      if (now.transform !== before.transform) place(now.transform)
    })
  }, [viewportStore])
  return <div ref={grid} className={css.dots} />
}
