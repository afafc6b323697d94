/*
 * Decodes the signature file of a Linux release and checks the two Ed25519 signatures in it, one
 * for the manifest and one for the checksum list. Decoding comes first and proves nothing but the
 * shape; verifyMetadataSignatures then ties the decoded values to real bytes and to a key the
 * caller has chosen. A signature covers a small JSON envelope that holds the file's digest, not
 * the file itself.
 */
import { verify } from 'node:crypto'
import { LINUX_RELEASE_CHECKSUMS, LINUX_RELEASE_MANIFEST } from './bundle-files.ts'
import { releaseJson } from './release-json.ts'
import {
  must,
  requiredString,
  requireIsoTimestamp,
  requireKeyId,
  requireMembers,
  requireSha256,
  sha256Of,
} from './field-rules.ts'
import type { ReleaseKey } from './keyring.ts'

interface SignedPart {
  readonly file: string
  readonly sha256: string
  readonly signature: string
}

export interface LinuxReleaseSignature {
  readonly schema: 'orlend/linux-release-signatures/v1'
  readonly algorithm: 'ed25519'
  readonly keyId: string
  readonly signedAt: string
  readonly manifest: SignedPart
  readonly checksums: SignedPart
}

export function decodeLinuxReleaseSignature(value: unknown): LinuxReleaseSignature {
  const label = 'Linux release signature'
  const members = ['schema', 'algorithm', 'keyId', 'signedAt', 'manifest', 'checksums'] as const
  const source = requireMembers(value, label, members)
  const [schema, algorithm] = ['orlend/linux-release-signatures/v1', 'ed25519'] as const
  must(source.schema === schema && source.algorithm === algorithm, 'unsupported Linux release signature')
  return {
    schema,
    algorithm,
    keyId: requireKeyId(source.keyId),
    signedAt: requireIsoTimestamp(source.signedAt, 'release signing time'),
    manifest: decodePart(source.manifest, 'manifest signature', LINUX_RELEASE_MANIFEST),
    checksums: decodePart(source.checksums, 'checksum signature', LINUX_RELEASE_CHECKSUMS),
  }
}

/**
 * The expected file name comes from the caller, so a manifest signature can't stand in the place
 * of the checksum signature.
 */
function decodePart(value: unknown, label: string, file: string): SignedPart {
  const part = requireMembers(value, label, ['file', 'sha256', 'signature'])
  must(part.file === file, `${label} file mismatch`)
  const signature = requiredString(part.signature, `${label} signature`, 128)
  // An Ed25519 signature has 64 bytes, or 512 bits; at 6 bits a character, base64url needs 86
  // characters without padding.
  must(/^[\w-]{86}$/.test(signature), `invalid ${label} signature`)
  return { file, signature, sha256: requireSha256(part.sha256, `${label} SHA-256`) }
}

export function verifyMetadataSignatures(
  signature: LinuxReleaseSignature,
  { publicKeyPem }: ReleaseKey,
  manifest: Buffer,
  checksums: Buffer,
): void {
  // The envelope holds only digests, so without this comparison a valid signature would say
  // nothing about the bytes passed in.
  const exact =
    sha256Of(manifest) === signature.manifest.sha256 && sha256Of(checksums) === signature.checksums.sha256
  must(exact, 'signed Linux release metadata digest mismatch')
  for (const part of [signature.manifest, signature.checksums]) {
    const envelope = Buffer.from(metadataSignatureEnvelope(signature, part))
    // Ed25519 hashes internally, so Node takes null in place of a digest algorithm.
    const valid = verify(null, envelope, publicKeyPem, Buffer.from(part.signature, 'base64url'))
    must(valid, 'Linux release metadata signature is invalid')
  }
}

/** What is signed in place of a file: its digest, with the key and the time of the signing. */
export const metadataSignatureEnvelope = (
  { keyId, signedAt }: Pick<LinuxReleaseSignature, 'keyId' | 'signedAt'>,
  { file, sha256 }: Omit<SignedPart, 'signature'>,
): string =>
  releaseJson({
    schema: 'orlend/linux-release-signing-envelope/v1',
    algorithm: 'ed25519',
    keyId,
    signedAt,
    file,
    sha256,
  })
