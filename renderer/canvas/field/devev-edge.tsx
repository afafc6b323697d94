import { BaseEdge, getSmoothStepPath, useOptionsStore } from '@xyflow/react'
import type { EdgeProps } from '@xyflow/react'
import { memo } from 'react'
import type { MouseEvent } from 'react'
import { createPortal } from 'react-dom'
import type { FlowEdge, FlowEdgeData } from '../../app/canvas/flow.ts'
import { state$ } from '../../app/state.ts'
import { accentColor, EDGE_COLOR } from '../../ui/palette.ts'
import css from './devev-edge.module.css'

const CORNER_RADIUS = 8

/** Colour, width and motion say what the edge does right now; it carries no text. */
export const DevevEdge = memo(function DevevEdge({
  id,
  data,
  markerStart,
  markerEnd,
  ...ends
}: EdgeProps<FlowEdge>) {
  const look = edgeLook(data)
  const [path, labelX, labelY] = getSmoothStepPath({ ...ends, borderRadius: CORNER_RADIUS })
  return (
    <>
      <BaseEdge
        path={path}
        markerStart={markerStart}
        markerEnd={markerEnd}
        className={look.rippling ? css.rippling : undefined}
        style={{ stroke: withOpacity(look.color, look.opacity), strokeWidth: look.width }}
      />
      <HitTarget id={id} x={labelX} y={labelY} label={look.label} />
    </>
  )
})

export function edgeLook(data: FlowEdgeData | undefined) {
  const edge = data?.edge
  const phase = data?.phase ?? edge?.devev?.kind ?? 'relates'
  const rippling = data?.rippling ?? false
  const inImpact = data?.impact === 'in'
  const soft = phase === 'relates' && !edge?.devev?.criteria
  const width = phase === 'blocks' || rippling ? 1.6 : 1.2
  return {
    // Colour "1" mirrors a blocking phase in the document; nobody chose it.
    color: edge?.color && edge.color !== '1' ? accentColor(edge.color) : EDGE_COLOR[phase],
    width: inImpact ? Math.max(width, 2.1) : width,
    opacity: inImpact ? 1 : soft ? 0.55 : 0.9,
    rippling,
    label: ['Select edge', phase, data?.detail].filter(Boolean).join(' · '),
  }
}

/** Translucent paint costs nothing; the `opacity` of a thousand edges costs most of a frame. */
const withOpacity = (color: string, opacity: number): string =>
  opacity === 1 ? color : `color-mix(in srgb, ${color} ${opacity * 100}%, transparent)`

interface HitTargetProps {
  readonly id: string
  readonly x: number
  readonly y: number
  readonly label: string
}

function HitTarget({ id, x, y, label }: HitTargetProps) {
  const layer = useOptionsStore(({ domNode }) => domNode && layerOf(domNode))
  if (!layer) return null
  const select = (event: MouseEvent) => {
    event.stopPropagation()
    state$.setState({ selectedNodeId: '', selectedNodeIds: [], selectedEdgeId: id })
  }
  return createPortal(
    <button
      type="button"
      className={`${css.target} nodrag nopan`}
      style={{ left: x, top: y }}
      aria-label={label}
      onClick={select}
    />,
    layer,
  )
}

const layers = new WeakMap<Element, Element | null>()

/** The layer behind the cards in the document's order, so that the Tab key comes to the cards first. */
function layerOf(field: Element): Element | null {
  const known = layers.get(field)
  if (known) return known
  const layer = field.querySelector('.react-flow__viewport-portal')
  layers.set(field, layer)
  return layer
}
