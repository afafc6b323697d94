/*
 * Turns the document into the node and edge records that the editor shows. The document goes
 * through toFlow, gets sizes and handles, passes the filters, is stamped with selection and
 * impact, and is searched last. Each step hands back the object it was given when nothing changed,
 * and keepShown then compares the result with the records on screen. Identity is the thread
 * through all of it: a needless copy anywhere would make cards draw again. Stamping also writes
 * the impact stores that other parts of the page read.
 */
import { createStore } from 'zustand/vanilla'
import { executionGraphContextFromActorRefs } from '../../../shared/canvas/edge-criteria.ts'
import type { ExecutionGraphContext } from '../../../shared/canvas/edge-criteria.ts'
import {
  edgeImpactClass,
  edgeImpactRole,
  nodeImpactClass,
  selectionImpact,
} from '../../../shared/canvas/selection-impact.ts'
import type { SelectionImpact } from '../../../shared/canvas/selection-impact.ts'
import { toFlow } from '../../app/document/flow.ts'
import type { FlowEdge, FlowEdgeData, FlowIdentityCache, FlowNode } from '../../app/document/flow.ts'
import { passesFlag, searchText } from '../../app/document/node-text.ts'
import { kernel$ } from '../../app/kernel.ts'
import { impactModeActive$, state$ } from '../../app/state.ts'
import { handlesOf } from './handles.ts'

// What the editor shows. A record that did not change stays the same object, so that its card is not drawn again.

export interface FieldRecords {
  readonly nodes: FlowNode[]
  readonly edges: FlowEdge[]
}

/** The document under the filters and the search, with selection and impact stamped on. */
export function fieldRecords(cache: FlowIdentityCache, searchQuery: string): FieldRecords {
  const { doc, edgeFilter, flagFilter, selectedNodeId, selectedEdgeId } = state$.getState()
  // The cache is handed in by the caller and must be the same one from call to call, as withSize
  // stores its sized records there.
  const all = toFlow(doc, currentExecutionGraphContext(), kernel$.getState().execution, cache)
  const sized = all.nodes.map((node) => withSize(node, cache))

  const flagged = sized.filter(({ data }) => passesFlag(data.node, flagFilter))
  const inPhase = edgeFilter ? all.edges.filter(({ data }) => data!.phase === edgeFilter) : all.edges
  // Edges are cut to the flagged nodes first, so that none is left with a missing end. The impact
  // itself is worked out on the whole document, so filters do not shorten the cone.
  const { nodes, edges } = stampImpactShell(
    flagged,
    edgesBetween(inPhase, flagged),
    selectedNodeId,
    selectedEdgeId,
  )

  const query = searchQuery.trim().toLowerCase()
  if (!query) return { nodes, edges }
  // Searching after the stamping leaves the impact and selection on the cards found as they were.
  const found = nodes.filter(({ data }) => searchText(data.node).includes(query))
  return { nodes: found, edges: edgesBetween(edges, found) }
}

/**
 * An edge stays only if both of its ends are kept.
 */
function edgesBetween(edges: readonly FlowEdge[], kept: readonly FlowNode[]): FlowEdge[] {
  const ids = new Set(kept.map(({ id }) => id))
  return edges.filter(({ source, target }) => ids.has(source) && ids.has(target))
}

/** The document knows every size, so the editor need not draw a card to learn it. */
function withSize(node: FlowNode, cache: FlowIdentityCache): FlowNode {
  if (node.measured) return node
  const { width, height } = node.data.node
  const sized = withHandles({ ...node, measured: { width, height } })
  // Put back under the node's id, so that the cache holds the sized record and not the bare one.
  cache.nodes.set(node.id, sized)
  return sized
}

/** Edges follow the size that the card has now. */
export function withHandles(node: FlowNode): FlowNode {
  // A node not yet measured counts as 0 by 0. Regions get an empty list, since they take no edges.
  // This makes a new object on each call, so call it only when the size has changed.
  const { width = 0, height = 0 } = node.measured ?? {}
  return { ...node, handles: node.type === 'group' ? [] : handlesOf({ width, height }) }
}

export function currentExecutionGraphContext(): ExecutionGraphContext {
  const { canvasName, actorRefs } = state$.getState()
  return executionGraphContextFromActorRefs(canvasName, actorRefs)
}

/** What the impact cone is about; empty while there is none. */
export const impactLabel$ = createStore<string>()(() => '')

/** Also brings the page's impact mode in line. */
export function currentImpact(selectedNodeId: string): SelectionImpact {
  // Without a selected node the execution is left out of the calculation.
  const execution = (selectedNodeId && kernel$.getState().execution) || undefined
  const impact = selectionImpact(
    state$.getState().doc,
    selectedNodeId,
    execution,
    currentExecutionGraphContext(),
  )
  // These writes happen while records are being built, since fieldRecords comes here through
  // stampImpactShell.
  if (impactModeActive$.getState() !== impact.active) impactModeActive$.setState(impact.active)
  if (impactLabel$.getState() !== impact.seedLabel) impactLabel$.setState(impact.seedLabel)
  return impact
}

export function stampImpactShell(
  nodes: FlowNode[],
  edges: FlowEdge[],
  selectedNodeId: string,
  selectedEdgeId: string,
): FieldRecords & { readonly impact: SelectionImpact } {
  const impact = currentImpact(selectedNodeId)
  return {
    impact,
    nodes: mapChanged(nodes, (node) => stampNode(node, impact, node.id === selectedNodeId)),
    edges: mapChanged(edges, (edge) => stampEdge(edge, impact, edge.id === selectedEdgeId)),
  }
}

export function stampNode(node: FlowNode, { active, cone }: SelectionImpact, selected: boolean): FlowNode {
  const className = nodeImpactClass(active, cone, node.id)
  // A missing selected flag counts as false; otherwise every fresh record would be copied just to
  // say that it is not selected.
  if ((node.selected ?? false) === selected && node.className === className) return node
  return { ...node, selected, className }
}

export function stampEdge(edge: FlowEdge, { active, cone }: SelectionImpact, selected: boolean): FlowEdge {
  const className = edgeImpactClass(active, cone, edge.id)
  // Must hand back the same data object when the role is unchanged, as the check below compares
  // data by identity.
  const data = withEdgeImpact(edge.data, edgeImpactRole(active, cone, edge.id))
  if ((edge.selected ?? false) === selected && edge.className === className && edge.data === data) return edge
  return { ...edge, selected, className, data }
}

export function withEdgeImpact(data: FlowEdgeData | undefined, role: 'in' | undefined) {
  if (!data || data.impact === role) return data
  // Without a role the impact key is removed, not set to undefined.
  const { impact: _, ...rest } = data
  return role ? { ...rest, impact: role } : rest
}

/** The next list, with the current records wherever they already show the same. */
export function keepShown(current: FieldRecords, next: FieldRecords): FieldRecords {
  return {
    nodes: keepSame(current.nodes, next.nodes, showsSameNode),
    edges: keepSame(current.edges, next.edges, showsSameEdge),
  }
}

/**
 * Matches by id. With A and B shown, and a next list where only B differs, the result is the shown
 * A and the new B.
 */
function keepSame<Item extends { readonly id: string }>(
  current: Item[],
  next: Item[],
  same: (a: Item, b: Item) => boolean,
): Item[] {
  const byId = new Map(current.map((item) => [item.id, item]))
  const kept = next.map((item) => {
    const shown = byId.get(item.id)
    return shown && same(shown, item) ? shown : item
  })
  // The length check matters when the last item goes: A alone matches A and B at every index it
  // has, yet the list did change. A new order also gives a new list.
  const unchanged = kept.length === current.length && kept.every((item, index) => item === current[index])
  return unchanged ? current : kept
}

/** The editor writes moves, sizes and selections into records of its own. */
function showsSameNode(shown: FlowNode, next: FlowNode): boolean {
  return (
    shown.data === next.data &&
    (shown.selected ?? false) === (next.selected ?? false) &&
    shown.className === next.className &&
    shown.position.x === next.position.x &&
    shown.position.y === next.position.y &&
    shown.width === next.width &&
    shown.height === next.height
  )
}

/**
 * Looks inside data, since withEdgeImpact makes a new data object whenever it changes the role.
 */
function showsSameEdge(shown: FlowEdge, next: FlowEdge): boolean {
  return (
    shown.data?.edge === next.data?.edge &&
    shown.data?.impact === next.data?.impact &&
    (shown.selected ?? false) === (next.selected ?? false) &&
    shown.className === next.className
  )
}

/** The same list when no element changed. */
export function mapChanged<Item>(items: Item[], change: (item: Item) => Item): Item[] {
  // The change function must return its argument when there is nothing to do, or the list always
  // counts as new.
  const next = items.map(change)
  return next.every((item, index) => item === items[index]) ? items : next
}
