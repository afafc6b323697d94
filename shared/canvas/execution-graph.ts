/*
 * Evaluates the edges of a canvas and works out which agents stand still and for what reasons.
 * Flagged agents are entered first, then edges in document order, and the sets and reason lists
 * keep that order. Both steps go through one inner function, which keeps blocked nodes, blocked
 * edges and reasons in step. It is a single pass: a node that gets blocked is not fed back into
 * the evaluation of other edges.
 */
import type { BlockReason } from '../ipc/records/factory.ts'
import { evaluateEdge } from './edge-criteria.ts'
import type { EdgeEvaluation, ExecutionGraphContext } from './edge-criteria.ts'
import { resolveSpec, roleOfNode } from './kinds.ts'
import { cardTitle } from './node-title.ts'
import type { CanvasDoc, CanvasNode, EdgePhase } from './types.ts'

/** What flows and what stands still on a canvas at this moment. */
export interface ExecutionGraph {
  /**
   * Covers all edges of the document, so an edge can have the phase "blocks" here and still be
   * absent from blockedEdgeIds, when its target is no agent.
   */
  readonly phaseByEdgeId: ReadonlyMap<string, EdgePhase>
  readonly detailByEdgeId: ReadonlyMap<string, string>
  readonly edgeEvalById: ReadonlyMap<string, EdgeEvaluation>
  /** Nodes in the order in which they were first blocked: the flagged ones, then those behind edges. */
  readonly blocked: ReadonlySet<string>
  readonly blockedEdgeIds: ReadonlySet<string>
  /**
   * Has the same keys as blocked, and no list is empty.
   */
  readonly reasonsByNodeId: ReadonlyMap<string, readonly BlockReason[]>
  /** Agents that carry the blocker flag themselves. */
  readonly seedNodeIds: ReadonlySet<string>
}

export function deriveExecutionGraph(doc: CanvasDoc, context: ExecutionGraphContext): ExecutionGraph {
  const nodes = new Map(doc.nodes.map((node) => [node.id, node]))
  const phaseByEdgeId = new Map<string, EdgePhase>()
  const detailByEdgeId = new Map<string, string>()
  const edgeEvalById = new Map<string, EdgeEvaluation>()
  const blocked = new Set<string>()
  const blockedEdgeIds = new Set<string>()
  const reasonsByNodeId = new Map<string, BlockReason[]>()

  // The one place that writes the three stoppage collections. A target that is missing from the
  // document or is no actor is dropped before anything is recorded.
  const block = (nodeId: string, reason: BlockReason) => {
    if (!isBlockableNode(nodes.get(nodeId))) return
    blocked.add(nodeId)
    if (reason.kind === 'edge') blockedEdgeIds.add(reason.edgeId)
    const reasons = reasonsByNodeId.get(nodeId)
    if (reasons === undefined) reasonsByNodeId.set(nodeId, [reason])
    else reasons.push(reason)
  }

  const seedNodeIds = manualSeedIds(doc)
  for (const id of seedNodeIds) {
    // The lookup cannot fail, because the seed ids were taken from the nodes of this same
    // document.
    block(id, { kind: 'seed', detail: `blocker flag on ${cardTitle(nodes.get(id)!)}` })
  }
  for (const edge of doc.edges) {
    const evaluation = evaluateEdge(edge, nodes.get(edge.fromNode), nodes.get(edge.toNode), context)
    const { phase, detail, generates } = evaluation
    edgeEvalById.set(edge.id, evaluation)
    phaseByEdgeId.set(edge.id, phase)
    detailByEdgeId.set(edge.id, detail)
    if (generates) {
      block(edge.toNode, { kind: 'edge', edgeId: edge.id, fromNodeId: edge.fromNode, detail })
    }
  }

  return {
    phaseByEdgeId,
    detailByEdgeId,
    edgeEvalById,
    blocked,
    blockedEdgeIds,
    reasonsByNodeId,
    seedNodeIds,
  }
}

export const manualSeedIds = (doc: CanvasDoc): ReadonlySet<string> =>
  new Set(doc.nodes.filter((node) => hasBlockerFlag(node) && isBlockableNode(node)).map(({ id }) => id))

/**
 * Looks at the flag alone, so it is true for a flagged note as well; manualSeedIds adds the check
 * for agents.
 */
export const hasBlockerFlag = (node: CanvasNode): boolean => node.devev?.flags?.includes('blocker') ?? false

/** Only agents can be stopped. */
export const isBlockableNode = (node: CanvasNode | undefined): boolean =>
  node !== undefined && roleOfNode(node) === 'actor'

/** No caller yet: for whoever knows the kind of a card, but has not the card. */
export const seatMayBeBlocked = (seat: { readonly isGroup: boolean; readonly kind?: string }): boolean =>
  resolveSpec(seat)._tag === 'Actor'
