/*
 * Draws the field in small on one canvas beside the zoom and fit controls, and lets the operator
 * steer the field from there. An effect builds a Minimap, subscribes to the stores and redraws
 * when nodes, viewport or severities change. The pointer and click handlers read scale and toField
 * from that same Minimap, so they go by the area of its last draw. What they do to the viewport
 * comes back through the viewport store as the next redraw.
 */
import { ControlButton, Controls, useReactFlow, useReactFlowStoreApi } from '@xyflow/react'
import { ScanLine } from 'lucide-react'
import { useEffect, useRef } from 'react'
import type { MouseEvent, PointerEvent } from 'react'
import type { FlowEdge, FlowNode } from '../../app/document/flow.ts'
import type { Point } from '../../app/document/placement.ts'
import { focusNode } from '../../app/selection.ts'
import { state$ } from '../../app/state.ts'
import { animated, fitReadableField } from './camera.ts'
import css from './minimap-stack.module.css'
import { Minimap, nodeAt, seenPart } from './minimap.ts'

const SIZE = { width: 144, height: 96 }
const NODES_EVERY_MS = 250
const DOUBLE_CLICK_MS = 320
const DOUBLE_CLICK_DISTANCE = 40
/** Field controls zoom by this factor too. */
const WHEEL_STEP = 1.2

/** The whole field in small, each card in the colour of its state, and the field's controls. */
export function RtsMinimapStack() {
  return (
    <div className={css.stack}>
      <StrategicMinimap />
      <FieldControls />
    </div>
  )
}

function StrategicMinimap() {
  const rf = useReactFlow<FlowNode, FlowEdge>()
  const { nodesStore, viewportStore } = useReactFlowStoreApi<FlowNode, FlowEdge>()
  const canvas = useRef<HTMLCanvasElement>(null)
  const map = useRef<Minimap>(undefined)
  const lastClick = useRef<MinimapClick>(undefined)
  const dragged = useRef(false)

  useEffect(() => {
    const made = new Minimap(canvas.current!, SIZE)
    map.current = made
    let frame = 0
    let later: ReturnType<typeof setTimeout> | undefined
    let { nodes } = nodesStore.getState()
    const draw = () => {
      frame = 0
      const { regionSeverityByNodeId: severities } = state$.getState()
      made.draw({ nodes, severities, seen: seenPart(rf.getViewport(), viewportStore.getState()) })
    }
    const drawSoon = () => {
      // A frame of 0 means none is pending, so several changes before the next paint share one
      // draw. The draw must reset it, or no later one would be requested.
      frame ||= requestAnimationFrame(draw)
    }
    // A dragged card is a few pixels here: its way may be followed in steps.
    const takeNodes = () => {
      // The first change starts the timer and later ones leave it running. Nodes are read when it
      // fires, so the last position within the 250 ms is the one drawn.
      later ??= setTimeout(() => {
        later = undefined
        nodes = nodesStore.getState().nodes
        drawSoon()
      }, NODES_EVERY_MS)
    }
    drawSoon()
    const stops = [
      nodesStore.subscribe(takeNodes),
      viewportStore.subscribe((now, before) => now.transform !== before.transform && drawSoon()),
      state$.subscribe((now, before) => {
        if (now.regionSeverityByNodeId !== before.regionSeverityByNodeId) drawSoon()
      }),
    ]
    // React listens passively to the wheel, and the field would pan along.
    const onWheel = (event: WheelEvent) => {
      event.preventDefault()
      event.stopPropagation()
      // A deltaY of 100 divides the zoom by 1.2 and -100 multiplies it by 1.2; smaller deltas give
      // a fitting fraction of a step.
      void rf.zoomTo(rf.getZoom() * WHEEL_STEP ** (-event.deltaY / 100))
    }
    const element = canvas.current!
    element.addEventListener('wheel', onWheel, { passive: false })
    // A frame or timer left pending would still draw on the canvas after unmount.
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(later)
      for (const stop of stops) stop()
      element.removeEventListener('wheel', onWheel)
    }
  }, [rf, nodesStore, viewportStore])

  const onPointerMove = ({ buttons, movementX, movementY, currentTarget, pointerId }: PointerEvent) => {
    // Only the primary button alone drags. The first move must cover 2 pixels in one event, so
    // that a shaky click stays a click; after that any move counts.
    if (buttons !== 1 || (!dragged.current && Math.hypot(movementX, movementY) < 2)) return
    dragged.current = true
    currentTarget.setPointerCapture(pointerId)
    const { x, y, zoom } = rf.getViewport()
    // Minimap pixels become field units, then screen pixels: at scale 20 and zoom 0.5, one pixel
    // moves the viewport by 10. It is subtracted because the viewport's offset runs against the
    // part that is seen.
    const factor = map.current!.scale * zoom
    void rf.setViewport({ x: x - movementX * factor, y: y - movementY * factor, zoom })
  }

  const onClick = ({ nativeEvent: { offsetX, offsetY } }: MouseEvent) => {
    // The browser also sends a click at the end of a drag. The flag stays set until the next
    // pointer down, so that click is dropped.
    if (dragged.current) return
    const at = map.current!.toField({ x: offsetX, y: offsetY })
    const node = nodeAt(rf.getNodes(), at)
    // Returns before the click is remembered, so a click on a node never counts as half of a
    // double click.
    if (node) return focusNode(node.id)
    const click = { at, time: performance.now() }
    const isDouble = isDoubleClick(lastClick.current, click)
    lastClick.current = click
    const zoom = rf.getZoom()
    void rf.setCenter(at.x, at.y, {
      zoom: isDouble ? Math.min(Math.max(zoom * 1.55, 0.35), 1.6) : zoom,
      duration: animated(isDouble ? 280 : 240),
    })
  }

  return (
    <canvas
      ref={canvas}
      role="img"
      aria-label="Strategic minimap — click to move camera, double-click to zoom, click a node to focus"
      data-tooltip=""
      className={`${css.minimap} nopan nowheel`}
      style={SIZE}
      onPointerDown={() => {
        dragged.current = false
      }}
      onPointerMove={onPointerMove}
      onClick={onClick}
    />
  )
}

interface MinimapClick {
  readonly at: Point
  readonly time: number
}

export function isDoubleClick(last: MinimapClick | undefined, { at, time }: MinimapClick): boolean {
  if (!last) return false
  const elapsed = time - last.time
  const distance = Math.hypot(at.x - last.at.x, at.y - last.at.y)
  // Distance is in field units, since both points went through toField. Clicks 200 ms and 30 units
  // apart are a double click; 320 ms or 40 units are already too much.
  return elapsed > 0 && elapsed < DOUBLE_CLICK_MS && distance < DOUBLE_CLICK_DISTANCE
}

export function FieldControls() {
  const rf = useReactFlow<FlowNode, FlowEdge>()
  return (
    <Controls
      className={css.controls}
      aria-label="Canvas controls"
      showFitView={false}
      showInteractive={false}
    >
      <ControlButton
        aria-label="Fit readable view"
        title="fit readable view"
        onClick={() => fitReadableField(rf)}
      >
        <ScanLine aria-hidden="true" />
      </ControlButton>
    </Controls>
  )
}
