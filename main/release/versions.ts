/*
 * Compares dotted versions numerically, for releases and for the libc a machine offers.
 */
import { requireSemver } from './field-rules.ts'
import { LINUX_RELEASE_TARGET } from './manifest.ts'

export const compareReleaseVersions = (left: string, right: string): -1 | 0 | 1 =>
  compareDottedVersion(requireSemver(left, 'version'), requireSemver(right, 'version'))

/** Number by number: 1.10 comes after 1.9. */
function compareDottedVersion(left: string, right: string): -1 | 0 | 1 {
  // Both sides need equally many parts. For 1.10.0 and 1.9.3 the second part decides: 10 - 9 is
  // positive, giving 1.
  const others = right.split('.')
  for (const [index, part] of left.split('.').entries()) {
    const difference = BigInt(part) - BigInt(others[index]!)
    if (difference !== 0n) return difference < 0n ? -1 : 1
  }
  return 0
}

const LIBC_VERSION = /^(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)$/

/**
 * The pattern runs before the comparison because BigInt throws on text such as "39-beta".
 */
export const supportsLibc = (family: string, version: string): boolean =>
  family === LINUX_RELEASE_TARGET.libc.family &&
  LIBC_VERSION.test(version) &&
  compareDottedVersion(version, LINUX_RELEASE_TARGET.libc.minimumVersion) >= 0
