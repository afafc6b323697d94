/*
 * Defines what a signed Linux release says about itself and turns an unknown value into that typed
 * manifest, or throws. Parts with only one permitted value, such as target, downgrade policy and
 * exclusions, are compared with constants; the others go through a decoder each. The version is
 * decoded early, because the download address and the package file name are derived from it. Last,
 * the file list is compared with the fixed set of files plus the package, so the bundle can hold
 * neither more nor less.
 */
import { decode } from '../../shared/work/strict-decoder.ts'
import { stationProtocolSupport } from '../station/index.ts'
import type { StationProtocolSupport } from '../station/index.ts'
import {
  FILE_KINDS,
  maximumBytes,
  MAX_PACKAGE_BYTES,
  packageFileName,
  REQUIRED_FIXED_FILES,
} from './bundle-files.ts'
import type { FileKind } from './bundle-files.ts'
import {
  holds,
  must,
  requiredString,
  requireInteger,
  requireIsoTimestamp,
  requireKeyId,
  requireMembers,
  requireSafeFileName,
  requireSemver,
  requireSha256,
  requireSourceRevision,
  sameJsonText,
} from './field-rules.ts'
import type { BundleFile, LinuxReleaseTarget } from './types.ts'

/**
 * A manifest's target is compared with this as JSON text. Changing the order of the members here
 * would therefore refuse manifests written in the present order.
 */
export const LINUX_RELEASE_TARGET: LinuxReleaseTarget = {
  os: 'linux',
  distribution: 'ubuntu',
  distributionVersion: '24.04',
  architecture: 'x64',
  machine: 'x86_64',
  debArchitecture: 'amd64',
  libc: { family: 'glibc', minimumVersion: '2.39' },
  packageKind: 'deb',
}

/**
 * Also compared as JSON text, so a manifest must list the same entries in the same order.
 */
export const LINUX_RELEASE_UNSUPPORTED = [
  'linux-arm64',
  'musl-alpine',
  'appimage',
  'rpm',
  'snap',
  'flatpak',
  'container-only',
] as const

/**
 * 31 days, or 2,678,400,000 milliseconds, from creation to expiry at most.
 */
const LINUX_RELEASE_MAX_VALIDITY_MS = 31 * 24 * 60 * 60 * 1000

/** How far the clocks of those who make a release and those who verify it may lie apart. */
export const LINUX_RELEASE_CLOCK_SKEW_MS = 5 * 60 * 1000

export interface ManifestFile extends BundleFile {
  readonly kind: FileKind
}

/**
 * The package is described twice, here and as an entry in files; the decoder ensures that both
 * agree.
 */
export interface LinuxReleaseManifest {
  readonly schema: 'orlend/linux-release-manifest/v5'
  readonly release: {
    readonly product: 'Orlend Ruvoded'
    readonly channel: 'stable'
    readonly version: string
    readonly createdAt: string
    readonly expiresAt: string
    readonly downloadLocator: string
  }
  readonly source: { readonly revision: string; readonly revisionFile: 'source-revision.json' }
  readonly target: LinuxReleaseTarget
  readonly package: BundleFile & { readonly name: 'orlend'; readonly kind: 'deb' }
  readonly stationProtocol: StationProtocolSupport
  readonly downgrade: { readonly policy: 'forbid' }
  readonly trust: {
    readonly algorithm: 'ed25519'
    readonly keyId: string
    readonly minimumKeyringRevision: number
  }
  readonly files: readonly ManifestFile[]
  readonly unsupported: typeof LINUX_RELEASE_UNSUPPORTED
}

/**
 * Each part must have exactly its known members, so a new field in the manifest needs a change
 * here and is not passed over in silence.
 */
export function decodeLinuxReleaseManifest(value: unknown): LinuxReleaseManifest {
  const manifest = requireMembers(value, 'Linux release manifest', [
    'schema',
    'release',
    'source',
    'target',
    'package',
    'stationProtocol',
    'downgrade',
    'trust',
    'files',
    'unsupported',
  ])
  const schema = 'orlend/linux-release-manifest/v5'
  must(manifest.schema === schema, 'unsupported Linux release manifest')
  const release = decodeRelease(manifest.release)
  const source = decodeSource(manifest.source)
  must(sameJsonText(manifest.target, LINUX_RELEASE_TARGET), 'Linux release target mismatch')
  // Needs the decoded version, from which it derives the only file name that is accepted.
  const releasePackage = decodePackage(manifest.package, release.version)
  const stationProtocol = decode(stationProtocolSupport, manifest.stationProtocol)
  must(stationProtocol.ok, 'invalid release Station protocol support')
  const downgrade = requireMembers(manifest.downgrade, 'downgrade policy', ['policy'])
  must(downgrade.policy === 'forbid', 'unsupported downgrade policy')
  const trust = decodeTrust(manifest.trust)
  must(Array.isArray(manifest.files), 'malformed Linux release file inventory')
  const files = manifest.files.map(decodeFile)
  // Runs after every entry has been decoded, because it compares names and kinds that are already
  // known to be well formed.
  validateExactPayloadInventory(files, releasePackage)
  must(
    sameJsonText(manifest.unsupported, LINUX_RELEASE_UNSUPPORTED),
    'Linux release support exclusions mismatch',
  )
  // The result is put together from decoded values and constants; the input object itself is not
  // passed on.
  return {
    schema,
    release,
    source,
    target: LINUX_RELEASE_TARGET,
    package: releasePackage,
    stationProtocol: stationProtocol.value,
    downgrade: { policy: 'forbid' },
    trust,
    files,
    unsupported: LINUX_RELEASE_UNSUPPORTED,
  }
}

function decodeRelease(value: unknown): LinuxReleaseManifest['release'] {
  const release = requireMembers(value, 'release identity', [
    'product',
    'version',
    'channel',
    'createdAt',
    'expiresAt',
    'downloadLocator',
  ])
  // These two are constants, so they are compared once and then spread into the result with their
  // literal types.
  const identity = { product: 'Orlend Ruvoded', channel: 'stable' } as const
  must(holds(release, identity), 'unsupported Linux release product or channel')
  const version = requireSemver(release.version, 'release version')
  const createdAt = requireIsoTimestamp(release.createdAt, 'release creation time')
  const expiresAt = requireIsoTimestamp(release.expiresAt, 'release expiry time')
  const validity = Date.parse(expiresAt) - Date.parse(createdAt)
  // Expiry must come after creation, and equal times are refused. Exactly 31 days still passes;
  // one millisecond more does not. Whether the release has expired by now is not asked here.
  must(
    validity > 0 && validity <= LINUX_RELEASE_MAX_VALIDITY_MS,
    'Linux release validity window is outside policy',
  )
  const downloadLocator = requireDownloadLocator(release.downloadLocator, version)
  return { ...identity, version, createdAt, expiresAt, downloadLocator }
}

/** Nothing is fetched from there: it tells an operator where the bundle comes from. */
function requireDownloadLocator(value: unknown, version: string): string {
  // URL.parse returns null for bad input where the constructor would throw, so the refusal can
  // carry its own message.
  const url = URL.parse(requiredString(value, 'download locator', 2048))
  must(url !== null, 'invalid download locator')
  // What the address holds beyond origin and path (a user, a query, a fragment) stands in its whole text alone.
  const plain = url.protocol === 'https:' && url.href === url.origin + url.pathname
  // The host and the leading path are free, but the last part is fixed by the version: for 1.2.3
  // the path must end in /orlend-1.2.3-ubuntu-24.04-x64-release.tar.gz.
  const exact = plain && url.pathname.endsWith(`/orlend-${version}-ubuntu-24.04-x64-release.tar.gz`)
  must(exact, 'download locator must name the exact HTTPS release bundle')
  // The normalized form is returned, which can differ from the input, for example by a host name
  // in lower case.
  return url.href
}

function decodeSource(value: unknown): LinuxReleaseManifest['source'] {
  const source = requireMembers(value, 'release source', ['revision', 'revisionFile'])
  const revision = requireSourceRevision(source.revision)
  const revisionFile = 'source-revision.json'
  // The file name is a constant of the format. It is compared and then returned as a literal,
  // which the manifest type asks for.
  must(source.revisionFile === revisionFile, 'Linux release source revision file mismatch')
  return { revision, revisionFile }
}

function decodePackage(value: unknown, version: string): LinuxReleaseManifest['package'] {
  const label = 'Linux release package'
  const found = requireMembers(value, label, ['name', 'kind', 'file', 'bytes', 'sha256'])
  // Because the file name is derived from the version, a manifest cannot name the package of
  // another version.
  const identity = { name: 'orlend', kind: 'deb', file: packageFileName(version) } as const
  must(holds(found, identity), 'Linux release package identity mismatch')
  return {
    ...identity,
    bytes: requireInteger(found.bytes, 'package byte count', 1, MAX_PACKAGE_BYTES),
    sha256: requireSha256(found.sha256, 'package SHA-256'),
  }
}

function decodeTrust(value: unknown): LinuxReleaseManifest['trust'] {
  const label = 'release trust policy'
  const trust = requireMembers(value, label, ['algorithm', 'keyId', 'minimumKeyringRevision'])
  must(trust.algorithm === 'ed25519', 'unsupported release signature algorithm')
  // The key id is checked for its form alone; no keyring is consulted here.
  return {
    algorithm: 'ed25519',
    keyId: requireKeyId(trust.keyId),
    minimumKeyringRevision: requireInteger(trust.minimumKeyringRevision, 'minimum keyring revision'),
  }
}

function decodeFile(value: unknown): ManifestFile {
  const entry = requireMembers(value, 'release file entry', ['kind', 'file', 'bytes', 'sha256'])
  // This test is what justifies the cast on the next line, and the kind must be known before the
  // size limit can be chosen.
  must(FILE_KINDS.has(entry.kind), 'invalid release file kind')
  const kind = entry.kind as FileKind
  // An empty file is refused, since the count starts at 1. The upper limit depends on the kind.
  return {
    kind,
    file: requireSafeFileName(entry.file, 'release file name'),
    bytes: requireInteger(entry.bytes, 'release file byte count', 1, maximumBytes(kind)),
    sha256: requireSha256(entry.sha256, 'release file SHA-256'),
  }
}

function validateExactPayloadInventory(
  files: readonly ManifestFile[],
  { file, bytes, sha256 }: BundleFile,
): void {
  // The fixed files are the same for every release; only the name of the package changes with the
  // version, so it is added separately.
  const expected = new Map<string, FileKind>(REQUIRED_FIXED_FILES.map((fixed) => [fixed.file, fixed.kind]))
  expected.set(file, 'package')
  // An equal count, no name twice and only expected names together prove that every expected file
  // is there. Without the duplicate check, one file listed twice could hide another that is
  // absent.
  must(files.length === expected.size, 'Linux release bundle has an incomplete payload inventory')
  const seen = new Set<string>()
  for (const entry of files) {
    must(!seen.has(entry.file), 'duplicate release file entry')
    seen.add(entry.file)
    // An unknown name gives undefined here, which equals no kind, so strange files and files under
    // a wrong kind fail alike.
    must(expected.get(entry.file) === entry.kind, `unexpected Linux release payload: ${entry.file}`)
  }
  // The loop has shown that the package's own entry is present under this kind, so the search
  // cannot come back empty. The loop must stay before it.
  const entry = files.find(({ kind }) => kind === 'package')!
  // The entry must repeat the name, size and hash from the package section, so both places
  // describe the same bytes.
  must(holds(entry, { file, bytes, sha256 }), 'Linux release package receipt mismatch')
}
