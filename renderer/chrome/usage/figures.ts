/*
 * Holds the pure functions between the usage records and the components that draw them.
 * `visibleQuotas` flattens the snapshots into rows and `rowKey` names each row for React. The
 * others pick the window that matters, choose its tone, and shorten limits, percentages, token
 * counts and accounts to fit. Nothing here keeps state or changes its input.
 */
import type {
  ProviderQuota,
  UsageSnapshot,
  UsageState,
  UsageWindow,
} from '../../../shared/ipc/records/usage.ts'

// What the operator reads of the plans' limits, in words and figures.

export interface UsageRow {
  readonly snapshot: UsageSnapshot
  readonly quota: ProviderQuota
  /** The quota's place in its snapshot. */
  readonly index: number
}

/** A source that could not be read has nothing to show. */
export function visibleQuotas({ snapshots }: UsageState): UsageRow[] {
  return snapshots
    .filter(({ ok }) => ok)
    .flatMap((snapshot) => snapshot.quotas.map((quota, index) => ({ snapshot, quota, index })))
}

/**
 * The index keeps two quotas of one snapshot apart even if provider, source and account agree.
 */
export const rowKey = ({ snapshot, quota, index }: UsageRow): string =>
  [snapshot.source, quota.provider, quota.source, quota.account ?? '', index].join(':')

export function worstWindow({ windows }: ProviderQuota): UsageWindow | undefined {
  // `>=` lets the earlier window win a tie. Without windows the result is undefined.
  return windows.reduce<UsageWindow | undefined>(
    (worst, window) => (worst && worst.usedPercent >= window.usedPercent ? worst : window),
    undefined,
  )
}

export type UsageTone = 'crimson' | 'amber' | 'green'

/**
 * Takes the unrounded value: 84.9 is still amber although it is written as 85%.
 */
export function usageHue(usedPercent: number): UsageTone {
  if (usedPercent >= 85) return 'crimson'
  return usedPercent >= 60 ? 'amber' : 'green'
}

const LONGEST_TITLE = 18
const HOUR = 60
const DAY = 24 * HOUR

/**
 * A short title wins, then the length in minutes, then the label. 300 minutes become 5h, 10,080
 * become 7d, and anything over eight days is called weekly.
 */
export function shortLimit(window: UsageWindow | undefined): string {
  if (!window) return '—'
  const { title, windowMinutes: minutes, label } = window
  if (title && title.length <= LONGEST_TITLE) return title
  if (minutes === undefined) return label
  if (minutes <= HOUR) return `${minutes}m`
  if (minutes <= DAY) return `${Math.round(minutes / HOUR)}h`
  return minutes <= 8 * DAY ? `${Math.round(minutes / DAY)}d` : 'weekly'
}

export const formatPercent = (value: number): string => `${Math.round(value)}%`

/**
 * For the width of a bar only; the text may well say 130%.
 */
export const clampPercent = (value: number): number => Math.min(100, Math.max(0, value))

export function formatTokens(value: number): string {
  if (value >= 1_000_000) return `${(value / 1_000_000).toFixed(1)}M`
  // From 10,000 on the decimal goes: 9,400 is 9.4k and 12,600 is 13k.
  if (value >= 10_000) return `${Math.round(value / 1000)}k`
  return value >= 1000 ? `${(value / 1000).toFixed(1)}k` : `${Math.round(value)}`
}

export interface TokenSummary {
  readonly totalTokens?: number
  readonly costUsd?: number
  readonly note?: string
}

export function tokenSummary(quota: ProviderQuota): TokenSummary {
  return {
    totalTokens: extraNumber(quota, 'totalTokens'),
    costUsd: extraNumber(quota, 'costUsd'),
    note: extraText(quota, 'note'),
  }
}

export function extraNumber({ extras }: ProviderQuota, name: string): number | undefined {
  const value = extras?.[name]
  // The extras are untyped at this point, so a number in a string, NaN or infinity counts as
  // missing.
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

export function extraText({ extras }: ProviderQuota, name: string): string | undefined {
  const value = extras?.[name]
  return typeof value === 'string' ? value : undefined
}

const LONGEST_ACCOUNT = 14

/** Tells apart two accounts of one provider, as far as their names are short. */
export function providerLabel({ provider, account = '' }: ProviderQuota): string {
  // An account without an @ is taken whole; one that begins with it has no name, and the provider
  // stands alone.
  const [name = ''] = account.split('@', 1)
  return name && name.length <= LONGEST_ACCOUNT ? `${provider} · ${name}` : provider
}

/** The provider's plan limits were last read then, in UTC. */
export const minuteOf = (iso: string): string => iso.slice(0, 16).replace('T', ' ')
