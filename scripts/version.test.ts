import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { compareReleaseVersions } from '../main/release/versions.ts'
import { deriveRemoteUpdateStatus } from '../shared/station/remote-update.ts'
import { lastChange, versionOf } from './version.ts'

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

test('the same sources have the same age on every machine, until somebody changes them', () => {
  const folder = mkdtempSync(join(tmpdir(), 'version-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const source = join(folder, 'main', 'main.ts')
  const saveAt = (time: Date) => {
    writeFileSync(source, `// ${time}`)
    utimesSync(source, time, time)
  }
  const [committed, cloned, changed] = [3, 4, 5].map((day) => new Date(Date.UTC(2027, 0, day)))
  const git = (...args: string[]) => {
    const date = committed!.toISOString()
    const env = { ...process.env, GIT_AUTHOR_DATE: date, GIT_COMMITTER_DATE: date }
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], { cwd: folder, env })
  }
  mkdirSync(join(folder, 'main'))
  saveAt(committed!)
  expect(lastChange(folder)).toEqual(committed)

  git('init', '--quiet')
  git('add', '.')
  git('commit', '--quiet', '--message=first')
  utimesSync(source, cloned!, cloned!)
  expect(lastChange(folder)).toEqual(committed)
  saveAt(changed!)
  expect(lastChange(folder)).toEqual(changed)
})
