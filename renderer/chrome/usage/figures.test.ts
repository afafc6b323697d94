/*
 * Pins down the rules by which usage figures are chosen, named and rounded, mostly at the values
 * where one form gives way to the next. Two builders make a quota and a window with harmless
 * defaults, so each test states just the fields it is about.
 */
import { expect, test } from 'vitest'
import type { ProviderQuota, UsageWindow } from '../../../shared/ipc/records/usage.ts'
import {
  formatPercent,
  formatTokens,
  providerLabel,
  shortLimit,
  usageHue,
  visibleQuotas,
  worstWindow,
} from './figures.ts'

const quota = (fields: Partial<ProviderQuota> = {}): ProviderQuota => ({
  provider: 'codex',
  source: 'oauth',
  status: 'ok',
  windows: [],
  updatedAt: '',
  ...fields,
})
const window = (fields: Partial<UsageWindow> = {}): UsageWindow => ({
  label: 'secondary',
  usedPercent: 0,
  ...fields,
})

test('a source that failed shows nothing, a provider that failed does', () => {
  const failed = quota({ status: 'error' })
  const snapshot = { source: 'x', fetchedAt: '', ok: true, quotas: [quota(), failed] }
  // The first snapshot holds the same quotas but is not ok, so only the second one's two rows
  // remain, with their indexes counted within that snapshot.
  const rows = visibleQuotas({ snapshots: [{ ...snapshot, ok: false }, snapshot] })
  expect(rows.map((row) => [row.quota.status, row.index])).toEqual([
    ['ok', 0],
    ['error', 1],
  ])
})

test('the fullest window speaks for its provider, of two equal ones the first', () => {
  const windows = [
    window({ usedPercent: 40 }),
    window({ usedPercent: 91 }),
    window({ usedPercent: 91, id: 'b' }),
  ]
  // `toBe` compares identity, which tells the two windows at 91 apart.
  expect(worstWindow(quota({ windows }))).toBe(windows[1])
  expect(worstWindow(quota())).toBeUndefined()
})

test('the colour follows the exact value, the text the rounded one', () => {
  // 59.6 stays green although its text says 60%.
  expect([59.6, 60, 84.9, 85].map(usageHue)).toEqual(['green', 'amber', 'amber', 'crimson'])
  expect([59.6, 130, -5].map(formatPercent)).toEqual(['60%', '130%', '-5%'])
})

// 2160 minutes are a day and a half, which rounds up to 2d. A title of 19 characters is one too
// long, so the minutes name the window.
test.each<[string, Partial<UsageWindow>]>([
  ['elevenchars', { title: 'elevenchars', windowMinutes: 300 }],
  ['5h', { title: 'nineteen characters', windowMinutes: 300 }],
  ['60m', { windowMinutes: 60 }],
  ['24h', { windowMinutes: 1440 }],
  ['2d', { windowMinutes: 2160 }],
  ['7d', { windowMinutes: 10_080 }],
  ['weekly', { windowMinutes: 43_200 }],
  ['secondary', {}],
])('a window is called %s', (name, fields) => {
  expect(shortLimit(window(fields))).toBe(name)
})

test('tokens are counted in short figures', () => {
  // The unit is chosen before rounding: 999.6 gives 1000 without a k, and 999,999 gives 1000k, not
  // 1.0M.
  const counts = [999.6, 1000, 9999, 10_000, 999_999, 1_000_000]
  expect(counts.map(formatTokens)).toEqual(['1000', '1.0k', '10.0k', '10k', '1000k', '1.0M'])
})

test('an account is named as far as its name is short', () => {
  // The part before the @ counts, up to 14 characters. The second has 15, the third none.
  const accounts = [
    'ada@example.test',
    'fifteen-letters@example.test',
    '@example.test',
    'fourteen-chars',
    undefined,
  ]
  expect(accounts.map((account) => providerLabel(quota({ account })))).toEqual([
    'codex · ada',
    'codex',
    'codex',
    'codex · fourteen-chars',
    'codex',
  ])
})
