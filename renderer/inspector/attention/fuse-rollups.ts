import { countBySeverity, SEVERITY_RANK } from '../../../shared/canvas/region-rollups.ts'
import type { MemberStatus, RegionRollup } from '../../../shared/ipc/records/factory.ts'

/** How far the main process's word on a node counts. It looks at the saved document. */
interface Trust {
  /** The node has not changed since, nor has its agent left. */
  readonly isCurrent: (nodeId: string) => boolean
  /** The page has never shown it. Of all others it knows itself whether they are there, and in which region. */
  readonly isNew: (nodeId: string) => boolean
}

/**
 * The page knows the newest document, the main process more of the agents: of what both tell of a node the worse
 * counts.
 */
export function fuseRegionRollups(
  client: readonly RegionRollup[],
  live: readonly RegionRollup[],
  trust: Trust,
): readonly RegionRollup[] {
  const byRegion = new Map(live.map((rollup) => [rollup.regionId, rollup]))
  const fused = client.map((own) => {
    const other = byRegion.get(own.regionId)
    return other ? fuse(own, other, trust) : own
  })
  return [...fused, ...live.filter(({ regionId }) => trust.isNew(regionId))]
}

function fuse(own: RegionRollup, other: RegionRollup, { isCurrent, isNew }: Trust): RegionRollup {
  const byNode = new Map(other.members.map((member) => [member.nodeId, member]))
  const worse = (member: MemberStatus): MemberStatus => {
    const seen = byNode.get(member.nodeId)
    const isWorse = seen && SEVERITY_RANK[seen.severity] < SEVERITY_RANK[member.severity]
    return isWorse && isCurrent(member.nodeId) ? seen : member
  }
  const members = [...own.members.map(worse), ...other.members.filter(({ nodeId }) => isNew(nodeId))].sort(
    (a, b) => SEVERITY_RANK[a.severity] - SEVERITY_RANK[b.severity] || a.label.localeCompare(b.label),
  )
  return {
    regionId: own.regionId,
    label: own.label || other.label,
    severity: members[0]?.severity ?? 'idle',
    counts: countBySeverity(members),
    members,
  }
}
