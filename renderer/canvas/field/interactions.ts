import type {
  FinalConnectionState,
  IsValidConnection,
  OnBeforeDelete,
  OnConnect,
  OnConnectEnd,
  OnNodeDrag,
  OnSelectionChangeFunc,
  ReactFlowInstance,
} from '@xyflow/react'
import type { KeyboardEvent, MouseEvent } from 'react'
import { deleteNodes } from '../../app/document/delete-nodes.ts'
import { addNode } from '../../app/document/document.ts'
import { addEdge, deleteEdges } from '../../app/document/edges.ts'
import { makeTextNode } from '../../app/document/factories.ts'
import type { FlowEdge, FlowNode } from '../../app/document/flow.ts'
import { syncPositions } from '../../app/document/geometry.ts'
import { dragHoldMemberIds } from '../../app/document/placement.ts'
import type { Point } from '../../app/document/placement.ts'
import { NO_SELECTION, state$ } from '../../app/state.ts'
import type { FieldFeed } from './field-feed.ts'
import type { FieldRecords } from './records.ts'

export type FieldInstance = ReactFlowInstance<FlowNode, FlowEdge>

/** Where the editor answers the arrow keys: the cards, what stands in them, and their toolbars. */
const MOVED_BY_ARROW_KEYS = '.react-flow__node, .react-flow__node-toolbar, .react-flow__nodesselection-rect'
const TAKES_ARROW_KEYS = 'input, textarea, select, [contenteditable], .nokey'

/** A region that carries its members along. */
interface HeldRegion {
  readonly regionId: string
  readonly regionStart: Point
  readonly startPositions: ReadonlyMap<string, Point>
}

/** What the gestures on the field do to the document and the selection. */
export class CanvasInteractions {
  readonly #rf: Pick<FieldInstance, 'screenToFlowPosition'>
  readonly #feed: FieldFeed
  #held: HeldRegion | undefined
  #movesByKey = false
  #wentByTab = false
  /** A deletion ended the drag, but the pointer still moves the cards. */
  #isBrokenOff = false

  constructor(rf: Pick<FieldInstance, 'screenToFlowPosition'>, feed: FieldFeed) {
    this.#rf = rf
    this.#feed = feed
  }

  /** A drag ends with the pointer's release even when the editor does not report it. */
  listen(): () => void {
    const listeners = new AbortController()
    const { signal } = listeners
    // The editor's own report comes in the same turn and knows the last position.
    const onRelease = () => setTimeout(() => !this.#movesByKey && this.finishDrag(true), 0)
    window.addEventListener('pointerup', onRelease, { signal })
    window.addEventListener('pointercancel', onRelease, { signal })
    window.addEventListener('pointerdown', () => (this.#wentByTab = false), { signal, capture: true })
    const onTab = ({ key }: globalThis.KeyboardEvent) => (this.#wentByTab ||= key === 'Tab')
    window.addEventListener('keydown', onTab, { signal, capture: true })
    const onKeyRelease = () => this.#movesByKey && this.finishDrag(true)
    window.addEventListener('keyup', onKeyRelease, { signal })
    window.addEventListener('blur', onKeyRelease, { signal })
    return () => listeners.abort()
  }

  /** The two handles of a side lie in one place: where an edge begins, none ends. */
  readonly isValidConnection: IsValidConnection<FlowEdge> = (connection) =>
    connection.source !== connection.target ||
    connection.sourceHandle?.slice(2) !== connection.targetHandle?.slice(2)

  readonly onConnect: OnConnect = addEdge

  /** A connection may be dropped anywhere on a card. */
  readonly onConnectEnd: OnConnectEnd = (event, connection: FinalConnectionState) => {
    const source = connection.fromNode?.id
    const pointer = 'changedTouches' in event ? event.changedTouches[0] : event
    if (connection.isValid || !source || !pointer) return
    const target = cardAt(pointer.clientX, pointer.clientY)
    const node = state$.getState().doc.nodes.find(({ id }) => id === target)
    if (!node || node.id === source || node.type === 'group') return
    addEdge({ source, target: node.id, sourceHandle: connection.fromHandle?.id })
  }

  readonly onNodeDragStart: OnNodeDrag<FlowNode> = (_event, dragged) => {
    this.#feed.startDrag()
    this.#held = this.#heldRegion(dragged)
  }

  readonly onSelectionDragStart = (): void => {
    this.#feed.startDrag()
    this.#held = undefined
  }

  #heldRegion({ id, position }: FlowNode): HeldRegion | undefined {
    const { doc } = state$.getState()
    const region = doc.nodes.find((node) => node.id === id)
    if (region?.type !== 'group' || !region.devev?.region?.hold) return undefined
    const members = new Set(dragHoldMemberIds(doc, region))
    // What is selected moves with the selection.
    const carried = this.#nodes().filter((node) => members.has(node.id) && !node.selected)
    return {
      regionId: id,
      regionStart: position,
      startPositions: new Map(carried.map((node) => [node.id, node.position])),
    }
  }

  readonly onNodeDrag: OnNodeDrag<FlowNode> = (_event, dragged) => this.#carryMembers(dragged)

  #carryMembers(dragged: FlowNode): void {
    const held = this.#held
    if (held?.regionId !== dragged.id || held.startPositions.size === 0) return
    const dx = dragged.position.x - held.regionStart.x
    const dy = dragged.position.y - held.regionStart.y
    this.#feed.setNodes((nodes) =>
      nodes.map((node) => {
        const start = held.startPositions.get(node.id)
        return start ? { ...node, position: { x: start.x + dx, y: start.y + dy } } : node
      }),
    )
  }

  readonly onNodeDragStop = (): void => {
    this.finishDrag(true)
    // What is still there goes back to its place.
    if (this.#isBrokenOff) this.#feed.rebuild()
    this.#isBrokenOff = false
  }

  /**
   * Enter on the selected card does what a double-click does. The arrow keys move the selected cards; the document
   * hears of it when the key is released. Called before the editor moves them.
   */
  readonly onKeyDownCapture = (event: KeyboardEvent): void => {
    const target = event.target as Element
    if (event.key === 'Enter' && target.getAttribute('data-id') === state$.getState().selectedNodeId) {
      event.preventDefault()
      event.stopPropagation()
      const answering = target.querySelector('[data-double-click]')
      answering?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
      return
    }
    const onCards = target.closest(MOVED_BY_ARROW_KEYS) && !target.closest(TAKES_ARROW_KEYS)
    if (!onCards || !event.key.startsWith('Arrow') || this.#feed.dragging) return
    this.#movesByKey = true
    const [moved, ...others] = this.#nodes().filter(({ selected }) => selected)
    this.#held = moved && others.length === 0 ? this.#heldRegion(moved) : undefined
    this.#feed.startDrag()
  }

  finishDrag(sync: boolean): void {
    if (!this.#feed.dragging) return
    // The editor reports no steps for the keys.
    const region = sync && this.#movesByKey && this.#nodes().find(({ id }) => id === this.#held?.regionId)
    if (region) this.#carryMembers(region)
    this.#held = undefined
    this.#movesByKey = false
    this.#isBrokenOff = !sync
    if (sync) syncPositions(this.#feed.draggedPositions())
    this.#feed.endDrag()
  }

  /**
   * The document decides: the editor itself removes nothing, so that what is not deleted after all stays in
   * sight. Edges of deleted nodes go with them, under the same question.
   */
  readonly onBeforeDelete: OnBeforeDelete<FlowNode, FlowEdge> = async (selected) => {
    const { nodes, edges } = this.#withKeyboard() ?? selected
    const nodeIds = new Set(nodes.map(({ id }) => id))
    const loose = edges.filter(({ source, target }) => !nodeIds.has(source) && !nodeIds.has(target))
    // The edges first: a deletion of nodes gives up when the document changes while it runs.
    if (loose.length > 0) await deleteEdges(loose.map(({ id }) => id))
    if (nodeIds.size > 0) {
      this.finishDrag(this.#movesByKey)
      deleteNodes([...nodeIds])
    }
    return false
  }

  /** What the Tab key has gone on to, while something else is still selected. A click says by itself what is meant. */
  #withKeyboard(): FieldRecords | undefined {
    if (!this.#wentByTab) return undefined
    const id = document.activeElement?.closest('[data-id]')?.getAttribute('data-id')
    const { nodes, edges } = this.#feed.records$.getState()
    const reached = [...nodes, ...edges].find((one) => one.id === id)
    if (!reached || reached.selected) return undefined
    return {
      nodes: nodes.filter((node) => node === reached),
      edges: edges.filter((edge) => edge === reached),
    }
  }

  /** A new band lets go of everything, also when it catches nothing. */
  readonly onSelectionStart = (): void => state$.setState(NO_SELECTION)

  readonly onSelectionChange: OnSelectionChangeFunc<FlowNode, FlowEdge> = ({ nodes, edges }) => {
    if (nodes.length === 0 && edges.length === 0) return
    const only = nodes.length === 1 ? nodes[0]!.id : ''
    state$.setState({
      selectedNodeIds: nodes.map(({ id }) => id),
      selectedNodeId: only,
      selectedEdgeId: nodes.length === 0 ? edges[0]!.id : '',
    })
  }

  readonly onPaneClick = ({ detail: clicks, clientX, clientY }: MouseEvent): void => {
    if (clicks === 1) state$.setState(NO_SELECTION)
    if (clicks !== 2) return
    const { x, y } = this.#rf.screenToFlowPosition({ x: clientX, y: clientY })
    addNode(makeTextNode(x - 120, y - 50))
  }

  #nodes(): readonly FlowNode[] {
    return this.#feed.records$.getState().nodes
  }
}

/** The card under the pointer, also where an edge runs over it. */
function cardAt(x: number, y: number): string | null | undefined {
  const top = document
    .elementsFromPoint(x, y)
    .find((element) => !element.closest('.react-flow__viewport-portal'))
  return top?.closest('.react-flow__node')?.getAttribute('data-id')
}
