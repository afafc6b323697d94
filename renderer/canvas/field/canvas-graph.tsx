/*
 * Draws the open canvas as a React Flow field and connects its events with the menus, the
 * interactions and the camera. One feed and one interactions object live as long as the field: the
 * feed's records supply nodes and edges, and the changes React Flow reports go back to the feed.
 * EdgeLayer gets the full list of edges, while React Flow gets just the selected ones, hidden. A
 * move marks the viewport busy until it ends; a new minimum zoom and the switch to drawing far
 * cards wait for that end. The hooks read React Flow's store outside its element, so a
 * ReactFlowProvider must stand above.
 */
import {
  ConnectionMode,
  Panel,
  ReactFlow,
  SelectionMode,
  useReactFlow,
  useReactFlowStoreApi,
} from '@xyflow/react'
import '@xyflow/react/base.css'
import { startTransition, useEffect, useMemo, useRef, useState } from 'react'
import type { MouseEvent } from 'react'
import { useStore } from 'zustand'
import { connectAllToTarget } from '../../app/document/edges.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { FlowEdge, FlowNode } from '../../app/document/flow.ts'
import type { Point } from '../../app/document/placement.ts'
import { partsAt } from '../../app/subsystem-parts.ts'
import { Placed } from '../../app/placed.tsx'
import { usePageState } from '../../app/state.ts'
import { FailureBoundary } from '../../ui/failure-boundary.tsx'
import { NoteEditor } from '../cards/note-editor.tsx'
import { WorkDetail } from '../cards/work-detail.tsx'
import { useBandOverRegions } from './band.ts'
import {
  paddingOf,
  useCanvasFocus,
  useCanvasSearchViewport,
  useCanvasViewport,
  useHeldView,
} from './camera.ts'
import css from './canvas-graph.module.css'
import { ContextAddMenu, MultiSelectMenu, TargetConnectMenu } from './context-menus.tsx'
import { DotGrid } from './dot-grid.tsx'
import { useDrawnEdgeEnd } from './drawn-edge.ts'
import { EdgeLayer } from './edge-layer.tsx'
import { FieldFeed } from './field-feed.ts'
import { CanvasFieldTools } from './field-tools.tsx'
import { useFocusAfterDeletion } from './focus-after-deletion.ts'
import { CanvasInteractions } from './interactions.ts'
import { CanvasMagnifier } from './magnifier/canvas-magnifier.tsx'
import { RtsMinimapStack } from './minimap-stack.tsx'
import { nodeTypes } from './node-types.ts'
import { PlainBar } from './plain-bar.tsx'
import { ConnectPreviewChip, ImpactSeedChip } from './status-chips.tsx'
import { markViewportBusy, releaseViewportBusy, viewportBusy$ } from './viewport-busy.ts'

/** At most one is open. */
type Menu =
  | { readonly kind: 'selection'; readonly at: Point }
  | { readonly kind: 'add'; readonly at: Point; readonly region?: CanvasNode }
  | {
      readonly kind: 'connect'
      readonly at: Point
      readonly targetId: string
      /**
       * Holds at least one id and no region, because the menu opens only for a list from
       * connectableSourceIds that is not empty.
       */
      readonly sourceIds: readonly string[]
    }

/** The field of the open canvas with everything on and under it. */
export function CanvasGraph() {
  const { nodes, edges, feed, interactions, rf } = useCanvasGraph()
  const [menu, setMenu] = useState<Menu>()
  const showsAll = useAllCards(nodes.length)
  const minZoom = useMinZoom()
  // Keeps one identity, so that opening or closing a menu does not rebuild the handlers below.
  const closeMenus = useMemo(() => () => setMenu(undefined), [])

  const handlers = useMemo(() => {
    const open = (event: MouseEvent | globalThis.MouseEvent, next: MenuOf) => {
      event.preventDefault()
      setMenu({ ...next, at: { x: event.clientX, y: event.clientY } })
    }
    return {
      onPaneContextMenu: (event: MouseEvent | globalThis.MouseEvent) => open(event, { kind: 'add' }),
      onSelectionContextMenu: (event: MouseEvent) => open(event, { kind: 'selection' }),
      // The cases are tried in order. With cards A and B selected, a click on card C offers to
      // connect A and B to it, and a click on A opens the selection menu. With A alone selected, a
      // click on A matches no case, and the event is left as it is.
      onNodeContextMenu: (event: MouseEvent, node: FlowNode) => {
        // Read at the moment of the click, so the handlers need not depend on the selection.
        const selected = rf.getNodes().filter((one) => one.selected)
        const sourceIds = connectableSourceIds(selected, node)
        if (sourceIds.length > 0) {
          if (!event.shiftKey) return open(event, { kind: 'connect', targetId: node.id, sourceIds })
          // This branch does not go through open, so it must hold back the browser's own menu
          // itself.
          event.preventDefault()
          connectAllToTarget(sourceIds, node.id, { keepSelection: true })
          closeMenus()
        } else if (selected.length > 1 && selected.some(({ id }) => id === node.id)) {
          open(event, { kind: 'selection' })
        } else if (node.type === 'group') {
          // A negative button means that no mouse button caused the event, as with the menu key.
          // Only then does the region go along with the point.
          const byKeyboard = event.button < 0
          open(event, { kind: 'add', ...(byKeyboard && { region: node.data.node }) })
        }
      },
      onMoveStart: () => {
        markViewportBusy()
        // A menu keeps the client coordinates of its click and would not follow the field as it
        // moves.
        closeMenus()
      },
    }
  }, [rf, closeMenus])

  return (
    <>
      <ReactFlow
        nodes={nodes}
        edges={useMemo(() => edges.filter(({ selected }) => selected).map(hidden), [edges])}
        nodeTypes={nodeTypes}
        onNodesChange={feed.onNodesChange}
        onEdgesChange={feed.onEdgesChange}
        isValidConnection={interactions.isValidConnection}
        onConnect={interactions.onConnect}
        onConnectEnd={interactions.onConnectEnd}
        onNodeDragStart={interactions.onNodeDragStart}
        onNodeDrag={interactions.onNodeDrag}
        onNodeDragStop={interactions.onNodeDragStop}
        onSelectionDragStart={interactions.onSelectionDragStart}
        onSelectionDragStop={interactions.onNodeDragStop}
        onBeforeDelete={interactions.onBeforeDelete}
        onSelectionStart={interactions.onSelectionStart}
        onSelectionChange={interactions.onSelectionChange}
        onKeyDownCapture={interactions.onKeyDownCapture}
        onlyRenderVisibleElements={!showsAll}
        minZoom={minZoom}
        onMove={markViewportBusy}
        onMoveEnd={releaseViewportBusy}
        {...handlers}
        {...usePaneClick((event) => {
          closeMenus()
          interactions.onPaneClick(event)
        })}
        {...SETTINGS}
      >
        {FURNITURE}
        <EdgeLayer edges={edges} />
        <CanvasMagnifier feed={feed} />
      </ReactFlow>
      {menu?.kind === 'add' && <ContextAddMenu {...menu} onClose={closeMenus} />}
      {menu?.kind === 'selection' && <MultiSelectMenu at={menu.at} onClose={closeMenus} />}
      {menu?.kind === 'connect' && <TargetConnectMenu {...menu} onClose={closeMenus} />}
      {ON_FIELD}
      <NoteEditor />
      <WorkDetail />
    </>
  )
}

/**
 * Omit on the whole union would keep only the shared keys, so kind alone. Inferring One first
 * applies it to each member, which preserves region, targetId and sourceIds.
 */
type MenuOf = Menu extends infer One ? (One extends Menu ? Omit<One, 'at'> : never) : never

/** The editor deletes the selected edge when asked to; the layer of edges draws it. */
const hidden = (edge: FlowEdge): FlowEdge => ({ ...edge, hidden: true })

/** From further away most cards are in sight. */
const FAR_ZOOM = 0.4
const MOST_CARDS = 2000

/**
 * Whether the cards out of sight are drawn too. From far away dozens would come into sight in every frame of a
 * moving view, so all are made as soon as it rests.
 */
function useAllCards(count: number): boolean {
  const { viewportStore } = useReactFlowStoreApi()
  const [isFar, setFar] = useState(false)
  useEffect(() => {
    const look = () => {
      // The third entry of the transform is the zoom. At 0.4 or nearer the flag falls at once,
      // even during a move. Farther out it rises only at rest, and as a transition, so that React
      // can interrupt the large render for something urgent.
      if (viewportStore.getState().transform[2] >= FAR_ZOOM) setFar(false)
      else if (!viewportBusy$.getState()) startTransition(() => setFar(true))
    }
    look()
    // A look during a move does not raise the flag, so the end of the busy state must cause
    // another one.
    const stops = [viewportStore.subscribe(look), viewportBusy$.subscribe(look)]
    return () => stops.forEach((stop) => stop())
  }, [viewportStore])
  // The count is checked in each render: with card 2001 the field goes back to drawing only what
  // is in sight, whatever the zoom.
  return isFar && count <= MOST_CARDS
}

const MIN_ZOOM = 0.15

/** A view of all cards may lie further away. From there, too, one zooms step by step. */
function useMinZoom(): number {
  const { viewportStore } = useReactFlowStoreApi()
  const [minZoom, setMinZoom] = useState(MIN_ZOOM)
  useEffect(() => {
    const look = () => {
      if (viewportBusy$.getState()) return
      const zoom = viewportStore.getState().transform[2]
      // If a fit ends at 0.05, the limit drops to 0.05. Zooming in to 0.1 leaves it there, since
      // the smaller value wins, and at 0.2 it returns to 0.15.
      setMinZoom((before) => (zoom < MIN_ZOOM ? Math.min(zoom, before) : MIN_ZOOM))
    }
    look()
    return viewportBusy$.subscribe(look)
  }, [viewportStore])
  return minZoom
}

/**
 * Button 1, the middle one, pans, which leaves the left one free to draw a selection. The padding
 * is worked out once, when the module loads: without a bar in the document it is 0.18 / 1.18 * 50,
 * about 7.6% on each side.
 */
const SETTINGS = {
  connectionMode: ConnectionMode.Loose,
  connectionRadius: 42,
  // A click would begin an edge without a sign of it, and a much later click would end it.
  connectOnClick: false,
  panOnScroll: true,
  panOnScrollSpeed: 1.2,
  panOnDrag: [1],
  selectionOnDrag: true,
  selectionMode: SelectionMode.Partial,
  zoomOnDoubleClick: false,
  deleteKeyCode: ['Backspace', 'Delete'],
  elevateNodesOnSelect: false,
  elevateEdgesOnSelect: true,
  // The button at an edge's middle takes the focus.
  edgesFocusable: false,
  fitView: true,
  fitViewOptions: { padding: paddingOf(0.18), maxZoom: 1.35 },
  maxZoom: 2.5,
  defaultMarkerColor: null,
  proOptions: { hideAttribution: true },
}

// Made once: what stands in the field is not drawn again while its lists change.
const FURNITURE = (
  <>
    <DotGrid />
    <ImpactSeedChip />
    <ConnectPreviewChip />
    <Panel position="bottom-center" data-field-bar="" className={css.bar}>
      <CommandBar />
    </Panel>
  </>
)

const ON_FIELD = <Placed at="onField" />

function CommandBar() {
  // The first part registered for the bar is used and further ones are ignored. PlainBar steps in
  // when there is none.
  const [{ name, Part } = { name: 'command bar', Part: PlainBar }] = partsAt('commandBar')
  return (
    <FailureBoundary name={name}>
      <Part tools={<CanvasFieldTools />} minimap={<RtsMinimapStack />} />
    </FailureBoundary>
  )
}

export function useCanvasGraph() {
  const rf = useReactFlow<FlowNode, FlowEdge>()
  // The initializers run for the first render's state, not on later renders, so the interactions
  // keep working on the same feed whose records are drawn here.
  const [feed] = useState(() => new FieldFeed())
  const [interactions] = useState(() => new CanvasInteractions(rf, feed))
  const { nodes, edges } = useStore(feed.records$)
  const searchQuery = usePageState((state) => state.searchQuery)
  // Joined into one string, the filters compare by value. A change of either one makes the search
  // hook frame the field again when no search is active.
  const viewKey = usePageState((state) => `${state.edgeFilter}|${state.flagFilter}`)
  useEffect(() => feed.follow(), [feed])
  useEffect(() => interactions.listen(), [interactions])
  useCanvasSearchViewport(searchQuery, nodes.length, rf, viewKey)
  useCanvasFocus(rf)
  useFocusAfterDeletion()
  useBandOverRegions(feed)
  useCanvasViewport(nodes.length, rf)
  useHeldView(rf)
  useDrawnEdgeEnd()
  return { nodes, edges, feed, interactions, rf }
}

/** Nothing to connect when the clicked node is itself selected or a region. */
function connectableSourceIds(selected: readonly FlowNode[], target: FlowNode): readonly string[] {
  if (target.type === 'group' || selected.some(({ id }) => id === target.id)) return []
  // Selected regions are dropped. If nothing else was selected the list is empty, and the caller
  // goes on to its other cases.
  return selected.filter(({ type }) => type !== 'group').map(({ id }) => id)
}

/**
 * The editor reports clicks on the pane from the release of the pointer, which does not count clicks. What began
 * elsewhere is none: an edge that ends here, or the second half of a double click that closed a panel with the first.
 */
function usePaneClick(onPaneClick: (event: MouseEvent) => void) {
  const pressesInARow = useRef(0)
  useEffect(() => {
    const count = ({ target }: PointerEvent) => {
      pressesInARow.current = isPane(target) ? pressesInARow.current + 1 : 0
    }
    // In the capture phase the press is counted even if an element further down stops the event.
    window.addEventListener('pointerdown', count, { capture: true })
    return () => window.removeEventListener('pointerdown', count, { capture: true })
  }, [])
  return {
    onClick: (event: MouseEvent) => {
      // The detail of a click is its number in a quick series. If the first press closes a panel
      // and the second hits the pane, the count is 1 and the detail 2, so the click is dropped.
      // Two slow clicks give a count of 2 and a detail of 1, which is why a larger count passes
      // too.
      if (isPane(event.target) && pressesInARow.current >= event.detail) onPaneClick(event)
    },
  }
}

/**
 * Matches the pane element itself, not what lies inside it. An event target may also be the window
 * or the document, which have no classList.
 */
const isPane = (target: EventTarget | null): boolean =>
  target instanceof Element && target.classList.contains('react-flow__pane')
