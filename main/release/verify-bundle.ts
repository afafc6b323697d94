/*
 * Takes a release bundle directory from unread files to a frozen receipt, or throws. The metadata
 * is read once and those same bytes are used for parsing, digests and signature checks. Trust is
 * built in order: pinned keyring, key, signatures, validity period, and only then the directory
 * listing, the payloads and the compatibility with this build. Until the signatures have passed,
 * whatever the manifest says is only a claim.
 */
import { CURRENT_STATION_PROTOCOL_SUPPORT, negotiateStationProtocol } from '../station/index.ts'
import {
  LINUX_RELEASE_CHECKSUMS,
  LINUX_RELEASE_KEYRING,
  LINUX_RELEASE_MANIFEST,
  LINUX_RELEASE_SIGNATURE,
  MAX_METADATA_BYTES,
} from './bundle-files.ts'
import { parseReleaseJson } from './release-json.ts'
import { holds, must, sha256Of } from './field-rules.ts'
import { decodeLinuxReleaseKeyring } from './keyring.ts'
import { decodeLinuxReleaseManifest, LINUX_RELEASE_CLOCK_SKEW_MS, LINUX_RELEASE_TARGET } from './manifest.ts'
import type { LinuxReleaseManifest } from './manifest.ts'
import { requireExactDirectoryInventory, validatePayloads } from './payloads.ts'
import { readRegularFileBytes } from './regular-file.ts'
import { decodeLinuxReleaseSignature, verifyMetadataSignatures } from './signature.ts'
import type { LinuxReleaseSignature } from './signature.ts'
import { requirePinnedKey, requirePinnedKeyring, selectTrustedKey } from './trusted-key.ts'
import type { BundleFile, LinuxReleasePins, LinuxReleaseVerificationReceipt } from './types.ts'

/**
 * The pins are fields of the input itself, which is why the whole input is passed on where pins
 * are expected.
 */
interface LinuxReleaseVerificationInput extends LinuxReleasePins {
  readonly bundleDirectory: string
  readonly packageIdentity: {
    readonly packageName: string
    readonly version: string
    readonly architecture: string
  }
  readonly trustedKeyring: unknown
  readonly now: number
}

/** Fails with the first thing that is wrong. Keys come from the trusted keyring alone, never from the bundle. */
export async function verifyLinuxReleaseBundle(
  input: LinuxReleaseVerificationInput,
): Promise<LinuxReleaseVerificationReceipt> {
  const { bundleDirectory: directory, now } = input
  const metadata = await readMetadata(directory)
  const manifest = decodeLinuxReleaseManifest(metadata.manifest.value)
  const signature = decodeLinuxReleaseSignature(metadata.signature.value)
  const keyring = requirePinnedKeyring(input.trustedKeyring, input)
  // The bundled keyring serves only for this comparison: trusted revision 4 accepts a bundle
  // carrying 3 or 4, but not 5.
  must(keyring.revision >= metadata.keyring.revision, 'trusted keyring is older than the bundled keyring')
  // The list is rebuilt from the manifest and must equal the file byte for byte, order and last
  // newline included. That way the two signed files can't disagree about a digest.
  const checksums = Buffer.from(checksumText(manifest.files))
  must(checksums.equals(metadata.checksums), 'Linux release checksum inventory mismatch')

  const key = selectTrustedKey(keyring, manifest, signature, now)
  requirePinnedKey(key, input)
  // The manifest goes in as the raw bytes read from disk; serializing the decoded value again
  // could give other bytes and another digest.
  verifyMetadataSignatures(signature, key, metadata.manifest.bytes, checksums)
  must(isCurrent(manifest, signature, now), 'Linux release metadata is not currently valid')

  // A manifest can't contain its own digest, so the three metadata files are described from the
  // bytes already in memory. Fresh objects keep other manifest fields out of the receipt and leave
  // the manifest's own entries unfrozen.
  const bundleFiles = [
    ...manifest.files.map(({ file, bytes, sha256 }) => ({ file, bytes, sha256 })),
    described(LINUX_RELEASE_MANIFEST, metadata.manifest.bytes),
    described(LINUX_RELEASE_SIGNATURE, metadata.signature.bytes),
    described(LINUX_RELEASE_CHECKSUMS, checksums),
  ].toSorted((a, b) => (a.file < b.file ? -1 : 1))
  // The expected list must be complete by now, as it includes the metadata files as well as those
  // the manifest names.
  await requireExactDirectoryInventory(directory, bundleFiles)
  await validatePayloads(directory, manifest)
  validateCompatibility(manifest, input)

  // Object.freeze is shallow, so the list and its entries are frozen one by one. filesVerified
  // counts the manifest's files only: with 5 of them, bundleFiles has 8 entries.
  return Object.freeze({
    schema: 'orlend/linux-release-verification-receipt/v1',
    ok: true,
    version: manifest.release.version,
    sourceRevision: manifest.source.revision,
    target: LINUX_RELEASE_TARGET,
    keyId: key.keyId,
    keyringRevision: keyring.revision,
    signedAt: signature.signedAt,
    expiresAt: manifest.release.expiresAt,
    filesVerified: manifest.files.length,
    bundleFiles: Object.freeze(bundleFiles.map((file) => Object.freeze(file))),
    packageFile: manifest.package.file,
    packageBytes: manifest.package.bytes,
    packageSha256: manifest.package.sha256,
  })
}

async function readMetadata(directory: string) {
  const read = (file: string) => readRegularFileBytes(directory, file, MAX_METADATA_BYTES)
  const readJson = async (file: string, label: string) => {
    const bytes = await read(file)
    return { bytes, value: parseReleaseJson(bytes, label) }
  }
  // The reads run side by side, so if several files are bad, the error reported is the one that
  // comes first in time.
  const [manifest, signature, checksums, keyring] = await Promise.all([
    readJson(LINUX_RELEASE_MANIFEST, 'Linux release manifest'),
    readJson(LINUX_RELEASE_SIGNATURE, 'Linux release signature'),
    read(LINUX_RELEASE_CHECKSUMS),
    readJson(LINUX_RELEASE_KEYRING, 'Linux release keyring').then(({ value }) =>
      decodeLinuxReleaseKeyring(value),
    ),
  ])
  return { manifest, signature, checksums, keyring }
}

/** Sorted by the code units of the whole line, so by digest first. */
export const checksumText = (files: readonly BundleFile[]): string =>
  files
    .map(({ file, sha256 }) => `${sha256}  ${file}\n`)
    .toSorted()
    .join('')

const described = (file: string, bytes: Buffer): BundleFile => ({
  file,
  bytes: bytes.length,
  sha256: sha256Of(bytes),
})

/**
 * The skew forgives clocks that disagree about creation and signing, so a release signed slightly
 * before its creation time still passes. Expiry gets no such allowance: at the exact millisecond
 * of expiresAt the release is current, one later it is not.
 */
function isCurrent(
  { release }: LinuxReleaseManifest,
  { signedAt }: LinuxReleaseSignature,
  now: number,
): boolean {
  const created = Date.parse(release.createdAt)
  const signed = Date.parse(signedAt)
  const expires = Date.parse(release.expiresAt)
  const skew = LINUX_RELEASE_CLOCK_SKEW_MS
  return (
    created <= now + skew &&
    signed <= now + skew &&
    signed >= created - skew &&
    signed <= expires &&
    expires >= now
  )
}

/** Which machine gets the release, and what runs there now, is compared when the bundle is authorized. */
function validateCompatibility(
  manifest: LinuxReleaseManifest,
  { packageIdentity }: LinuxReleaseVerificationInput,
): void {
  // The package identity is supplied by the caller, not read from the package here.
  const { name: packageName } = manifest.package
  const { debArchitecture: architecture } = manifest.target
  must(
    holds(packageIdentity, { packageName, version: manifest.release.version, architecture }),
    'deb metadata does not match the signed release manifest',
  )
  must(
    negotiateStationProtocol(manifest.stationProtocol, CURRENT_STATION_PROTOCOL_SUPPORT)._tag === 'selected',
    'release Station protocol has no exact version in common with the selected peer',
  )
}
