/**
 * Declares a usage reading as a nest: the state holds snapshots, a snapshot the quotas of its
 * source, a quota its windows, and a window perhaps a pace. Failure has a place on three levels,
 * lastError on the state, ok on the snapshot and status on the quota, so a quota can be in error
 * inside a snapshot whose ok is true.
 */
export interface UsageState {
  readonly snapshots: readonly UsageSnapshot[]
  /** The snapshots are an earlier reading that the latest refresh could not replace. */
  readonly stale?: boolean
  readonly lastLiveAt?: string
  readonly lastError?: string
}

export interface UsageSnapshot {
  readonly source: string
  readonly fetchedAt: string
  readonly ok: boolean
  /**
   * The type does not tie this to ok, so it stays possibly undefined even after ok was found to be
   * false.
   */
  readonly reason?: 'cli-missing' | 'cli-error' | 'parse-error' | 'source-missing'
  readonly error?: string
  readonly quotas: readonly ProviderQuota[]
}

export interface ProviderQuota {
  readonly provider: string
  readonly source: string
  readonly status: 'ok' | 'error'
  readonly account?: string
  readonly plan?: string
  readonly windows: readonly UsageWindow[]
  readonly creditsRemaining?: number
  readonly extras?: { readonly [name: string]: unknown }
  readonly error?: string
  readonly updatedAt: string
}

export interface UsageWindow {
  readonly label: 'primary' | 'secondary' | 'tertiary' | 'extra'
  readonly id?: string
  readonly title?: string
  readonly usedPercent: number
  readonly windowMinutes?: number
  readonly resetsAt?: string
  readonly resetDescription?: string
  readonly pace?: UsagePace
}

export interface UsagePace {
  readonly stage: string
  readonly deltaPercent: number
  readonly expectedUsedPercent?: number
  readonly willLastToReset?: boolean
  readonly summary?: string
}
