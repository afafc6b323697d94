/*
 * Thins out the quotas where codexbar and another source report the same provider. The providers
 * with a plan are first gathered over all snapshots, one set for each side, and then each quota is
 * held against the set of the other side. Snapshots keep their number and order, even when left
 * without quotas.
 */
import type { ProviderQuota, UsageSnapshot } from '../../../shared/ipc/records/usage.ts'
import { CODEXBAR } from './codexbar.ts'

/** Of two readings of one provider the one that knows its plan counts, and of two such the tool's own. */
export function preferNativeUsageSnapshots(snapshots: readonly UsageSnapshot[]): readonly UsageSnapshot[] {
  const withPlans = (isWanted: (snapshot: UsageSnapshot) => boolean) =>
    new Set(
      snapshots
        .filter((snapshot) => snapshot.ok && isWanted(snapshot))
        .flatMap(({ quotas }) => quotas.filter(hasPlan).map(providerOf)),
    )
  const native = withPlans(({ source }) => source !== CODEXBAR)
  const codexbar = withPlans(({ source }) => source === CODEXBAR)
  return snapshots.map((snapshot) => {
    if (!snapshot.ok || snapshot.quotas.length === 0) return snapshot
    // If neither side has a plan for a provider, both quotas stay.
    const counts = (quota: ProviderQuota) =>
      snapshot.source === CODEXBAR
        ? !native.has(providerOf(quota))
        : hasPlan(quota) || !codexbar.has(providerOf(quota))
    return { ...snapshot, quotas: snapshot.quotas.filter(counts) }
  })
}

const hasPlan = ({ status, windows }: ProviderQuota) => status === 'ok' && windows.length > 0
const providerOf = ({ provider }: ProviderQuota) => provider.toLowerCase()
