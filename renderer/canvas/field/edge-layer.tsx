import { useReactFlowStoreApi, ViewportPortal } from '@xyflow/react'
import { memo, useEffect, useMemo, useState } from 'react'
import type { FlowEdge } from '../../app/document/flow.ts'
import css from './edge-layer.module.css'
import { edgeTypes } from './node-types.ts'

/** From further away the buttons are too small to hit, and the edges themselves are pressed more widely. */
const READABLE_ZOOM = 0.4

/**
 * All edges in one drawing. The editor would give each a drawing of its own and make it anew whenever it comes
 * into sight: a thousand of them would cost more than everything else in the field.
 */
export const EdgeLayer = memo(function EdgeLayer({ edges }: { edges: readonly FlowEdge[] }) {
  const [below, setBelow] = useState<Element | null>(null)
  const [buttons, setButtons] = useState<Element | null>(null)
  const layers = useMemo(() => below && buttons && { below, buttons }, [below, buttons])
  useMarkedFar(below)
  useMarkedFar(buttons)
  const selected = edges.filter((edge) => edge.selected)
  // What comes last lies on top.
  const ordered = selected.length > 0 ? [...edges.filter((edge) => !edge.selected), ...selected] : edges
  return (
    <ViewportPortal>
      {/* React listens on these two, which would make them stops of the Tab key. */}
      <svg ref={setBelow} tabIndex={-1} className={css.below} />
      <svg className={css.layer}>
        <defs>
          <marker
            id="edge-arrow"
            viewBox="-10 -10 20 20"
            markerWidth={12.5}
            markerHeight={12.5}
            orient="auto-start-reverse"
          >
            <polyline className={css.arrow} points="-5,-4 0,0 -5,4 -5,-4" />
          </marker>
        </defs>
        <g className={css.hints}>
          {layers &&
            ordered.map((edge) => {
              const Edge = edgeTypes[edge.type!]
              return <Edge key={edge.id} edge={edge} layers={layers} />
            })}
        </g>
        <g ref={setButtons} tabIndex={-1} />
      </svg>
    </ViewportPortal>
  )
})

function useMarkedFar(element: Element | null): void {
  const { viewportStore } = useReactFlowStoreApi()
  useEffect(() => {
    const mark = () =>
      element?.toggleAttribute('data-far', viewportStore.getState().transform[2] < READABLE_ZOOM)
    mark()
    return viewportStore.subscribe(mark)
  }, [element, viewportStore])
}
