import { useNodesStore } from '@xyflow/react'
import type { FitViewOptions } from '@xyflow/react'
import { useEffect, useRef } from 'react'
import { nodeById } from '../../app/document/edit.ts'
import type { FlowNode } from '../../app/document/flow.ts'
import { hasFlag, passesFlag, searchText } from '../../app/document/node-text.ts'
import type { Size } from '../../app/document/placement.ts'
import { focusCard, selectionOf } from '../../app/selection.ts'
import { state$, usePageState } from '../../app/state.ts'
import type { PageState } from '../../app/state.ts'
import type { FieldInstance } from './interactions.ts'
import { nodeBounds } from './magnifier/lens-view.ts'
import { viewportBusy$ } from './viewport-busy.ts'

/** In frames. While the view moves a new node is not in the field yet, so that time does not count. */
const MAX_FOCUS_ATTEMPTS = 12
const UNNAMED = ['', 'n', 'new region', 'unnamed region']

/** Farther than the operator zooms out by himself: all means all, also in a small window. */
const FARTHEST = 0.001

type Camera = Pick<FieldInstance, 'fitView' | 'getNodes' | 'getNode' | 'getViewport' | 'setViewport'>

interface Framing {
  readonly nodes?: readonly { readonly id: string }[]
  /** The room around the nodes, as a share of their size on the screen. */
  readonly padding: number
  readonly duration: number
  readonly maxZoom: number
}

/** Brings the nodes, or all, into the part of the field that nothing covers. A fit that fails is no error. */
export async function frame(
  rf: Pick<Camera, 'fitView'>,
  { nodes, padding, duration, maxZoom }: Framing,
): Promise<void> {
  const options: FitViewOptions<FlowNode> = {
    ...(nodes && { nodes: nodes.map(({ id }) => ({ id })) }),
    padding: paddingOf(padding),
    duration: animated(duration),
    minZoom: FARTHEST,
    maxZoom,
  }
  await rf.fitView(options).catch(() => undefined)
}

export function paddingOf(share: number): FitViewOptions['padding'] {
  const sides = (share / (1 + share)) * 50
  const bar = globalThis.document?.querySelector('[data-field-bar]')
  const field = bar?.closest('.react-flow')
  if (!bar || !field) return `${sides}%`
  const room = (sides / 100) * (field.clientHeight - bar.clientHeight)
  const top = Math.max(room, coveredTop(field))
  return { x: `${sides}%`, top: `${top}px`, bottom: `${bar.clientHeight + room}px` }
}

const BELOW_NOTICE = 8

/** How much of the field lies under what is said at its top. */
function coveredTop(field: Element): number {
  const notices = Array.from(document.querySelectorAll('[data-field-notice]'))
  const lowest = Math.max(...notices.map((notice) => notice.getBoundingClientRect().bottom))
  return lowest - field.getBoundingClientRect().top + BELOW_NOTICE
}

/** No motion when the system asks for less. */
export function animated(duration: number): number {
  return globalThis.matchMedia?.('(prefers-reduced-motion: reduce)').matches ? 0 : duration
}

/**
 * Frames the cards whose flag is asked for, else what gives the canvas its shape: its named regions, else all regions,
 * else the first cards.
 */
export function fitReadableField(rf: Pick<Camera, 'fitView' | 'getNodes'>, duration = 320): void {
  const nodes = rf.getNodes()
  const regions = nodes.filter(({ type }) => type === 'group')
  const named = regions.filter(({ data: { node } }) => {
    return node.type === 'group' && !UNNAMED.includes(node.label?.trim().toLowerCase() ?? '')
  })
  const { flagFilter } = state$.getState()
  const flagged = nodes.filter(({ data }) => hasFlag(data.node, flagFilter))
  const anchors = [flagged, named, regions].find((list) => list.length > 0) ?? nodes.slice(0, 24)
  void frame(rf, { nodes: anchors, padding: 0.18, duration, maxZoom: regions.length > 0 ? 1.15 : 1.35 })
}

/** Frames what a search found, and the whole field again after a search or with another filter. */
export function useCanvasSearchViewport(
  searchQuery: string,
  nodeCount: number,
  rf: Camera,
  viewKey: string,
): void {
  const last = useRef<{ readonly query: string; readonly viewKey: string }>(undefined)
  const query = searchQuery.trim().toLowerCase()
  // Another search may find as many nodes as the last one.
  const found = useNodesStore(({ nodes }) => (query ? nodes.map(({ id }) => id).join() : ''))
  useEffect(() => {
    const before = last.current
    last.current = { query, viewKey }
    const wasEnded = !query && before && (before.query !== '' || before.viewKey !== viewKey)
    if (!wasEnded && !(query && nodeCount > 0)) return
    // Whoever ends a search by going to a card arrives there.
    if (!query && isLed()) return
    return onNextFrame(() => {
      if (!query && isLed()) return
      if (!query) return fitReadableField(rf, 260)
      // Until the typing pauses, the field shows what was found before.
      const nodes = rf.getNodes().filter(({ data }) => searchText(data.node).includes(query))
      if (nodes.length > 0) void frame(rf, { nodes, padding: 0.25, duration: 260, maxZoom: 1.5 })
    })
  }, [query, found, nodeCount, rf, viewKey])
}

/** The view is on its way to a card. Without motion it arrives within a frame. */
const isLed = (): boolean => state$.getState().focusNodeId !== ''

/** Serves the page's requests to bring a node into sight and select it. */
export function useCanvasFocus(rf: Camera): void {
  useEffect(() => {
    let stop = () => {}
    const look = (id: string, attempt: number) => {
      stop = onNextFrame(() => {
        uncover(id)
        if (rf.getNode(id)) void focus(rf, id)
        else if (viewportBusy$.getState()) look(id, attempt)
        else if (attempt < MAX_FOCUS_ATTEMPTS) look(id, attempt + 1)
        else state$.setState({ focusNodeId: '', addedNodeId: '' })
      })
    }
    const serve = ({ focusNodeId }: { readonly focusNodeId: string }) => {
      stop()
      if (focusNodeId) look(focusNodeId, 1)
    }
    serve(state$.getState())
    const unsubscribe = state$.subscribe((now, before) => {
      // A card that was just added may be asked for again, to be shown closely.
      if (now.focusNodeId !== before.focusNodeId || now.addedNodeId !== before.addedNodeId) serve(now)
      else if (now.selectedNodeId !== before.selectedNodeId && isElsewhere(now)) {
        state$.setState({ focusNodeId: '', addedNodeId: '' })
      }
    })
    return () => {
      unsubscribe()
      stop()
    }
  }, [rf])
}

/** Ends the search, or the filter, that hides a card. */
function uncover(id: string): void {
  const { doc, searchQuery, flagFilter } = state$.getState()
  const node = nodeById(doc, id)
  if (!node) return
  if (!searchText(node).includes(searchQuery.trim().toLowerCase())) state$.setState({ searchQuery: '' })
  if (!passesFlag(node, flagFilter)) state$.setState({ flagFilter: '' })
}

/** The operator has gone on to another card before the one that was asked for is served. */
const isElsewhere = ({ focusNodeId, selectedNodeId }: PageState): boolean =>
  focusNodeId !== '' && selectedNodeId !== '' && selectedNodeId !== focusNodeId

async function focus(rf: Camera, id: string): Promise<void> {
  const { activeElement } = document
  state$.setState(selectionOf(id))
  if (state$.getState().addedNodeId === id) await reveal(rf, id)
  else await frame(rf, { nodes: [{ id }], padding: 0.35, duration: 360, maxZoom: 1.45 })
  // Another request may have come while the view moved. So may another selection, which stays.
  const { focusNodeId, selectedNodeId } = state$.getState()
  if (focusNodeId !== id) return
  state$.setState({ focusNodeId: '', addedNodeId: '' })
  // If the focus has moved meanwhile, the operator has moved it, and it stays there.
  const wentOn = document.activeElement !== activeElement && document.activeElement !== document.body
  if (selectedNodeId === id && !wentOn) focusCard(id)
}

/** In pixels. Above the card stands its toolbar. */
const ROOM = { side: 24, top: 56 }

/** Moves the view no further than it takes to show the whole card. */
async function reveal(rf: Camera, id: string): Promise<void> {
  const { x, y, zoom } = rf.getViewport()
  const free = freePart()
  const box = nodeBounds(rf.getNode(id)!)
  const across = shift(box.x * zoom + x - ROOM.side, box.width * zoom + 2 * ROOM.side, free.width)
  const down = shift(box.y * zoom + y - ROOM.top, box.height * zoom + ROOM.top + ROOM.side, free.height)
  const isFirst = rf.getNodes().length === 1
  if (isFirst || across === undefined || down === undefined) {
    await frame(rf, { nodes: [{ id }], padding: 0.18, duration: 320, maxZoom: isFirst ? 1.35 : zoom })
  } else if (across !== 0 || down !== 0) {
    await rf.setViewport({ x: x + across, y: y + down, zoom }, { duration: animated(320) })
  }
}

/** How far a stretch must go to lie between 0 and the end; nothing when it is too long. */
function shift(start: number, length: number, end: number): number | undefined {
  if (length > end) return undefined
  return Math.max(0, -start) || Math.min(0, end - start - length)
}

/** The size of the field above the bar. */
function freePart(): Size {
  const bar = document.querySelector('[data-field-bar]')
  const field = bar?.closest('.react-flow')
  return { width: field?.clientWidth ?? 0, height: (field?.clientHeight ?? 0) - (bar?.clientHeight ?? 0) }
}

/** Each canvas is framed once when it opens; an empty one when it gets its first node. */
export function useCanvasViewport(nodeCount: number, rf: Camera): void {
  const canvasName = usePageState((state) => state.canvasName)
  const fitted = useRef<string>(undefined)
  useEffect(() => {
    if (fitted.current === canvasName) return
    const isFirst = fitted.current === undefined
    fitted.current = nodeCount > 0 ? canvasName : ''
    if (!fitted.current) return
    if (isLed()) return
    const fit = (duration?: number) => {
      // A node may have been added meanwhile.
      if (!isLed()) fitReadableField(rf, duration)
    }
    // The cards of a page that comes up stand where they stay: they may be pressed as soon as they are seen.
    if (isFirst) fit(0)
    // Not cancelled by the next node: the canvas counts as framed.
    else requestAnimationFrame(() => fit())
  }, [canvasName, nodeCount, rf])
}

/** A card that is pressed stays under the pointer: the second press of a double click would miss it. */
export function useHeldView(rf: Camera): void {
  useEffect(() => {
    const hold = ({ target }: PointerEvent) => {
      const isMoving = viewportBusy$.getState()
      if (isMoving && (target as Element).closest('.react-flow__node')) void rf.setViewport(rf.getViewport())
    }
    window.addEventListener('pointerdown', hold, { capture: true })
    return () => window.removeEventListener('pointerdown', hold, { capture: true })
  }, [rf])
}

function onNextFrame(run: () => void): () => void {
  const id = requestAnimationFrame(run)
  return () => cancelAnimationFrame(id)
}
