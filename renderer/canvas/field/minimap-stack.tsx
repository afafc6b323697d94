import { ControlButton, Controls, MiniMap, useReactFlow } from '@xyflow/react'
import { ScanLine } from 'lucide-react'
import { useRef } from 'react'
import type { FlowEdge, FlowNode } from '../../app/canvas/flow.ts'
import type { Point } from '../../app/canvas/placement.ts'
import { state$, usePageState } from '../../app/state.ts'
import { minimapFill, signalMark } from '../../ui/marks/signal-marks.ts'
import { GROUND, HUE, withAlpha } from '../../ui/palette.ts'
import { animated, fitReadableField } from './camera.ts'
import css from './minimap-stack.module.css'

const DOUBLE_CLICK_MS = 320
const DOUBLE_CLICK_DISTANCE = 40

/** The whole field in small, each card in the colour of its state. */
export function RtsMinimapStack() {
  const rf = useReactFlow<FlowNode, FlowEdge>()
  const severities = usePageState((state) => state.regionSeverityByNodeId)
  const lastClick = useRef<MinimapClick>(undefined)

  const moveCamera = (at: Point) => {
    const click = { at, time: performance.now() }
    const zoom = rf.getZoom()
    const isDouble = isDoubleClick(lastClick.current, click)
    lastClick.current = click
    void rf.setCenter(at.x, at.y, {
      zoom: isDouble ? Math.min(Math.max(zoom * 1.55, 0.35), 1.6) : zoom,
      duration: animated(isDouble ? 280 : 240),
    })
  }

  return (
    <div className={css.stack}>
      <MiniMap<FlowNode>
        className={css.minimap}
        style={{ width: 168, height: 112 }}
        nodeClassName={({ type }) => (type === 'group' ? css.region! : '')}
        ariaLabel="Strategic minimap — click to move camera, double-click to zoom, click a node to focus"
        pannable
        zoomable
        maskColor={withAlpha(GROUND, 0.72)}
        nodeStrokeWidth={1.5}
        nodeColor={({ id, data }) => (data ? minimapFill(data.node, severities[id]) : HUE.amber)}
        nodeStrokeColor={({ id }) => outline(severities[id])}
        onClick={(_event, at) => moveCamera(at)}
        onNodeClick={(event, { id }) => {
          event.stopPropagation()
          state$.setState({
            selectedNodeId: id,
            selectedNodeIds: [id],
            selectedEdgeId: '',
            focusNodeId: id,
          })
        }}
      />
      <FieldControls />
    </div>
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
  return elapsed > 0 && elapsed < DOUBLE_CLICK_MS && distance < DOUBLE_CLICK_DISTANCE
}

const outline = (severity: Parameters<typeof signalMark>[0]) =>
  severity && severity !== 'idle' ? signalMark(severity).hue : GROUND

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
