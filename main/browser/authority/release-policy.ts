/*
 * Decides whether the runtime is covered by a review that is still in force, from a policy file
 * and, in a packaged application, two copies of an observation. `releasePolicyHealth` picks the
 * paths once and returns a check that reads the files anew at each call. On the building side,
 * `observeRelease` derives the observation from the policy text and puts it through the same rules
 * before handing it out. The check answers problems with `false`, while `observeRelease` throws.
 */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { Schema } from 'effect'
import type { Application } from '../../../platform/index.ts'

/** Where the makers of the runtime say which major lines they support, and list all releases. */
const SUPPORT_POLICY = 'https://orlend.example/runtime/support'
const RELEASE_INDEX = 'https://orlend.example/runtime/releases'

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS

interface Files {
  readonly policyPath: string
  /** A packaged application has both, with the same content. */
  readonly observationPath?: string
  readonly observationHighWaterPath?: string
}

/** Agents drive pages only on a runtime that was reviewed, and only while the review is fresh. */
export const releasePolicyHealth = ({
  isPackaged,
  appPath,
  resourcesPath,
  runtimeVersion,
}: Pick<Application, 'isPackaged' | 'appPath' | 'resourcesPath' | 'runtimeVersion'>): (() => boolean) => {
  // A packaged application gets three paths and so must pass the observation rules too; run from
  // its sources, it has the policy alone.
  const files =
    isPackaged && resourcesPath !== undefined
      ? packagedPolicyFiles(join(resourcesPath, 'policy'))
      : { policyPath: join(appPath, 'scripts', POLICY_FILE) }
  return () => shellSecurityPolicyHealthy({ ...files, runtimeVersion })
}

export const POLICY_FILE = 'shell-security-policy.json'

export const packagedPolicyFiles = (folder: string): Required<Files> => ({
  policyPath: join(folder, POLICY_FILE),
  observationPath: join(folder, 'shell-observation.json'),
  observationHighWaterPath: join(folder, 'shell-observation-high-water.json'),
})

/** Reads the files each time: what was in force a minute ago may have run out. */
export function shellSecurityPolicyHealthy({
  policyPath,
  observationPath,
  observationHighWaterPath,
  runtimeVersion,
  now = new Date(),
}: Files & { readonly runtimeVersion: string; readonly now?: Date }): boolean {
  // A missing file, broken JSON or a wrong shape throws inside this block and ends as `false`, so
  // a failure to read never counts as healthy.
  try {
    const text = readFileSync(policyPath, 'utf8')
    const policy = decodePolicy(JSON.parse(text))
    // The versions are compared as whole strings, so a runtime `7.2.1-beta` does not match a
    // policy for `7.2.1`.
    if (policy.shell.exactVersion !== runtimeVersion || !isPolicyInForce(policy, now.getTime())) return false
    // Only the absence of both paths skips the observation. With one of them missing,
    // `readFileSync` gets `undefined` below and throws, which gives `false`.
    if (observationPath === undefined && observationHighWaterPath === undefined) return true

    const [observation, highWater] = [observationPath!, observationHighWaterPath!].map((path) =>
      decodeObservation(JSON.parse(readFileSync(path, 'utf8'))),
    )
    // Once the two are known to be equal, checking the first against the rules is enough.
    return (
      isDeepStrictEqual(observation, highWater) &&
      isObservationInForce(observation!, policy, text, now.getTime())
    )
  } catch {
    return false
  }
}

/** What a build ships beside its policy. Throws when the policy is not in force. */
export function observeRelease(policyText: string, now: Date): string {
  const policy = decodePolicy(JSON.parse(policyText))
  const { exactVersion, auditedRelease } = policy.shell
  // The due date counts from publication and not from the build: published 36 hours ago with 48
  // urgent hours, a release is due in 12 hours.
  const published = Date.parse(auditedRelease.publishedAt)
  const observation: Observation = {
    schemaVersion: 2,
    policyVersion: exactVersion,
    policyHash: policyHash(policyText),
    checkedAt: now.toISOString(),
    currentLinePatch: exactVersion,
    stablePublishedAt: auditedRelease.publishedAt,
    dueAt: new Date(published + policy.reviewSla.urgentHours * HOUR_MS).toISOString(),
    overdue: false,
    disposition: 'current',
    sources: sourcesOf(policy),
  }
  // The new observation has to pass the rules that the running application will apply, so a build
  // fails early instead of shipping files that would be refused.
  const time = now.getTime()
  if (!isPolicyInForce(policy, time) || !isObservationInForce(observation, policy, policyText, time)) {
    throw new Error(`the review of the runtime is not in force: ${POLICY_FILE}`)
  }
  return `${JSON.stringify(observation)}\n`
}

// ------------------------------------------------------------------------------------------------- rules

function isPolicyInForce(policy: Policy, now: number): boolean {
  const { reviewSla, shell, provenance } = policy
  const { exactVersion, minimumSupportedMajor, currentSupportedMajors, auditedRelease } = shell
  const [reviewedAt, expiresAt] = [Date.parse(policy.reviewedAt), Date.parse(policy.expiresAt)]
  // The tuple runs from old to new, so its last entry is the newest line. With 8 there, the three
  // must be exactly 6, 7 and 8, and the floor must be 6.
  const newest = currentSupportedMajors[2]
  // The review holds from `reviewedAt` up to but not including `expiresAt`, and its life may not
  // exceed `routineDays`. The sources must match in order as well as in content.
  return (
    reviewedAt <= now &&
    now < expiresAt &&
    expiresAt <= reviewedAt + reviewSla.routineDays * DAY_MS &&
    auditedRelease.version === exactVersion &&
    Date.parse(auditedRelease.publishedAt) <= reviewedAt &&
    isDeepStrictEqual(currentSupportedMajors, [newest - 2, newest - 1, newest]) &&
    minimumSupportedMajor === newest - 2 &&
    currentSupportedMajors.includes(numbersOf(exactVersion)[0]!) &&
    isDeepStrictEqual(
      provenance.map(({ url }) => url),
      sourcesOf(policy),
    )
  )
}

/** A newer patch of the same line leaves some time to change to it. */
function isObservationInForce(seen: Observation, policy: Policy, policyText: string, now: number): boolean {
  const { exactVersion } = policy.shell
  const [publishedAt, dueAt] = [Date.parse(seen.stablePublishedAt), Date.parse(seen.dueAt)]
  const patch = compareVersions(seen.currentLinePatch, exactVersion)
  // `current` needs the very same version and ignores the due date. A newer patch needs a greater
  // version and time left before `dueAt`. With `eol` the result is `false` whatever the dates say.
  const isCurrent =
    seen.disposition === 'current'
      ? patch === 0
      : seen.disposition === 'newer_patch_available' && patch > 0 && now < dueAt
  // `dueAt` is computed again from the publication time, so a later date written into the file
  // does not buy more time. The first version numbers must agree, because a patch of another major
  // line says nothing about this one.
  return (
    isCurrent &&
    !seen.overdue &&
    seen.policyVersion === exactVersion &&
    seen.policyHash === policyHash(policyText) &&
    publishedAt <= Date.parse(seen.checkedAt) &&
    dueAt === publishedAt + policy.reviewSla.urgentHours * HOUR_MS &&
    numbersOf(seen.currentLinePatch)[0] === numbersOf(exactVersion)[0] &&
    isDeepStrictEqual(seen.sources, sourcesOf(policy))
  )
}

const sourcesOf = ({ shell }: Policy) => [SUPPORT_POLICY, RELEASE_INDEX, shell.auditedRelease.url] as const

/**
 * Hashes the raw text, not the parsed policy: a single added space changes the hash, so the policy
 * must ship exactly as `observeRelease` received it.
 */
const policyHash = (text: string): string => createHash('sha256').update(text).digest('hex')

const numbersOf = (version: string): readonly number[] => version.split('.').map(Number)

/**
 * The first difference that is not zero decides. For 7.2.10 against 7.2.1 the differences are 0, 0
 * and 9, so the result is 9; equal versions give 0.
 */
function compareVersions(a: string, b: string): number {
  const other = numbersOf(b)
  const differences = numbersOf(a).map((number, index) => number - other[index]!)
  return differences.find((difference) => difference !== 0) ?? 0
}

// ------------------------------------------------------------------------------------------------- shapes

const text = (isAllowed: (text: string) => boolean, expected: string) =>
  Schema.String.check(Schema.makeFilter(isAllowed, { expected }))

/**
 * The text must survive a round trip through `Date`: `2030-06-15T12:00:00Z` parses, but comes back
 * with `.000` and is refused. The test for NaN goes first because `toISOString` throws on an
 * invalid date.
 */
const timestamp = text((time) => {
  const date = new Date(time)
  return !Number.isNaN(date.getTime()) && date.toISOString() === time
}, 'a UTC time with milliseconds')
/**
 * Exactly three numbers without leading zeros or a suffix, which lets `numbersOf` split at the
 * dots and never yield NaN.
 */
const version = text((name) => /^(0|[1-9]\d*)(\.(0|[1-9]\d*)){2}$/.test(name), 'a version of three numbers')
/**
 * `URL.parse` gives null for a malformed address instead of throwing, and null fails the
 * comparison of the protocol.
 */
const source = text((address) => {
  const url = URL.parse(address)
  return (
    url?.protocol === 'https:' &&
    [SUPPORT_POLICY, RELEASE_INDEX].some((page) => new URL(page).host === url.host)
  )
}, 'an address of the makers')
const count = Schema.Int.check(Schema.isGreaterThan(0))

const Policy = Schema.Struct({
  schemaVersion: Schema.Literal(1),
  reviewedAt: timestamp,
  expiresAt: timestamp,
  reviewSla: Schema.Struct({ routineDays: count, urgentHours: count }),
  shell: Schema.Struct({
    exactVersion: version,
    minimumSupportedMajor: Schema.Int,
    currentSupportedMajors: Schema.Tuple([Schema.Int, Schema.Int, Schema.Int]),
    auditedRelease: Schema.Struct({ version, publishedAt: timestamp, url: source }),
  }),
  provenance: Schema.Array(Schema.Struct({ url: source, purpose: Schema.NonEmptyString })),
})
type Policy = typeof Policy.Type

/**
 * `sources` may hold any strings here, since `isObservationInForce` compares them with those of
 * the policy.
 */
const Observation = Schema.Struct({
  schemaVersion: Schema.Literal(2),
  policyVersion: version,
  policyHash: Schema.String,
  checkedAt: timestamp,
  currentLinePatch: version,
  stablePublishedAt: timestamp,
  dueAt: timestamp,
  overdue: Schema.Boolean,
  disposition: Schema.Literals(['current', 'newer_patch_available', 'eol']),
  sources: Schema.Array(Schema.String),
})
type Observation = typeof Observation.Type

/**
 * An unknown key makes decoding fail instead of being dropped, so a new field needs a change of
 * the schema first.
 */
const exactly = { onExcessProperty: 'error' } as const
const decodePolicy = Schema.decodeUnknownSync(Policy, exactly)
const decodeObservation = Schema.decodeUnknownSync(Observation, exactly)
