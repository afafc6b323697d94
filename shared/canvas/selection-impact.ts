/*
 * Works out what a selected node has to do with a stoppage, and puts it into labels, style classes
 * and lines of text. The graph comes from the kernel's snapshot if there is one, or else is
 * derived from the document. The impact cone computed over that graph feeds both the highlighting
 * of nodes and edges and the path from a waiting node to its source.
 */
import type { BlockReason, ExecutionSnapshot } from '../ipc/records/factory.ts'
import type { EdgeEvaluation, ExecutionGraphContext } from './edge-criteria.ts'
import { deriveExecutionGraph, manualSeedIds } from './execution-graph.ts'
import type { ExecutionGraph } from './execution-graph.ts'
import { impactCone } from './impact-cone.ts'
import type { ImpactCone } from './impact-cone.ts'
import { cardTitle } from './node-title.ts'
import { ownValue } from './own-value.ts'
import type { CanvasDoc } from './types.ts'

/** What the selected node holds up, or is held up by. */
export interface SelectionImpact {
  readonly active: boolean
  readonly cone: ImpactCone
  readonly seedLabel: string
}

export function selectionImpact(
  doc: CanvasDoc,
  rootNodeId: string,
  execution: ExecutionSnapshot | undefined,
  context: ExecutionGraphContext,
): SelectionImpact {
  // An empty id means that nothing is selected, so no graph is built.
  if (rootNodeId === '') return { active: false, cone: EMPTY_CONE, seedLabel: '' }
  const cone = impactCone(doc, executionGraphForImpact(doc, execution, context), rootNodeId)
  if (cone.nodeIds.size === 0) return { active: false, cone, seedLabel: '' }

  // Only the first reason is spelled out. Four nodes with three reasons, the first being "tests
  // fail", read "4 in cone · tests fail · +2".
  const [first, ...others] = cone.seedReasons
  const primary = first === undefined ? 'stoppage' : phraseOf(first)
  const more = others.length === 0 ? '' : ` · +${others.length}`
  return { active: true, cone, seedLabel: `${cone.nodeIds.size} in cone · ${primary}${more}` }
}

const EMPTY_CONE: ImpactCone = {
  rootId: '',
  seedReasons: [],
  nodeIds: new Set(),
  edgeIds: new Set(),
  attentionLeadIds: new Set(),
  pathToSeed: () => [],
}

/** The kernel's latest evaluation, laid over a document that may be newer. */
export function executionGraphForImpact(
  doc: CanvasDoc,
  execution: ExecutionSnapshot | undefined,
  context: ExecutionGraphContext,
): ExecutionGraph {
  if (execution === undefined) return deriveExecutionGraph(doc, context)
  // Goes by the document's edges: one drawn since the snapshot merely relates, and one deleted
  // since drops out.
  const edgeEvalById = new Map(
    doc.edges.map(({ id }): [string, EdgeEvaluation] => {
      const phase = ownValue(execution.phaseByEdgeId, id) ?? 'relates'
      const detail = ownValue(execution.detailByEdgeId, id) ?? ''
      return [id, { phase, detail, generates: phase === 'blocks' }]
    }),
  )
  // Blocked nodes and reasons are the snapshot's own and may name nodes that are gone. Seeds are
  // read from the document, so a newly flagged node can be a seed before the kernel has it as
  // blocked.
  return {
    phaseByEdgeId: new Map(Array.from(edgeEvalById, ([id, { phase }]) => [id, phase])),
    detailByEdgeId: new Map(Array.from(edgeEvalById, ([id, { detail }]) => [id, detail])),
    edgeEvalById,
    blocked: new Set(execution.blocked),
    blockedEdgeIds: new Set(execution.blockedEdgeIds),
    reasonsByNodeId: new Map(Object.entries(execution.reasonsByNodeId)),
    seedNodeIds: manualSeedIds(doc),
  }
}

/**
 * The root carries both classes. A lead is marked only if it lies outside the cone.
 */
export function nodeImpactClass(active: boolean, cone: ImpactCone, nodeId: string): string | undefined {
  if (!active) return undefined
  if (cone.nodeIds.has(nodeId)) return nodeId === cone.rootId ? 'impact-in impact-root' : 'impact-in'
  return cone.attentionLeadIds.has(nodeId) ? 'impact-lead' : undefined
}

export const edgeImpactClass = (active: boolean, cone: ImpactCone, edgeId: string) =>
  edgeImpactRole(active, cone, edgeId) && 'impact-edge-in'

export const edgeImpactRole = (active: boolean, cone: ImpactCone, edgeId: string) =>
  active && cone.edgeIds.has(edgeId) ? 'in' : undefined

/** What one node waits for, step by step up to the source. */
export interface WaitingOnPath {
  readonly nodeId: string
  readonly hops: readonly WaitingOnHop[]
  readonly seedNodeId?: string
}

interface WaitingOnHop {
  readonly nodeId: string
  readonly reasons: readonly BlockReason[]
  readonly role: 'blocked' | 'seed' | 'generator' | 'apex'
}

/**
 * The path starts at the asked node and its last entry is the source. An empty path means that
 * there is nothing to wait for, and then no seed is named.
 */
export function waitingOnPath(doc: CanvasDoc, graph: ExecutionGraph, nodeId: string): WaitingOnPath {
  const path = impactCone(doc, graph, nodeId).pathToSeed(nodeId)
  const seedNodeId = path.at(-1)
  if (seedNodeId === undefined) return { nodeId, hops: [] }

  const isGenerator = doc.edges.some(
    ({ id, fromNode }) => fromNode === seedNodeId && graph.edgeEvalById.get(id)?.generates,
  )
  // A manual seed counts as such even if it also has a generating edge; an apex is neither.
  const sourceRole = graph.seedNodeIds.has(seedNodeId) ? 'seed' : isGenerator ? 'generator' : 'apex'
  // On a path a, b, c the first two are "blocked" and only c gets the role of the source.
  const hops = path.map((id, index): WaitingOnHop => ({
    nodeId: id,
    reasons: graph.reasonsByNodeId.get(id) ?? [],
    role: index < path.length - 1 ? 'blocked' : sourceRole,
  }))
  return { nodeId, hops, seedNodeId }
}

export function formatWaitingOnLines({ hops }: WaitingOnPath, doc: CanvasDoc): readonly string[] {
  const nodes = new Map(doc.nodes.map((node) => [node.id, node]))
  return hops.map(({ nodeId, reasons, role }) => {
    const node = nodes.get(nodeId)
    const title = node ? cardTitle(node) : nodeId
    // For a seed or an apex the role is shown even where reasons exist. Other hops show their
    // first reason, and a generator falls back to its role only without one.
    if (role === 'seed' || role === 'apex') return `${title} · ${role}`
    if (reasons[0] !== undefined) return `${title} · ${phraseOf(reasons[0])}`
    return role === 'generator' ? `${title} · generator` : title
  })
}

/**
 * An empty detail still needs words, so the kind of the reason stands in.
 */
const phraseOf = ({ kind, detail }: BlockReason): string =>
  detail || (kind === 'edge' ? 'generating edge' : 'manual seed')
