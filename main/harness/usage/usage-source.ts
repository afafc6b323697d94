import type { UsageSnapshot } from '../../../shared/ipc/records/usage.ts'

/** One place where the usage of provider accounts can be read. None of its operations rejects. */
export interface UsageSource {
  readonly id: string
  readonly detect: () => Promise<boolean>
  readonly fetch: () => Promise<UsageSnapshot>
  /** Takes longer and knows more. */
  readonly enrich?: () => Promise<UsageSnapshot | undefined>
}

export const hasQuotas = ({ snapshots }: { readonly snapshots: readonly UsageSnapshot[] }): boolean =>
  snapshots.some(({ ok, quotas }) => ok && quotas.length > 0)
