/*
 * Checks that the evidence manifest written by CI speaks of the same release as the signed
 * manifest. Its fixed fields are compared first; then its entries are read into a map by scope and
 * path, and the package and the repeated files are looked up there and matched by size and hash
 * with what was signed. Nothing is returned: a call that comes back has passed, and a mismatch
 * throws.
 */
import { MAX_PACKAGE_BYTES } from '../bundle-files.ts'
import {
  holds,
  must,
  requiredString,
  requireInteger,
  requireMembers,
  requireSha256,
  sameJsonText,
} from '../field-rules.ts'
import type { Fields } from '../field-rules.ts'
import { LINUX_RELEASE_TARGET } from '../manifest.ts'
import type { LinuxReleaseManifest } from '../manifest.ts'
import type { BundleFile } from '../types.ts'
import { signedFile } from './signed-file.ts'

const { os, architecture, machine, debArchitecture, distribution, distributionVersion, libc } =
  LINUX_RELEASE_TARGET

/** The target of the release, in the words of those who build and test it. */
export const EVIDENCE_TARGET = {
  os,
  architecture,
  machine,
  debArchitecture,
  distribution,
  distributionVersion,
  libc: libc.family,
}

export const LINUX_CI_EVIDENCE_TARGET = { runner: 'ubuntu-24.04', ...EVIDENCE_TARGET }

/**
 * Compared as a whole list, so a receipt that names one format more or fewer does not match.
 */
const UNSUPPORTED = ['linux-arm64', 'musl', 'appimage', 'snap', 'flatpak', 'rpm']

/** Evidence of the build that the bundle repeats, in part under another name. */
const REPEATED = [
  ['inventory.json', 'build-receipt.json'],
  ['test-receipt.json', 'test-receipt.json'],
  ['package-audit.json', 'package-audit.json'],
  ['packaged-pty-smoke.json', 'packaged-pty-smoke.json'],
  ['packaged-runtime-smoke.json', 'packaged-runtime-smoke.json'],
] as const

export function validateCiEvidenceManifest(receipt: Fields, manifest: LinuxReleaseManifest): void {
  const label = 'CI evidence manifest'
  const members = [
    'schema',
    'target',
    'source',
    'publishable',
    'diagnostic',
    'evidence',
    'unsupported',
  ] as const
  const ci = requireMembers(receipt, label, members)
  const source = requireMembers(ci.source, 'CI evidence source', ['commit', 'sourceDateEpoch'])
  const publishable = requireMembers(ci.publishable, 'CI evidence publishable artifact', ['format', 'file'])
  const diagnostic = requireMembers(ci.diagnostic, 'CI evidence diagnostic artifact', ['format', 'file'])
  const packageFile = manifest.package.file
  // The check that evidence is an array has to pass before readEntries, which takes it as one
  // through a cast.
  must(
    ci.schema === 'orlend/linux-release-evidence/v1' &&
      sameJsonText(ci.target, LINUX_CI_EVIDENCE_TARGET) &&
      source.commit === manifest.source.revision &&
      requireInteger(source.sourceDateEpoch, 'CI evidence source epoch') > 0 &&
      holds(publishable, { format: 'deb', file: packageFile }) &&
      diagnostic.format === 'tar.gz' &&
      Array.isArray(ci.evidence) &&
      sameJsonText(ci.unsupported, UNSUPPORTED),
    'CI evidence manifest does not match the signed release',
  )
  const diagnosticFile = requireSafeEvidencePath(diagnostic.file)
  const evidence = readEntries(ci.evidence as readonly unknown[])

  // Each link gives the scope, the name in the evidence and the name in the signed manifest. So
  // evidence/inventory.json has to match the signed build-receipt.json, while the package has the
  // same name on both sides.
  const links = [['release', packageFile, packageFile], ...REPEATED.map((names) => ['evidence', ...names])]
  for (const [scope, file, signedName] of links as [string, string, string][]) {
    const { bytes, sha256 } = signedFile(manifest, signedName)
    const entry = evidence.get(`${scope}/${file}`)
    // For a missing entry bytes is undefined and equals no number, so the comparison stops before
    // it reads sha256.
    const bound = entry?.bytes === bytes && entry.sha256 === sha256
    must(bound, `CI evidence manifest does not bind ${signedName}`)
  }
  // Size and hash of the diagnostic artifact are not compared with a signed file; the evidence
  // just has to list it.
  must(evidence.has(`evidence/${diagnosticFile}`), 'CI evidence manifest omits its diagnostic artifact')
}

/** By scope and file. */
function readEntries(values: readonly unknown[]): ReadonlyMap<string, BundleFile> {
  const entries = new Map<string, BundleFile>()
  for (const [index, value] of values.entries()) {
    const entry = requireMembers(value, `CI evidence entry ${index}`, ['scope', 'file', 'bytes', 'sha256'])
    const { scope } = entry
    must(scope === 'release' || scope === 'evidence', 'CI evidence manifest contains an invalid scope')
    // The path is checked before it becomes part of a key. Neither scope contains a slash, so the
    // same file may stand once under each without a clash.
    const file = requireSafeEvidencePath(entry.file)
    // Without this, a second entry would silently replace the first in the map, and the links
    // would be checked against the later one.
    must(!entries.has(`${scope}/${file}`), 'CI evidence manifest contains a duplicate entry')
    entries.set(`${scope}/${file}`, {
      file,
      bytes: requireInteger(entry.bytes, 'CI evidence byte count', 1, MAX_PACKAGE_BYTES),
      sha256: requireSha256(entry.sha256, 'CI evidence SHA-256'),
    })
  }
  return entries
}

/**
 * Takes relative paths with forward slashes. logs/run.txt passes; /run.txt and logs//run.txt have
 * an empty segment, and ../run.txt would leave the directory. Backslashes and control characters
 * are refused as well.
 */
function requireSafeEvidencePath(value: unknown): string {
  const path = requiredString(value, 'CI evidence file')
  const safe =
    !/[\\\u0000-\u001f\u007f]/.test(path) &&
    path.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..')
  must(safe, 'CI evidence manifest contains an unsafe path')
  return path
}
