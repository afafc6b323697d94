import type { Edge, Node } from '@xyflow/react'
import type { ExecutionGraphContext } from '../../../shared/canvas/edge-criteria.ts'
import { deriveExecutionGraph } from '../../../shared/canvas/execution-graph.ts'
import { ownValue } from '../../../shared/canvas/own-value.ts'
import type { CanvasDoc, CanvasEdge, CanvasNode, EdgePhase } from '../../../shared/canvas/types.ts'
import type { ExecutionSnapshot } from '../../../shared/ipc/records/factory.ts'
import { nodeTitle } from './node-text.ts'

export type FlowNodeData = { readonly node: CanvasNode; readonly blocked: boolean }

export type FlowEdgeData = {
  /** The document's edge with the phase of this moment as its `devev.kind`. */
  readonly edge: CanvasEdge
  readonly phase: EdgePhase
  readonly detail: string
  /** The edge passes a stoppage on. */
  readonly rippling: boolean
  /** Set by the field while it shows an impact cone. */
  readonly impact?: 'in'
}

export type FlowNode = Node<FlowNodeData, CanvasNode['type']>
export type FlowEdge = Edge<FlowEdgeData, 'devev'>

/** Belongs to one mounted field. Records that stay the same objects are not drawn again. */
export interface FlowIdentityCache {
  readonly nodes: Map<string, FlowNode>
  readonly edges: Map<string, { readonly source: CanvasEdge; readonly flow: FlowEdge }>
}

export function createFlowIdentityCache(): FlowIdentityCache {
  return { nodes: new Map(), edges: new Map() }
}

/** What the kernel last said of the canvas; parts of it may be missing. */
export type LiveExecution = Partial<ExecutionSnapshot>

/**
 * The document as the field's records. What the live execution does not know of an edge is derived from the
 * document; a live execution without a list of blocked nodes blocks none.
 */
export function toFlow(
  doc: CanvasDoc,
  context: ExecutionGraphContext,
  execution: LiveExecution | null,
  cache: FlowIdentityCache = createFlowIdentityCache(),
): { readonly nodes: FlowNode[]; readonly edges: FlowEdge[] } {
  let graph: ReturnType<typeof deriveExecutionGraph> | undefined
  const derived = () => (graph ??= deriveExecutionGraph(doc, context))
  const blocked = execution ? new Set(execution.blocked) : derived().blocked
  const ripplingEdges = execution ? new Set(execution.blockedEdgeIds) : derived().blockedEdgeIds

  const nodes = doc.nodes.map((node) => {
    const isBlocked = blocked.has(node.id)
    const cached = cache.nodes.get(node.id)
    if (cached?.data.node === node && cached.data.blocked === isBlocked) return cached
    const flow = flowNode(node, isBlocked)
    cache.nodes.set(node.id, flow)
    return flow
  })
  dropStale(cache.nodes, doc.nodes)

  const edges = doc.edges.map((edge) => {
    const live = <Value>(facts: { readonly [id: string]: Value } = {}) => ownValue(facts, edge.id)
    const phase = live(execution?.phaseByEdgeId) ?? derived().phaseByEdgeId.get(edge.id) ?? 'relates'
    const detail = live(execution?.detailByEdgeId) ?? derived().detailByEdgeId.get(edge.id) ?? ''
    const rippling = ripplingEdges.has(edge.id)
    const cached = cache.edges.get(edge.id)
    const data = cached?.flow.data
    if (
      cached?.source === edge &&
      data?.phase === phase &&
      data.detail === detail &&
      data.rippling === rippling
    ) {
      return cached.flow
    }
    const flow = flowEdge(edge, { phase, detail, rippling })
    cache.edges.set(edge.id, { source: edge, flow })
    return flow
  })
  dropStale(cache.edges, doc.edges)
  return { nodes, edges }
}

function dropStale(cache: Map<string, unknown>, items: readonly { readonly id: string }[]): void {
  if (cache.size === items.length) return
  const ids = new Set(items.map(({ id }) => id))
  for (const id of cache.keys()) if (!ids.has(id)) cache.delete(id)
}

function flowNode(node: CanvasNode, blocked: boolean): FlowNode {
  const isRegion = node.type === 'group'
  return {
    id: node.id,
    type: node.type,
    position: { x: node.x, y: node.y },
    style: { width: node.width, height: node.height },
    data: { node, blocked },
    zIndex: isRegion ? 0 : 1,
    connectable: !isRegion,
    ariaLabel: nodeTitle(node),
    focusable: true,
    selectable: true,
    draggable: true,
  }
}

function flowEdge(edge: CanvasEdge, state: Pick<FlowEdgeData, 'phase' | 'detail' | 'rippling'>): FlowEdge {
  return {
    id: edge.id,
    type: 'devev',
    source: edge.fromNode,
    target: edge.toNode,
    sourceHandle: `s-${edge.fromSide ?? 'right'}`,
    targetHandle: `t-${edge.toSide ?? 'left'}`,
    markerStart: arrow(edge.fromEnd),
    markerEnd: arrow(edge.toEnd),
    data: { edge: { ...edge, devev: { ...edge.devev, kind: state.phase } }, ...state },
    zIndex: 2,
  }
}

function arrow(end: CanvasEdge['toEnd']): { readonly type: 'arrowclosed' } | undefined {
  return end === 'arrow' ? { type: 'arrowclosed' } : undefined
}
