/**
 * Names the files of a Linux release bundle, gives each a kind and sets how large each kind may
 * be. The table of fixed files feeds both the type of kinds and the set for checks at run time, so
 * an entry added there extends both.
 */
export const LINUX_RELEASE_MANIFEST = 'release-manifest.json'
export const LINUX_RELEASE_SIGNATURE = 'release-manifest.sig'
export const LINUX_RELEASE_CHECKSUMS = 'SHA256SUMS'
export const LINUX_RELEASE_KEYRING = 'release-keyring.json'

const KIB = 1024
const MIB = 1024 * KIB
export const MAX_METADATA_BYTES = 512 * KIB
const MAX_TEXT_EVIDENCE_BYTES = 32 * MIB
const MAX_VERIFIER_BYTES = 256 * MIB
export const MAX_PACKAGE_BYTES = 2048 * MIB

/** What every bundle holds beside the package, the manifest, its signature and the checksums. */
export const REQUIRED_FIXED_FILES = [
  { kind: 'build-receipt', file: 'build-receipt.json' },
  { kind: 'test-receipt', file: 'test-receipt.json' },
  { kind: 'package-audit', file: 'package-audit.json' },
  { kind: 'runtime-receipt', file: 'packaged-pty-smoke.json' },
  { kind: 'runtime-receipt', file: 'packaged-runtime-smoke.json' },
  { kind: 'ci-evidence-manifest', file: 'ci-evidence-manifest.json' },
  { kind: 'station-qualification-evidence', file: 'station-qualification-evidence.txt' },
  { kind: 'station-qualification-receipt', file: 'station-qualification-receipt.json' },
  { kind: 'promotion-receipt', file: 'release-promotion-receipt.json' },
  { kind: 'release-keyring', file: LINUX_RELEASE_KEYRING },
  { kind: 'dependency-license-inventory', file: 'dependency-license-inventory.json' },
  { kind: 'sbom', file: 'sbom.cdx.json' },
  { kind: 'changelog', file: 'CHANGELOG.md' },
  { kind: 'source-revision', file: 'source-revision.json' },
  { kind: 'operator-runbook', file: 'OPERATIONS.md' },
  { kind: 'support-matrix', file: 'SUPPORT.md' },
  { kind: 'offline-verifier', file: 'orlend-linux-verify-x64' },
] as const

/**
 * A kind does not identify a file: runtime-receipt stands for two of them.
 */
export type FileKind = 'package' | (typeof REQUIRED_FIXED_FILES)[number]['kind']

/**
 * Typed as a set of unknown, so a value fresh from JSON can be tested without a cast.
 */
export const FILE_KINDS: ReadonlySet<unknown> = new Set<FileKind>([
  'package',
  ...REQUIRED_FIXED_FILES.map(({ kind }) => kind),
])

/**
 * The name contains a space, so a shell command has to quote it.
 */
export const packageFileName = (version: string, architecture = 'x64'): string =>
  `Orlend Ruvoded-${version}-${architecture}-linux.deb`

/** These two are hashed as they stream by; all others are read whole, as text. */
export const isProgram = (kind: FileKind): boolean => kind === 'package' || kind === 'offline-verifier'

/**
 * Kinds that are read whole share the smallest limit, 32 MiB, which bounds the memory one file can
 * take. The two that stream may be larger.
 */
export const maximumBytes = (kind: FileKind): number =>
  kind === 'package'
    ? MAX_PACKAGE_BYTES
    : kind === 'offline-verifier'
      ? MAX_VERIFIER_BYTES
      : MAX_TEXT_EVIDENCE_BYTES
