/*
 * Sets up the page on which the field is measured and puts two functions on window. `show` mounts
 * a named field with its document and waits until the edges are drawn; `measure` then drives one
 * gesture and returns the times between frames. `show` has to finish first, because mounting also
 * fills the `instance` that `measure` uses. A drag that moves nothing or a bar that lags throws,
 * so that such a run yields no numbers.
 */
import '../../../ui/theme.css'
import { ReactFlow, ReactFlowProvider, useEdgesState, useNodesState, useReactFlow } from '@xyflow/react'
import type { Edge, Node, ReactFlowInstance } from '@xyflow/react'
import { useEffect } from 'react'
import { createRoot } from 'react-dom/client'
import { largeCanvas } from '../../../../shared/canvas/fixtures.ts'
import { replaceOrlendApi } from '../../../app/bridge.ts'
import { listSubsystems } from '../../../app/subsystem-parts.ts'
import { nodeTitle } from '../../../app/document/node-text.ts'
import { state$ } from '../../../app/state.ts'
import { subsystems } from '../../../app/subsystems.ts'
import { CanvasGraph } from '../canvas-graph.tsx'
import { FieldMarkers } from '../canvas.tsx'
import { makePaneHost, withPanes } from './changing-panes.ts'

// The page that the benchmarks drive: our field, or a bare one, over the same 1,000 nodes and 1,500 edges.

const doc = (() => {
  // The nodes are laid out in 40 columns, 280 apart, and rows 160 apart: index 85 falls in column
  // 5 of row 2, at x 1400 and y 320. A thousand nodes fill 25 rows.
  const canvas = largeCanvas(1000, 1500)
  // A tenth are regions there; here all are cards.
  return {
    ...canvas,
    nodes: canvas.nodes.map((node, index) => ({
      ...(node.type === 'group' ? { id: node.id, type: 'text' as const, text: 'note' } : node),
      x: (index % 40) * 280,
      y: Math.floor(index / 40) * 160,
      width: 220,
      height: 84,
    })),
  }
})()

/** The same with a region on each digit key. */
const docWithRegions = {
  ...doc,
  nodes: [
    ...Array.from({ length: 9 }, (_, index) => ({
      id: `region-${index}`,
      type: 'group' as const,
      label: `Region ${index}`,
      x: -40 + index * 1120,
      y: -40,
      width: 1100,
      height: 4000,
    })),
    ...doc.nodes,
  ],
}

/** Of the view, in every measurement. */
const CENTRE = { x: 5600, y: 2000 }

/**
 * Lets `measure`, which is no component and cannot call hooks, move the view.
 */
let instance: ReactFlowInstance | undefined

/**
 * Renders nothing. It has to stand inside the ReactFlowProvider, where useReactFlow finds the
 * store of the field being shown.
 */
function Instance() {
  const rf = useReactFlow()
  useEffect(() => {
    instance = rf
  }, [rf])
  return null
}

const plainNodes = doc.nodes.map(({ id, x, y, width, height }): Node => ({
  id,
  position: { x, y },
  data: { label: id },
  style: { width, height },
}))
const plainEdges = doc.edges.map(({ id, fromNode, toNode }): Edge => ({
  id,
  source: fromNode,
  target: toNode,
}))

/** As the library comes: no cards, menus or minimap, and none of our settings. */
function BareField() {
  const [nodes, , onNodesChange] = useNodesState(plainNodes)
  const [edges, , onEdgesChange] = useEdgesState(plainEdges)
  return (
    <ReactFlow
      nodes={nodes}
      edges={edges}
      onNodesChange={onNodesChange}
      onEdgesChange={onEdgesChange}
      panOnScroll
      minZoom={0.05}
    />
  )
}

const OURS = (
  <FieldMarkers>
    <CanvasGraph />
  </FieldMarkers>
)

/**
 * Leaves out the parts that place something in the command bar, so `regions` and
 * `regionsWithoutBar` differ in nothing else.
 */
const WITHOUT_BAR = subsystems.filter(({ places }) => !places?.commandBar)

const paneHost = makePaneHost()
// Done once, before a field is mounted. Resting and changing panes share this host and the same
// document, and differ only in the flag that `show` sets.
replaceOrlendApi(paneHost.bridge)
const docWithPanes = withPanes(doc, CENTRE)

const FIELDS = {
  ours: { field: OURS, doc, parts: subsystems },
  bare: { field: <BareField />, doc, parts: subsystems },
  regions: { field: OURS, doc: docWithRegions, parts: subsystems },
  regionsWithoutBar: { field: OURS, doc: docWithRegions, parts: WITHOUT_BAR },
  restingPanes: { field: OURS, doc: docWithPanes, parts: subsystems },
  changingPanes: { field: OURS, doc: docWithPanes, parts: subsystems },
}

export type FieldName = keyof typeof FIELDS

const root = createRoot(document.getElementById('root')!)
const frame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve))
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

async function show(name: FieldName): Promise<void> {
  const { field, doc, parts } = FIELDS[name]
  // Parts, host and document are all set before the render, so the new field mounts with them in
  // place.
  listSubsystems(parts)
  paneHost.host.isChanging = name === 'changingPanes'
  state$.setState({ canvasName: 'bench', doc, docVersion: state$.getState().docVersion + 1 })
  // A new key unmounts the former field, so no view or selection in the library's store carries
  // over. Showing the same name again keeps the mounted one.
  root.render(
    <ReactFlowProvider key={name}>
      {field}
      <Instance />
    </ReactFlowProvider>,
  )
  await pause(800)
  const drawn = () => document.querySelectorAll('.react-flow__edge-path').length
  // Polls every 200 ms and gives up after 51 waits, about ten seconds on top of the first pause.
  for (let waits = 0; drawn() < doc.edges.length; waits++) {
    if (waits > 50) throw new Error(`only ${drawn()} edges are drawn`)
    await pause(200)
  }
}

/**
 * The middle of the window, where `measure` puts CENTRE. `view` matters for the drag: d3-drag,
 * which React Flow uses, listens for the moves on that window.
 */
const middle = {
  clientX: innerWidth / 2,
  clientY: innerHeight / 2,
  bubbles: true,
  cancelable: true,
  view: window,
}

const wheel = (init: WheelEventInit) =>
  document.querySelector('.react-flow__pane')!.dispatchEvent(new WheelEvent('wheel', { ...middle, ...init }))

/** One step of each gesture; there and back, so that the view stays where the nodes are. */
const GESTURES = {
  // Twenty steps one way and twenty back: 20 times 24 is 480 across, and step 40 starts again from
  // the same place.
  pan: (step: number) => wheel({ deltaX: step % 40 < 20 ? 24 : -24, deltaY: step % 40 < 20 ? 8 : -8 }),
  // With ctrlKey the library takes the wheel for a pinch and zooms where it would otherwise pan.
  zoom: (step: number) => wheel({ deltaY: step % 40 < 20 ? 4 : -4, ctrlKey: true }),
  drag: (step: number) => {
    // Rises and falls within 40 steps: step 5 gives 20, step 20 the peak of 80, step 25 gives 60
    // and step 39 gives 4.
    const offset = 4 * (step % 40 < 20 ? step % 20 : 20 - (step % 20))
    const at = { ...middle, clientX: middle.clientX + offset, clientY: middle.clientY + offset, buttons: 1 }
    window.dispatchEvent(new MouseEvent('mousemove', at))
  },
  /** Another kind of card each time. The bar has to have kept up with the last one. */
  select: (step: number) => {
    // Nodes 498 to 501, which are columns 18 to 21 of row 12 and lie around CENTRE.
    const cards = doc.nodes.slice(12 * 40 + 18, 12 * 40 + 22)
    // Adding 3 is the same as going back by 1 among four cards, without a negative index: at step
    // 4 the last is card 3 and the next card 0.
    const [last, next] = [step + 3, step].map((at) => cards[at % cards.length]!)
    const bar = document.querySelector('[aria-label="RTS bottom bar"]')
    // Step 0 is exempt, since this run has not selected a card before it.
    if (bar && step > 0 && !bar.textContent.includes(nodeTitle(last!))) throw new Error('the bar lags behind')
    state$.setState({ selectedNodeId: next!.id, selectedNodeIds: [next!.id], selectedEdgeId: '' })
  },
}

export type Gesture = keyof typeof GESTURES

/** The times between frames while every frame brings one step of the gesture. */
async function measure(gesture: Gesture, zoom: number, frames: number): Promise<number[]> {
  await instance!.setCenter(CENTRE.x, CENTRE.y, { zoom })
  await pause(250)
  const card = gesture === 'drag' ? cardInTheMiddle() : undefined
  card?.dispatchEvent(new MouseEvent('mousedown', { ...middle, buttons: 1 }))
  const times: number[] = []
  // Taken after the view has settled and the mouse is down, so the first time holds one step and
  // none of the preparation.
  let last = await frame()
  for (let step = 0; step < frames; step++) {
    GESTURES[gesture](step)
    const now = await frame()
    times.push(now - last)
    last = now
  }
  if (card) {
    // Checks that the drag took hold by moving to the offset of step 13, which is 52. The loop
    // must not have ended at that offset, as it would on step 13 or 27 of a round; 120 frames end
    // on step 39, at 4.
    const moved = card.style.transform
    GESTURES.drag(13)
    await frame()
    await frame()
    if (card.style.transform === moved) throw new Error('the drag moved nothing')
    // Lets go of the card, so that the next measurement does not go on dragging it.
    window.dispatchEvent(new MouseEvent('mouseup', middle))
    await pause(50)
  }
  return times
}

function cardInTheMiddle(): HTMLElement {
  const distance = (card: Element) => {
    const { x, y, width, height } = card.getBoundingClientRect()
    return Math.hypot(x + width / 2 - middle.clientX, y + height / 2 - middle.clientY)
  }
  const cards = Array.from(document.querySelectorAll<HTMLElement>('.react-flow__node'))
  // At least one node has to be drawn, which `show` sees to.
  return cards.toSorted((a, b) => distance(a) - distance(b))[0]!
}

declare global {
  interface Window {
    show: typeof show
    measure: typeof measure
  }
}

Object.assign(window, { show, measure })
