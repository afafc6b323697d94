import type { OnEdgesChange, OnNodesChange } from '@xyflow/react'
import { createStore } from 'zustand/vanilla'
import { isFullyContained } from '../../../shared/canvas/regions.ts'
import { createFlowIdentityCache } from '../../app/document/flow.ts'
import type { FlowEdge, FlowNode } from '../../app/document/flow.ts'
import { sameAuthoredDoc } from '../../app/document/merge.ts'
import type { Point, Rectangle } from '../../app/document/placement.ts'
import { kernel$ } from '../../app/kernel.ts'
import { state$ } from '../../app/state.ts'
import type { PageState } from '../../app/state.ts'
import {
  currentImpact,
  fieldRecords,
  keepShown,
  mapChanged,
  stampEdge,
  stampNode,
  withHandles,
} from './records.ts'
import type { FieldRecords } from './records.ts'
import { fieldDragging$, viewportBusy$ } from './viewport-busy.ts'

const SEARCH_DELAY_MS = 150

/**
 * Keeps the lists of one mounted field in step with the document, its live execution and the selection. While
 * the operator drags or the view moves, changes wait and are shown right after.
 */
export class FieldFeed {
  readonly records$ = createStore<FieldRecords>()(() => ({ nodes: [], edges: [] }))

  readonly #cache = createFlowIdentityCache()
  #searchQuery = state$.getState().searchQuery
  #searchTimer: ReturnType<typeof setTimeout> | undefined
  #rebuildPending = false
  #selectionPending = false
  #beforeDrag: readonly FlowNode[] = []

  constructor() {
    this.rebuild()
  }

  get dragging(): boolean {
    return fieldDragging$.getState()
  }

  readonly onNodesChange: OnNodesChange<FlowNode> = (changes) => {
    const resized = new Set(changes.getByType('dimensions').map(({ id }) => id))
    this.setNodes((nodes) => {
      const next = changes.applyTo(nodes)
      return resized.size === 0 ? next : next.map((node) => (resized.has(node.id) ? withHandles(node) : node))
    })
  }

  readonly onEdgesChange: OnEdgesChange<FlowEdge> = (changes) =>
    this.records$.setState(({ edges }) => ({ edges: changes.applyTo(edges) }))

  setNodes(change: (nodes: FlowNode[]) => FlowNode[]): void {
    this.records$.setState(({ nodes }) => ({ nodes: change(nodes) }))
  }

  pickRegionsIn(band: Rectangle): void {
    const pick = (node: FlowNode) =>
      node.type === 'group' ? withSelected(node, isFullyContained(band, node.data.node)) : node
    this.setNodes((nodes) => mapChanged(nodes, pick))
  }

  /** Answers how to stop. */
  follow(): () => void {
    // Something may have changed since the field was made.
    this.rebuild()
    const stops = [
      state$.subscribe((now, before) => this.#onPageChange(now, before)),
      kernel$.subscribe((now, before) => now.executionRev !== before.executionRev && this.rebuild()),
      viewportBusy$.subscribe((busy) => !busy && this.#catchUp()),
    ]
    return () => {
      clearTimeout(this.#searchTimer)
      for (const stop of stops) stop()
      fieldDragging$.setState(false)
    }
  }

  #onPageChange(now: PageState, before: PageState): void {
    const changed = (name: keyof PageState) => now[name] !== before[name]
    if (changed('canvasName')) fieldDragging$.setState(false)
    const isEdit = changed('docVersion') && !sameAuthoredDoc(now.doc, before.doc)
    const isFilter = changed('edgeFilter') || changed('flagFilter')
    // An edit may name anew what stays selected.
    if ((isEdit || isFilter) && !changed('selectedNodeIds')) endSelectionOfMany()
    if (changed('searchQuery')) this.#searchSoon(now.searchQuery)
    if (changed('docVersion') || changed('actorRefs') || isFilter) {
      // The view goes to what another canvas or filter shows, which must be there.
      this.rebuild(changed('canvasName') || isFilter ? this.dragging : undefined)
    } else {
      const dropsMany = before.selectedNodeIds.length > 1 && now.selectedNodeIds.length === 0
      if (dropsMany) this.setNodes((nodes) => mapChanged(nodes, (node) => withSelected(node, false)))
      if (dropsMany || changed('selectedNodeId') || changed('selectedEdgeId')) this.syncSelection()
    }
  }

  #searchSoon(query: string): void {
    clearTimeout(this.#searchTimer)
    if (query) {
      this.#searchTimer = setTimeout(() => {
        this.#searchQuery = query
        endSelectionOfMany()
        // The view is on its way to what was found.
        this.rebuild(this.dragging)
      }, SEARCH_DELAY_MS)
    } else {
      // The view goes to a node that was added or to the whole field next, which must be there.
      this.#searchQuery = ''
      this.rebuild(this.dragging)
    }
  }

  rebuild(mustWait = this.dragging || viewportBusy$.getState()): void {
    if (mustWait) {
      this.#rebuildPending = true
      return
    }
    this.#rebuildPending = false
    this.#selectionPending = false
    const current = this.records$.getState()
    const rebuilt = fieldRecords(this.#cache, this.#searchQuery)
    const next = keepShown(current, { ...rebuilt, nodes: this.#keepMany(current.nodes, rebuilt.nodes) })
    if (next.nodes !== current.nodes || next.edges !== current.edges) this.records$.setState(next)
  }

  /** Several cards stay selected while agents work. */
  #keepMany(current: FlowNode[], next: FlowNode[]): FlowNode[] {
    const selected = new Set(current.filter((node) => node.selected).map(({ id }) => id))
    if (state$.getState().selectedNodeIds.length < 2 || selected.size < 2) return next
    return mapChanged(next, (node) => withSelected(node, selected.has(node.id)))
  }

  /** Stamps selection and impact onto the records that are shown. */
  syncSelection(): void {
    if (viewportBusy$.getState()) {
      this.#selectionPending = true
      return
    }
    this.#selectionPending = false
    const { selectedNodeId, selectedEdgeId } = state$.getState()
    const impact = currentImpact(selectedNodeId)
    const { nodes, edges } = this.records$.getState()
    const keepsMany = !selectedNodeId && nodes.filter(({ selected }) => selected).length > 1
    // Of several picked edges the page knows one.
    const keepsEdges = edges.some(({ id, selected }) => selected && id === selectedEdgeId)
    const next = {
      nodes: mapChanged(nodes, (node) =>
        stampNode(node, impact, keepsMany ? (node.selected ?? false) : node.id === selectedNodeId),
      ),
      edges: mapChanged(edges, (edge) =>
        stampEdge(edge, impact, keepsEdges ? (edge.selected ?? false) : edge.id === selectedEdgeId),
      ),
    }
    if (next.nodes !== nodes || next.edges !== edges) this.records$.setState(next)
  }

  #catchUp(): void {
    if (this.#rebuildPending) this.rebuild()
    else if (this.#selectionPending) this.syncSelection()
  }

  startDrag(): void {
    this.#beforeDrag = this.records$.getState().nodes
    fieldDragging$.setState(true)
  }

  /** The cards that this drag moved, and no others: somebody else may have moved those meanwhile. */
  draggedPositions(): ReadonlyMap<string, Point> {
    const before = new Map(this.#beforeDrag.map(({ id, position }) => [id, position]))
    const dragged = this.records$.getState().nodes.filter(({ id, position }) => position !== before.get(id))
    return new Map(dragged.map(({ id, position }) => [id, position]))
  }

  endDrag(): void {
    fieldDragging$.setState(false)
    if (this.#rebuildPending) this.rebuild()
  }
}

function endSelectionOfMany(): void {
  if (state$.getState().selectedNodeIds.length > 1) state$.setState({ selectedNodeIds: [] })
}

function withSelected(node: FlowNode, selected: boolean): FlowNode {
  return (node.selected ?? false) === selected ? node : { ...node, selected }
}
