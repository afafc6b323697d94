/*
 * Ranks the nodes that hold other nodes up and words each one for display. One flow is computed
 * from the document and the execution graph; the sources found in it each get a cone, and the
 * count, leads and clearing advice are derived from that cone and the node's waiting items. The
 * formatter later renders one such entry, with lead titles and occupancy supplied by its caller.
 * No state is kept between calls.
 */
import { oneLine } from '../one-line.ts'
import { taskBrief } from '../work/item-text.ts'
import { isAttentionState } from '../work/task-states.ts'
import type { Task } from '../work/types.ts'
import { workItemsOn } from './edge-criteria.ts'
import { hasBlockerFlag } from './execution-graph.ts'
import type { ExecutionGraph } from './execution-graph.ts'
import { coneIn, stoppageFlow } from './impact-cone.ts'
import type { ImpactCone, StoppageFlow } from './impact-cone.ts'
import { nodeKind } from './kinds.ts'
import { titleOf } from './node-title.ts'
import { byCodeUnits } from './text-order.ts'
import type { CanvasDoc, CanvasNode } from './types.ts'

export interface RankedStoppage {
  readonly seedNodeId: string
  readonly seedBrief: string
  /** How many nodes it holds up, itself included. */
  readonly stops: number
  /**
   * Sorted by id in code units, and the formatted line lists the leads in this order, not by
   * title.
   */
  readonly attentionLeadIds: readonly string[]
  /** What would clear it. */
  readonly clearAction: string
  readonly cone: ImpactCone
}

/** Every source of stoppage, the one that stops most first. */
export function rankStoppageSeeds(doc: CanvasDoc, graph: ExecutionGraph): readonly RankedStoppage[] {
  const flow = stoppageFlow(doc, graph)
  // Equal counts fall back to the node id, which keeps the order stable: c, a and b stopping 4, 2
  // and 4 come out as b, c, a.
  return sourcesIn(flow)
    .map((node): RankedStoppage => {
      const cone = coneIn(flow, node.id)
      return {
        seedNodeId: node.id,
        seedBrief: seedBriefOf(node, graph.seedNodeIds.has(node.id)),
        stops: cone.nodeIds.size,
        attentionLeadIds: [...cone.attentionLeadIds].sort(byCodeUnits),
        clearAction: clearActionOf(node, cone),
        cone,
      }
    })
    .sort((a, b) => b.stops - a.stops || byCodeUnits(a.seedNodeId, b.seedNodeId))
}

/** No caller yet: for a page that marks what holds others up, without saying how much. */
export const collectStoppageSeedIds = (doc: CanvasDoc, graph: ExecutionGraph): readonly string[] =>
  sourcesIn(stoppageFlow(doc, graph)).map(({ id }) => id)

/**
 * Either test is enough. Filtering the document's nodes gives a node that passes both only one
 * entry, and drops a seed id that has no node.
 */
const sourcesIn = ({ doc, graph, generatingOut }: StoppageFlow): readonly CanvasNode[] =>
  doc.nodes.filter(({ id }) => graph.seedNodeIds.has(id) || generatingOut.has(id))

export function seedBriefOf(node: CanvasNode, isManualSeed: boolean): string {
  const waiting = waitingItemsOn(node)
  // The kind is tested before any blocker flag, so a flagged requests node still reads "1
  // request", and a seed with nothing waiting reads "0 requests".
  if (nodeKind(node) === 'requests') return counted(waiting.length, 'request')
  if (nodeKind(node) === 'task') return counted(waiting.length, 'task')
  return isManualSeed || hasBlockerFlag(node) ? 'blocker' : titleOf(node, node.id)
}

export function clearActionOf(node: CanvasNode, cone: ImpactCone): string {
  // Only the first waiting item is named, even when the brief counts several.
  const waiting = waitingItemsOn(node)[0]
  if (waiting !== undefined) {
    return `${nodeKind(node) === 'requests' ? 'resolve' : 'settle'}: ${oneLine(taskBrief(waiting))}`
  }
  // An empty detail falls through to the fallback text just as a missing one does.
  return `clear: ${cone.seedReasons[0]?.detail || (hasBlockerFlag(node) ? 'blocker flag' : 'stoppage')}`
}

/** The items that hold an agent up until a human has dealt with them. */
const waitingItemsOn = (node: CanvasNode): readonly Task[] =>
  workItemsOn(node).filter(({ state, claimedBy }) =>
    nodeKind(node) === 'requests'
      ? state === 'input-required'
      : isAttentionState(state) && claimedBy !== undefined,
  )

type LeadStaffing = 'unknown' | 'unstaffed' | 'staffed'

export function leadStaffing(
  nodeId: string,
  occupancyByNodeId: ReadonlyMap<string, string> | undefined,
): LeadStaffing {
  const occupancy = occupancyByNodeId?.get(nodeId)
  // No map and no entry for the node both end here, and the formatted line leaves such a lead
  // unmarked.
  if (occupancy === undefined) return 'unknown'
  return occupancy === 'empty' || occupancy === 'gone' ? 'unstaffed' : 'staffed'
}

/** For instance "2 tasks · stops 4 · leads: Reviewer, Scout (unstaffed)". */
export function formatRankedStoppageLine(
  { seedBrief, stops, attentionLeadIds }: RankedStoppage,
  options: {
    readonly titleOf: (nodeId: string) => string
    readonly occupancyByNodeId?: ReadonlyMap<string, string>
  },
): string {
  const leads = attentionLeadIds.map((id) => {
    const isUnstaffed = leadStaffing(id, options.occupancyByNodeId) === 'unstaffed'
    return options.titleOf(id) + (isUnstaffed ? ' (unstaffed)' : '')
  })
  const line = `${seedBrief} · stops ${stops}`
  return leads.length === 0 ? line : `${line} · leads: ${leads.join(', ')}`
}

const counted = (count: number, noun: string): string => `${count} ${noun}${count === 1 ? '' : 's'}`
