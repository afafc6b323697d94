/*
 * Matches the deployment receipts in the status document with the Remotes registered now. A
 * receipt whose endpoint is still the registered one is active; the others become sentences that
 * say why they no longer hold. Age is a separate question, answered by isStale, so an active
 * receipt can still be stale.
 */
import type { RemoteHostObservation } from '../host-check.ts'
import type { StationDeployRecord, StationStatusDocument } from '../../station/index.ts'

const STATION_DEPLOYMENT_STALE_AFTER_MS = 24 * 60 * 60 * 1000

export interface Deployments {
  /** By host id. Only of machines that are still where the receipt says. */
  readonly active: ReadonlyMap<string, StationDeployRecord>
  /** What is wrong with the others. */
  readonly outdated: readonly string[]
}

export function sortDeployments(
  { deployments = {} }: StationStatusDocument,
  remotes: readonly RemoteHostObservation[],
): Deployments {
  const endpoints = new Map(remotes.map(({ hostId, endpoint }) => [hostId, endpoint]))
  const receipts = Object.values(deployments).toSorted((a, b) => a.hostId.localeCompare(b.hostId))
  // An unregistered host yields undefined here, which differs from the receipt's endpoint, so one
  // comparison covers both reasons.
  const isActive = ({ hostId, endpoint }: StationDeployRecord) => endpoints.get(hostId) === endpoint
  return {
    active: new Map(receipts.filter(isActive).map((receipt) => [receipt.hostId, receipt])),
    outdated: receipts
      .filter((receipt) => !isActive(receipt))
      .map(({ hostId }) => {
        const why = endpoints.has(hostId) ? 'registered endpoint changed' : 'host no longer registered'
        return `Remote ${hostId}: stale deployment receipt (${why})`
      }),
  }
}

/** Whether nobody has seen the machine since, or the time makes no sense. */
export function isStale({ lastSeen }: StationDeployRecord, now = Date.now()): boolean {
  // A receipt that carries no sighting is not called stale, as there is no time to measure.
  if (lastSeen === undefined) return false
  const age = now - Date.parse(lastSeen)
  // Written as a negation so that an unreadable date, whose age is NaN, fails both comparisons and
  // counts as stale, like a time in the future. After 25 hours the age is 90,000,000 ms, over the
  // limit of 86,400,000.
  return !(age >= 0 && age <= STATION_DEPLOYMENT_STALE_AFTER_MS)
}

export function deploymentTexts({ active, outdated }: Deployments) {
  // On equal times the earlier entry stays, which is the host id that sorts first.
  const latest = [...active.values()].reduce<StationDeployRecord | undefined>(
    (last, next) => (last && last.at >= next.at ? last : next),
    undefined,
  )
  // Without an active receipt the lastDeploy entries are missing altogether, not empty.
  return {
    deploymentCount: String(active.size),
    staleDeploymentCount: String(outdated.length),
    ...(latest && {
      lastDeployHostId: latest.hostId,
      lastDeployOk: String(latest.ok),
      lastDeployOutcome: latest.outcome,
      lastDeployPackageState: latest.packageState,
      lastDeployRole: latest.role,
      lastDeployVersion: latest.version,
      lastDeployAt: latest.at,
      lastDeployLastSeen: latest.lastSeen ?? '',
    }),
  }
}
