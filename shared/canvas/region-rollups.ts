/*
 * Sums up each region of a canvas by the state of its members. The execution graph is derived once
 * for the whole document, then each member is judged from its flags, the graph's reasons and the
 * live activity that the caller supplies. Those sources are sorted into tiers from blocked down to
 * parked, and the highest filled tier gives the severity. The sorted members then give the region
 * its own severity and counts.
 */
import type { BlockReason, MemberSeverity, MemberStatus, RegionRollup } from '../ipc/records/factory.ts'
import type { ExecutionGraphContext } from './edge-criteria.ts'
import { deriveExecutionGraph } from './execution-graph.ts'
import type { ExecutionGraph } from './execution-graph.ts'
import { nodeKind, resolveSpec } from './kinds.ts'
import { displayTitle } from './node-title.ts'
import { groupMembers, isGroup } from './regions.ts'
import type { CanvasDoc, CanvasNode, GroupNode } from './types.ts'

export interface AgentActivity {
  readonly sessionLive?: boolean
  readonly permissionPending?: boolean
}

/** What the live terminal or pane of a node shows. */
export interface WorkSurfaceStatus {
  readonly session: 'running' | 'exited'
  readonly harness: 'idle' | 'working' | 'blocked' | 'attention' | 'unknown'
  readonly source: 'herdr' | 'native'
}

/**
 * Keyed by the name of the agent entity, so nodes that stand for the same agent share one entry;
 * the terminal status goes by node id instead.
 */
type ActivityByAgentKey = ReadonlyMap<string, AgentActivity>
type StatusByNodeId = ReadonlyMap<string, WorkSurfaceStatus>

export interface RegionRollupInput extends ExecutionGraphContext {
  readonly doc: CanvasDoc
  readonly agentActivity?: ActivityByAgentKey
  readonly terminalStatusByNodeId?: StatusByNodeId
}

/** What is known of the members of regions beyond the canvas. */
export type MemberActivity = Pick<RegionRollupInput, 'agentActivity' | 'terminalStatusByNodeId'>

/** Each region at a glance: its worst severity, and the members behind it, worst first. */
export function deriveRegionRollups(input: RegionRollupInput): readonly RegionRollup[] {
  // What remains in the context is just what the execution graph needs.
  const { doc, agentActivity, terminalStatusByNodeId, ...context } = input
  const groups = doc.nodes.filter(isGroup)
  if (groups.length === 0) return []

  const graph = deriveExecutionGraph(doc, context)
  const memberIds = groupMembers(doc)
  const nodes = new Map(doc.nodes.map((node) => [node.id, node]))
  return groups.map((group): RegionRollup => {
    // The lookups can't miss: groupMembers makes an entry for every group, if only an empty one,
    // and takes its ids from this same document. Members equal in severity and kind keep document
    // order, as the sort is stable.
    const members = memberIds
      .get(group.id)!
      .map((id) => deriveMember(nodes.get(id)!, graph, agentActivity, terminalStatusByNodeId))
      .sort(
        (a, b) =>
          SEVERITY_RANK[a.severity] - SEVERITY_RANK[b.severity] || kindRank(a.kind) - kindRank(b.kind),
      )
    // The sort has put the worst member first, so its severity is the region's; a region without
    // members is idle.
    return {
      regionId: group.id,
      label: regionLabel(group),
      severity: members[0]?.severity ?? 'idle',
      counts: countBySeverity(members),
      members,
    }
  })
}

/**
 * Lower is worse. The tiers in deriveMember must stay in this same order.
 */
export const SEVERITY_RANK: { readonly [severity in MemberSeverity]: number } = {
  blocked: 0,
  attention: 1,
  working: 2,
  parked: 3,
  idle: 4,
}

export const GRAPH_REASON_RANK: { readonly [kind in BlockReason['kind']]: number } = { edge: 0, seed: 1 }

/** Agents first, then what holds work, then the rest. */
export function kindRank(kind: string): number {
  // Members are never groups, hence the fixed false.
  const { _tag } = resolveSpec({ isGroup: false, kind })
  if (_tag === 'Actor') return 0
  return kind === 'task' || kind === 'requests' ? 1 : 2
}

/** The reasons name every tier that applies, not only the one that gives the severity. */
export function deriveMember(
  node: CanvasNode,
  graph: ExecutionGraph,
  agentActivity?: ActivityByAgentKey,
  terminalStatusByNodeId?: StatusByNodeId,
): MemberStatus {
  const entity = node.devev?.entity
  const flags = node.devev?.flags ?? []
  const activity = entity?.kind === 'agent' && entity.name ? agentActivity?.get(entity.name) : undefined
  const surface = workSurfaceContribution(terminalStatusByNodeId?.get(node.id))
  // A sorted copy, since the graph is shared by all members and regions. Edge reasons come before
  // seeds.
  const graphReasons = (graph.reasonsByNodeId.get(node.id) ?? [])
    .toSorted((a, b) => GRAPH_REASON_RANK[a.kind] - GRAPH_REASON_RANK[b.kind])
    .map(({ kind, detail }) => `${kind}:${detail}`)

  // The reason of a surface is present whenever one of its three booleans is true, which the "!"
  // here and below relies on.
  const blocked = [
    ...(flags.includes('blocker') ? ['flag:blocker'] : []),
    ...graphReasons,
    ...(surface.blocked ? [surface.reason!] : []),
  ]
  const attention = [
    ...(flags.includes('attention') ? ['flag:attention'] : []),
    ...(activity?.permissionPending ? ['permission:pending'] : []),
    ...(surface.attention ? [surface.reason!] : []),
  ]
  const working = surface.working ? [surface.reason!] : []
  const parked = flags.includes('parked') ? ['flag:parked'] : []

  // The order matters twice: the first filled tier gives the severity, and the reasons are listed
  // in this order. A node flagged parked whose terminal is working becomes "working", with the
  // reasons "activity:working" and "flag:parked".
  const tiers: readonly (readonly [MemberSeverity, readonly string[]])[] = [
    ['blocked', blocked],
    ['attention', attention],
    ['working', working],
    ['parked', parked],
  ]
  // The graph has the first word: a node in its blocked set is blocked even if no reason is
  // recorded for it.
  return {
    nodeId: node.id,
    label: displayTitle(node),
    kind: nodeKind(node) ?? 'node',
    severity: graph.blocked.has(node.id)
      ? 'blocked'
      : (tiers.find(([, reasons]) => reasons.length > 0)?.[0] ?? 'idle'),
    reasons: tiers.flatMap(([, reasons]) => reasons),
  }
}

interface SurfaceContribution {
  readonly blocked: boolean
  readonly attention: boolean
  readonly working: boolean
  readonly reason?: string
}

/**
 * Only the harness counts. No status at all is treated like "unknown", and neither that nor "idle"
 * gives a reason, so such a surface leaves the member's severity alone.
 */
export function workSurfaceContribution(status: WorkSurfaceStatus | undefined): SurfaceContribution {
  const harness = status?.harness ?? 'unknown'
  return {
    blocked: harness === 'blocked',
    attention: harness === 'attention',
    working: harness === 'working',
    ...(harness !== 'idle' && harness !== 'unknown' && { reason: `activity:${harness}` }),
  }
}

/**
 * Parked and idle members count in the total only, so the three numbers need not add up to it.
 */
export function countBySeverity(members: readonly MemberStatus[]): RegionRollup['counts'] {
  const count = (severity: MemberSeverity) => members.filter((member) => member.severity === severity).length
  return {
    total: members.length,
    blocked: count('blocked'),
    attention: count('attention'),
    working: count('working'),
  }
}

export const regionLabel = (group: GroupNode): string => group.label?.trim() || 'unnamed region'

/**
 * Keys are lower case because the status is lowered before the lookup. A Map finds no inherited
 * names, so a status such as "constructor" ends as "unknown" like any other that isn't listed.
 */
const HARNESS_OF_HERDR_STATUS = new Map<string, WorkSurfaceStatus['harness']>([
  ['working', 'working'],
  ['blocked', 'blocked'],
  ['done', 'attention'],
  ['idle', 'idle'],
])

/** An agent that is done waits for the operator. */
export const herdrAgentStatusActivity = (status: string): WorkSurfaceStatus => ({
  session: 'running',
  harness: HARNESS_OF_HERDR_STATUS.get(status.toLowerCase()) ?? 'unknown',
  source: 'herdr',
})
