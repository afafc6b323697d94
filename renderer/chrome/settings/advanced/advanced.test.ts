/*
 * Pins the exact wording of the backup label and the update summary, with their rounding and some
 * of their fallbacks.
 */
import { expect, test } from 'vitest'
import type { UpdateStatus } from '../../../../shared/ipc/records/application.ts'
import { backupOptionLabel } from './backup-label.ts'
import { updateSummary } from './update-summary.ts'

test('a backup is told by its time, size and schema', () => {
  const backup = { id: '', file: '', schemaSha256: '', schemaVersion: 7, bytes: 5_242_880 }
  // Months count from 0, so 2 is March; the label drops the seconds.
  const made = Date.UTC(2026, 2, 2, 14, 5, 9)
  expect(backupOptionLabel({ ...backup, modifiedAtEpochMs: made })).toBe(
    '2026-03-02 14:05 UTC · 5.0 MiB · schema 7',
  )
  // 1500 / 1024 is about 1.46 and is rounded up to 2 KiB. 9e15 lies beyond the 8.64e15 ms that a
  // Date can hold.
  expect(backupOptionLabel({ ...backup, bytes: 1500, modifiedAtEpochMs: 9e15 })).toBe(
    'unknown date UTC · 2 KiB · schema 7',
  )
})

// The first item is both the test's name and the expected text; the second overrides the idle
// status below.
test.each<[string, Partial<UpdateStatus>]>([
  ['last checked 2026-03-02 14:05:09 UTC', { lastCheckedAt: '2026-03-02T14:05:09.123Z' }],
  ['packaged Ruvoded Center only', {}],
  ['update 1.2.3 available', { phase: 'available', available: { version: '1.2.3' } }],
  [
    'downloading 37%',
    { phase: 'downloading', progress: { percent: 36.6, bytesPerSecond: 1, transferred: 1, total: 1 } },
  ],
  ['no network', { phase: 'error', error: { code: 'check-failed', message: 'no network' } }],
])('%s', (summary, status) => {
  expect(updateSummary({ phase: 'idle', currentVersion: '1.0.0', canInstall: false, ...status })).toBe(
    summary,
  )
})
