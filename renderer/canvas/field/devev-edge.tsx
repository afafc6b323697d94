import { getSmoothStepPath, useInternalNode, useReactFlowStoreApi } from '@xyflow/react'
import { memo, useState } from 'react'
import type { SyntheticEvent } from 'react'
import { createPortal } from 'react-dom'
import type { FlowEdge, FlowEdgeData } from '../../app/document/flow.ts'
import { NO_SELECTION, state$ } from '../../app/state.ts'
import { accentColor, EDGE_COLOR } from '../../ui/palette.ts'
import { classNames } from '../../ui/class-names.ts'
import css from './devev-edge.module.css'
import { boxOf, edgeEnd, facingSide, roomBetween } from './handles.ts'

const CORNER_RADIUS = 8
const STRAIGHT_END = 20
const ARROW = 'url(#edge-arrow)'
/** Over a card an edge must not strike out what stands there. */
const HINT = 0.25

export interface EdgeLayers {
  /** Under the cards: there an edge is drawn in full and pressed. Above them it is only a hint, and the card is pressed. */
  readonly below: Element
  /** Above all edges. */
  readonly buttons: Element
}

/** Colour, width and motion say what the edge does right now; it carries no text. */
export const DevevEdge = memo(function DevevEdge({ edge, layers }: { edge: FlowEdge; layers: EdgeLayers }) {
  const sourceNode = useInternalNode(edge.source)
  const targetNode = useInternalNode(edge.target)
  if (!sourceNode || !targetNode) return null

  const [from, to] = [boxOf(sourceNode), boxOf(targetNode)]
  const { fromSide = facingSide(from, to), toSide = facingSide(to, from) } = edge.data!.edge
  const source = edgeEnd(from, fromSide)
  const target = edgeEnd(to, toSide)
  const [path, x, y] = getSmoothStepPath({
    sourceX: source.x,
    sourceY: source.y,
    sourcePosition: source.position,
    targetX: target.x,
    targetY: target.y,
    targetPosition: target.position,
    borderRadius: CORNER_RADIUS,
    // Between close cards there is no room for two straight ends of the usual length.
    offset: Math.min(STRAIGHT_END, roomBetween(source, target) / 2),
  })
  return <Line edge={edge} layers={layers} path={path} x={x} y={y} />
})

interface LineProps {
  readonly edge: FlowEdge
  readonly layers: EdgeLayers
  readonly path: string
  /** The middle of the edge. */
  readonly x: number
  readonly y: number
}

/** The editor reports a card whenever it comes into sight, which moves no edge. */
const Line = memo(function Line({ edge, layers, path, x, y }: LineProps) {
  const { id, data, className, selected, markerStart, markerEnd } = edge
  const { optionsStore } = useReactFlowStoreApi()
  const look = edgeLook(data)
  const select = (event: SyntheticEvent) => {
    event.preventDefault()
    event.stopPropagation()
    // Without the first, what was picked together with this edge would stay.
    state$.setState(NO_SELECTION)
    state$.setState({ selectedEdgeId: id })
  }
  /** With the key for several held down, one more or one less. */
  const pick = (event: SyntheticEvent) => {
    const { multiSelectionActive, addSelectedEdges, unselectNodesAndEdges } = optionsStore.getState()
    if (!multiSelectionActive) select(event)
    else if (selected) unselectNodesAndEdges({ nodes: [], edges: [edge] })
    else addSelectedEdges([id])
  }
  const [isPointedAt, setPointedAt] = useState(false)
  const drawn = (opacity: number, ...names: (string | undefined)[]) => (
    <path
      d={path}
      markerStart={markerStart && ARROW}
      markerEnd={markerEnd && ARROW}
      className={classNames('react-flow__edge-path', look.rippling && css.rippling, ...names)}
      style={{ stroke: withOpacity(look.color, opacity), strokeWidth: look.width }}
    />
  )
  return (
    <g className={classNames('react-flow__edge', className, selected && 'selected')}>
      {drawn(selected || isPointedAt ? look.opacity : look.opacity * HINT)}
      {createPortal(
        <>
          {drawn(look.opacity, 'react-flow__edge', className)}
          <path
            d={path}
            className={classNames('react-flow__edge nopan', className, css.pressed)}
            onClick={pick}
            onPointerEnter={() => setPointedAt(true)}
            onPointerLeave={() => setPointedAt(false)}
          />
        </>,
        layers.below,
      )}
      {createPortal(
        <circle
          role="button"
          data-id={id}
          tabIndex={0}
          className={`${css.button} nodrag nopan`}
          cx={x}
          cy={y}
          r={7}
          aria-label={look.label}
          onClick={select}
          onKeyDown={(event) => ['Enter', ' '].includes(event.key) && select(event)}
        />,
        layers.buttons,
      )}
    </g>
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
