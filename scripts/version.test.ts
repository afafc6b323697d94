import { spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { compareReleaseVersions } from '../main/release/versions.ts'
import { deriveRemoteUpdateStatus } from '../shared/station/remote-update.ts'
import { versionOf } from './version.ts'

test.each([
  ['2027-01-02T04:05:06Z', '2027-01-02T04:05:07Z'],
  ['2027-09-30T23:59:59Z', '2027-10-01T00:00:00Z'],
  ['2029-12-31T23:59:59Z', '2030-01-01T00:00:00Z'],
])('what was made at %s is older than what was made at %s', (before, after) => {
  const [older, newer] = [versionOf(new Date(before)), versionOf(new Date(after))]
  expect(compareReleaseVersions(older, newer)).toBe(-1)
  expect(compareReleaseVersions('0.1.0', older)).toBe(-1)
  // Installed applications take no longer ones from their feed.
  expect(newer).toMatch(/^\d{1,9}\.\d{1,9}\.\d{1,9}$/)
  const compared = spawnSync('dpkg', ['--compare-versions', older, 'lt', newer])
  if (!compared.error) expect(compared.status).toBe(0)
  expect(deriveRemoteUpdateStatus(older, newer).updateStatus).toBe('update-available')
  // A Remote may have been installed after this machine.
  expect(deriveRemoteUpdateStatus(newer, older).updateStatus).toBe('up-to-date')
})
