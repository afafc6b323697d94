import { BaseEdge, getSmoothStepPath, useOptionsStore, useViewportStore } from '@xyflow/react'
import type { EdgeProps } from '@xyflow/react'
import { memo } from 'react'
import type { SyntheticEvent } from 'react'
import { createPortal } from 'react-dom'
import type { FlowEdge, FlowEdgeData } from '../../app/canvas/flow.ts'
import { state$ } from '../../app/state.ts'
import { accentColor, EDGE_COLOR } from '../../ui/palette.ts'
import css from './devev-edge.module.css'
import { fromBorder, HANDLE_REACH } from './handles.ts'

const CORNER_RADIUS = 8
/** An edge leaves its card for so long before it turns. */
const STRAIGHT = 20
/** From further away the targets are too small to hit; the edge itself can still be clicked. */
const READABLE_ZOOM = 0.4

/** Colour, width and motion say what the edge does right now; it carries no text. */
export const DevevEdge = memo(function DevevEdge({
  id,
  data,
  markerStart,
  markerEnd,
  ...ends
}: EdgeProps<FlowEdge>) {
  const look = edgeLook(data)
  const [path, labelX, labelY] = pathBetween(ends, 0)
  // Any nearer to a card a press is for the handle, where the next edge may begin.
  const [pressed] = pathBetween(ends, HANDLE_REACH)
  return (
    <>
      <BaseEdge
        path={path}
        markerStart={markerStart}
        markerEnd={markerEnd}
        interactionWidth={0}
        className={look.rippling ? css.rippling : undefined}
        style={{ stroke: withOpacity(look.color, look.opacity), strokeWidth: look.width }}
      />
      <path d={pressed} className={`react-flow__edge-interaction ${css.pressed}`} />
      <HitTarget id={id} x={labelX} y={labelY} label={look.label} />
    </>
  )
})

type Ends = Pick<
  EdgeProps,
  'sourceX' | 'sourceY' | 'sourcePosition' | 'targetX' | 'targetY' | 'targetPosition'
>

/** The way from card to card, without its first and last bit. */
function pathBetween({ sourcePosition, targetPosition, ...ends }: Ends, without: number) {
  const source = fromBorder({ x: ends.sourceX, y: ends.sourceY }, sourcePosition, without)
  const target = fromBorder({ x: ends.targetX, y: ends.targetY }, targetPosition, without)
  return getSmoothStepPath({
    sourceX: source.x,
    sourceY: source.y,
    sourcePosition,
    targetX: target.x,
    targetY: target.y,
    targetPosition,
    borderRadius: CORNER_RADIUS,
    offset: STRAIGHT - without,
  })
}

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
  const isFar = useViewportStore(({ transform: [, , zoom] }) => zoom < READABLE_ZOOM)
  if (!layer || isFar) return null
  const select = (event: SyntheticEvent) => {
    event.preventDefault()
    event.stopPropagation()
    state$.setState({ selectedNodeId: '', selectedNodeIds: [], selectedEdgeId: id })
  }
  return createPortal(
    <circle
      role="button"
      tabIndex={0}
      className={`${css.target} nodrag nopan`}
      cx={x}
      cy={y}
      r={7}
      aria-label={label}
      onClick={select}
      onKeyDown={(event) => ['Enter', ' '].includes(event.key) && select(event)}
    />,
    layer,
  )
}

const layers = new WeakMap<Element, Element>()

/**
 * One drawing for the targets of all edges: a thousand positioned elements would have to be painted one by
 * one. It comes after the cards, so that the Tab key reaches the cards first.
 */
function layerOf(field: Element): Element | null {
  const known = layers.get(field)
  if (known) return known
  const portal = field.querySelector('.react-flow__viewport-portal')
  if (!portal) return null
  const layer = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  layer.setAttribute('class', css.targets!)
  // Chromium would stop at the drawing itself.
  layer.tabIndex = -1
  portal.append(layer)
  layers.set(field, layer)
  return layer
}
