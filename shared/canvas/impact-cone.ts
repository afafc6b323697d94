import type { BlockReason } from '../ipc/records/factory.ts'
import type { ExecutionGraph } from './execution-graph.ts'
import { roleOfNode } from './kinds.ts'
import { byCodeUnits } from './text-order.ts'
import type { CanvasDoc, CanvasEdge, CanvasNode } from './types.ts'

/** Everything that stands still because of one stoppage, from its sources (the apexes) down. */
export interface ImpactCone {
  readonly rootId: string
  /** Why the nodes right behind the apexes are blocked. */
  readonly seedReasons: readonly BlockReason[]
  readonly nodeIds: ReadonlySet<string>
  readonly edgeIds: ReadonlySet<string>
  /** Agents just outside, joined to the cone by any edge. */
  readonly attentionLeadIds: ReadonlySet<string>
  /** From a node of the cone up to an apex. */
  readonly pathToSeed: (nodeId: string) => readonly string[]
}

export const impactCone = (doc: CanvasDoc, graph: ExecutionGraph, rootId: string): ImpactCone =>
  coneIn(stoppageFlow(doc, graph), rootId)

/** A document's edges as the stoppages run along them. It is the same for every cone of one graph. */
export interface StoppageFlow {
  readonly doc: CanvasDoc
  readonly graph: ExecutionGraph
  readonly nodes: ReadonlyMap<string, CanvasNode>
  readonly generatingOut: ReadonlyMap<string, readonly CanvasEdge[]>
  readonly blockedOut: ReadonlyMap<string, readonly CanvasEdge[]>
  readonly blockedIn: ReadonlyMap<string, readonly CanvasEdge[]>
}

export function stoppageFlow(doc: CanvasDoc, graph: ExecutionGraph): StoppageFlow {
  const generating = doc.edges.filter(({ id }) => graph.edgeEvalById.get(id)?.generates)
  const blocked = doc.edges.filter(({ id }) => graph.blockedEdgeIds.has(id))
  return {
    doc,
    graph,
    nodes: new Map(doc.nodes.map((node) => [node.id, node])),
    generatingOut: Map.groupBy(generating, ({ fromNode }) => fromNode),
    blockedOut: Map.groupBy(blocked, ({ fromNode }) => fromNode),
    blockedIn: Map.groupBy(blocked, ({ toNode }) => toNode),
  }
}

export function coneIn(flow: StoppageFlow, rootId: string): ImpactCone {
  const apexes = apexesOf(flow, rootId)
  const { nodeIds, edgeIds } = reachedFrom(flow, apexes)
  return {
    rootId,
    seedReasons: seedReasonsOf(flow, apexes, nodeIds),
    nodeIds,
    edgeIds,
    attentionLeadIds: attentionLeadsOf(flow, nodeIds),
    pathToSeed: pathFinder(flow, apexes, nodeIds),
  }
}

function apexesOf({ graph, nodes, generatingOut, blockedIn }: StoppageFlow, rootId: string): Set<string> {
  const apexes = new Set<string>()
  if (!nodes.has(rootId)) return apexes
  if (graph.seedNodeIds.has(rootId) || generatingOut.has(rootId)) apexes.add(rootId)
  if (!graph.blocked.has(rootId)) return apexes

  const visited = new Set<string>()
  const stack = [rootId]
  while (stack.length > 0) {
    const id = stack.pop()!
    if (visited.has(id)) continue
    visited.add(id)
    if (graph.seedNodeIds.has(id)) apexes.add(id)
    const sources = blockedIn.get(id)
    if (sources !== undefined) {
      for (const { fromNode } of sources) if (!visited.has(fromNode)) stack.push(fromNode)
      continue
    }
    // The graph may be older or newer than the document, and name edges that the document lacks.
    for (const source of reasonSources(graph, id)) if (nodes.has(source)) apexes.add(source)
    if (apexes.size === 0) apexes.add(id)
  }
  return apexes
}

/** Downstream from the apexes, along edges into nodes that are stopped or in the cone already. */
function reachedFrom({ graph, generatingOut, blockedOut }: StoppageFlow, apexes: ReadonlySet<string>) {
  const nodeIds = new Set(apexes)
  const edgeIds = new Set<string>()
  const stack = [...apexes]
  while (stack.length > 0) {
    const id = stack.pop()!
    const stopping = (generatingOut.get(id) ?? []).filter(
      ({ toNode }) => graph.blocked.has(toNode) || nodeIds.has(toNode),
    )
    for (const edge of [...(blockedOut.get(id) ?? []), ...stopping]) {
      edgeIds.add(edge.id)
      if (nodeIds.has(edge.toNode)) continue
      nodeIds.add(edge.toNode)
      stack.push(edge.toNode)
    }
  }
  return { nodeIds, edgeIds }
}

function seedReasonsOf(
  { graph, blockedIn }: StoppageFlow,
  apexes: ReadonlySet<string>,
  nodeIds: ReadonlySet<string>,
): readonly BlockReason[] {
  const reasons = new Map<string, BlockReason>()
  for (const id of nodeIds) {
    if (!graph.blocked.has(id)) continue
    const isBehindSeed = (blockedIn.get(id) ?? []).some(
      ({ fromNode }) => apexes.has(fromNode) && graph.seedNodeIds.has(fromNode),
    )
    for (const reason of graph.reasonsByNodeId.get(id) ?? []) {
      if (reason.kind === 'edge' ? apexes.has(reason.fromNodeId) : isBehindSeed) {
        reasons.set(reasonKey(reason), reason)
      }
    }
  }
  return sortReasons([...reasons.values()])
}

function attentionLeadsOf({ doc, nodes }: StoppageFlow, nodeIds: ReadonlySet<string>): ReadonlySet<string> {
  const leads = new Set<string>()
  for (const { fromNode, toNode } of doc.edges) {
    if (nodeIds.has(fromNode) === nodeIds.has(toNode)) continue
    const lead = nodes.get(nodeIds.has(fromNode) ? toNode : fromNode)
    if (lead !== undefined && roleOfNode(lead) === 'actor') leads.add(lead.id)
  }
  return leads
}

function pathFinder(
  { graph, blockedIn }: StoppageFlow,
  apexes: ReadonlySet<string>,
  nodeIds: ReadonlySet<string>,
): ImpactCone['pathToSeed'] {
  const upstreamOf = (id: string): readonly string[] =>
    blockedIn
      .get(id)
      ?.toSorted((a, b) => byCodeUnits(a.id, b.id))
      .map(({ fromNode }) => fromNode) ?? reasonSources(graph, id).filter((source) => apexes.has(source))

  const search = (start: string): readonly string[] => {
    if (!nodeIds.has(start)) return []
    if (apexes.has(start)) return [start]
    const cameFrom = new Map<string, string | undefined>([[start, undefined]])
    // A map can grow while it is walked: its keys are the queue.
    for (const id of cameFrom.keys()) {
      for (const source of upstreamOf(id)) {
        if (cameFrom.has(source)) continue
        cameFrom.set(source, id)
        if (apexes.has(source)) return wayTo(source, cameFrom)
      }
    }
    return [start]
  }

  const found = new Map<string, readonly string[]>()
  return (id) => {
    const path = found.get(id) ?? search(id)
    found.set(id, path)
    return path
  }
}

function wayTo(apex: string, cameFrom: ReadonlyMap<string, string | undefined>): readonly string[] {
  const path: string[] = []
  for (let id: string | undefined = apex; id !== undefined; id = cameFrom.get(id)) path.unshift(id)
  return path
}

/** The nodes that the edge reasons of a blocked node name. */
const reasonSources = (graph: ExecutionGraph, id: string): readonly string[] =>
  sortReasons(graph.reasonsByNodeId.get(id) ?? []).flatMap((reason) =>
    reason.kind === 'edge' ? [reason.fromNodeId] : [],
  )

export const reasonKey = (reason: BlockReason): string =>
  reason.kind === 'edge' ? `edge:${reason.edgeId}` : `seed:${reason.detail}`

/** Edge reasons by the id of the edge, then the others by their detail: the order of their keys. */
export const sortReasons = (reasons: readonly BlockReason[]): readonly BlockReason[] =>
  reasons.toSorted((a, b) => byCodeUnits(reasonKey(a), reasonKey(b)))
