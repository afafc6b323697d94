/*
 * Tests the release policy against real files in a temporary folder, with a fixed `NOW` so that
 * limits can be hit to the millisecond. The first table changes the policy alone, and the packaged
 * table adds an observation made by `observeRelease` and its high-water copy. The tests share the
 * three paths in `files`, so a test writes what it needs before it asks. The last test leaves the
 * fixture for the policy in the `scripts` folder.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import {
  observeRelease,
  packagedPolicyFiles,
  POLICY_FILE,
  releasePolicyHealth,
  shellSecurityPolicyHealthy,
} from './release-policy.ts'

const folder = mkdtempSync(join(tmpdir(), 'policy-'))
const files = packagedPolicyFiles(folder)
afterAll(() => rmSync(folder, { recursive: true }))

const NOW = Date.parse('2030-06-15T12:00:00.000Z')
const HOUR = 3_600_000
/**
 * `at(-24)` gives 2030-06-14T12:00:00.000Z, and `ms` shifts a time just across a limit, as `at(0,
 * 1)` does for a review that lies in the future.
 */
const at = (hours: number, ms = 0) => new Date(NOW + hours * HOUR + ms).toISOString()
/**
 * Stands in the policy twice, as the audited release and as the third source, because the rules
 * demand that the two are equal.
 */
const release = 'https://orlend.example/runtime/releases/7.2.1'

/** Reviewed a day ago for ten days. A patch of the same line has to be taken up within 48 hours. */
const policy = {
  schemaVersion: 1,
  reviewedAt: at(-24),
  expiresAt: at(9 * 24),
  reviewSla: { routineDays: 10, urgentHours: 48 },
  shell: {
    exactVersion: '7.2.1',
    minimumSupportedMajor: 6,
    currentSupportedMajors: [6, 7, 8],
    auditedRelease: { version: '7.2.1', publishedAt: at(-36), url: release },
  },
  provenance: [
    { url: 'https://orlend.example/runtime/support', purpose: 'support' },
    { url: 'https://orlend.example/runtime/releases', purpose: 'releases' },
    { url: release, purpose: 'review' },
  ],
}
type Json = { readonly [key: string]: unknown }

/**
 * The merge is shallow: a key in `changes` replaces the whole top-level value. Only the policy
 * path is passed on, so observation files left in the folder play no part here.
 */
const isHealthy = (changes: Json, { now = NOW, runtimeVersion = '7.2.1' } = {}) => {
  writeFileSync(files.policyPath, JSON.stringify({ ...policy, ...changes }))
  return shellSecurityPolicyHealthy({ policyPath: files.policyPath, runtimeVersion, now: new Date(now) })
}
/**
 * Keeps the other fields of `shell`, which the shallow merge in `isHealthy` would otherwise drop,
 * so that a row fails for its own reason and not for a missing field.
 */
const shell = (changes: Json) => ({ shell: { ...policy.shell, ...changes } })

test.each<[string, boolean, Json, { now?: number; runtimeVersion?: string }?]>([
  ['a fresh review', true, {}],
  ['its last moment', true, {}, { now: NOW + 9 * 24 * HOUR - 1 }],
  ['the moment it runs out', false, {}, { now: NOW + 9 * 24 * HOUR }],
  ['a review of tomorrow', false, { reviewedAt: at(0, 1) }],
  ['a longer life than reviews have', false, { expiresAt: at(9 * 24, 1) }],
  ['a time without milliseconds', false, { reviewedAt: at(-24).replace('.000', '') }],
  ['another runtime', false, {}, { runtimeVersion: '7.2.2' }],
  ['a runtime before its release', false, {}, { runtimeVersion: '7.2.1-beta' }],
  [
    'a release after the review',
    false,
    shell({ auditedRelease: { ...policy.shell.auditedRelease, publishedAt: at(-1) } }),
  ],
  ['major lines from new to old', false, shell({ currentSupportedMajors: [8, 7, 6] })],
  ['major lines with a gap', false, shell({ currentSupportedMajors: [5, 7, 8] })],
  ['four major lines', false, shell({ currentSupportedMajors: [5, 6, 7, 8] })],
  ['a lower floor than the major lines have', false, shell({ minimumSupportedMajor: 5 })],
  [
    'a major line without support',
    false,
    shell({ currentSupportedMajors: [8, 9, 10], minimumSupportedMajor: 8 }),
  ],
  ['something that nobody knows', false, { note: '' }],
  [
    'a source of somebody else',
    false,
    { provenance: policy.provenance.with(2, { url: 'https://a.test/', purpose: 'x' }) },
  ],
])('%s: %s', (_what, expected, changes, moment) => {
  expect(isHealthy(changes, moment)).toBe(expected)
})

test('without a policy, or with half of one, agents stay out', () => {
  const runtimeVersion = '7.2.1'
  expect(shellSecurityPolicyHealthy({ policyPath: join(folder, 'none'), runtimeVersion })).toBe(false)
  // The first 100 characters are no complete JSON, so parsing throws, and the expected answer is
  // still a plain `false`.
  writeFileSync(files.policyPath, JSON.stringify(policy).slice(0, 100))
  expect(shellSecurityPolicyHealthy({ policyPath: files.policyPath, runtimeVersion })).toBe(false)
})

/**
 * The release came out 36 hours before `NOW` and leaves 48, so the patch is due at `NOW` plus 12
 * hours. At that very moment it counts as overdue.
 */
const newerPatch = { disposition: 'newer_patch_available', currentLinePatch: '7.2.10' }
test.each<[string, boolean, Json, { highWater?: Json; now?: number; policyText?: string }?]>([
  ['as it was built', true, {}],
  ['a newer patch, in time', true, newerPatch],
  ['a newer patch, overdue', false, newerPatch, { now: NOW + 12 * HOUR }],
  ['an older patch', false, { ...newerPatch, currentLinePatch: '7.2.0' }],
  ['the end of the major line', false, { disposition: 'eol', overdue: true }],
  ['two observations', false, {}, { highWater: { checkedAt: at(0, 1) } }],
  ['a policy that was changed since', false, {}, { policyText: `${JSON.stringify(policy)} ` }],
])(
  'a packaged application: %s: %s',
  (_what, expected, changes, { highWater = {}, now = NOW, policyText } = {}) => {
    const text = JSON.stringify(policy)
    const built = JSON.parse(observeRelease(text, new Date(NOW))) as Json
    writeFileSync(files.policyPath, policyText ?? text)
    writeFileSync(files.observationPath, JSON.stringify({ ...built, ...changes }))
    // `changes` go into both files, so that they agree and the rules themselves decide.
    // `highWater` goes into this one alone and makes the two differ.
    writeFileSync(files.observationHighWaterPath, JSON.stringify({ ...built, ...changes, ...highWater }))
    const runtimeVersion = '7.2.1'
    expect(shellSecurityPolicyHealthy({ ...files, runtimeVersion, now: new Date(now) })).toBe(expected)
    expect(shellSecurityPolicyHealthy({ ...files, observationPath: undefined, runtimeVersion })).toBe(false)
  },
)

test('the policy of these sources lets agents work, today and in a lifetime, and can be packaged', () => {
  const appPath = join(import.meta.dirname, '..', '..', '..')
  // The version comes from the policy itself, so this test checks dates, shape and sources, not
  // which runtime is installed.
  const { exactVersion } = JSON.parse(readFileSync(join(appPath, 'scripts', POLICY_FILE), 'utf8')).shell
  const app = { isPackaged: false, appPath, resourcesPath: undefined, runtimeVersion: exactVersion }
  expect(releasePolicyHealth(app)()).toBe(true)
  // A policy in `scripts` that expires before 2100 fails here.
  const inALifetime = { policyPath: join(appPath, 'scripts', POLICY_FILE), now: new Date('2100-01-01') }
  expect(shellSecurityPolicyHealthy({ ...inALifetime, runtimeVersion: exactVersion })).toBe(true)
  expect(() => observeRelease(JSON.stringify({ ...policy, expiresAt: at(-1) }), new Date(NOW))).toThrow(
    'in force',
  )
})
