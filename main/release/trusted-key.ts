/*
 * Decides which key may vouch for a release. The keyring must first match the pinned revision and
 * digest; then a key is selected from it by the id that manifest and signature share, and last
 * that key is compared with its own pins. Each step throws on failure.
 */
import { must, requireInteger, requireKeyId, requireSha256 } from './field-rules.ts'
import { decodeLinuxReleaseKeyring, releaseKeyringSha256 } from './keyring.ts'
import type { LinuxReleaseKeyring, ReleaseKey } from './keyring.ts'
import type { LinuxReleaseManifest } from './manifest.ts'
import type { LinuxReleaseSignature } from './signature.ts'
import type { LinuxReleasePins } from './types.ts'

export function requirePinnedKeyring(trustedKeyring: unknown, pins: LinuxReleasePins): LinuxReleaseKeyring {
  const keyring = decodeLinuxReleaseKeyring(trustedKeyring)
  const revision = requireInteger(pins.trustedKeyringRevision, 'trusted keyring revision')
  const sha256 = requireSha256(pins.trustedKeyringSha256, 'trusted keyring SHA-256')
  must(
    keyring.revision === revision && releaseKeyringSha256(keyring) === sha256,
    'release keyring does not match the independently pinned revision and digest',
  )
  return keyring
}

export function selectTrustedKey(
  { revision, keys }: LinuxReleaseKeyring,
  { trust }: LinuxReleaseManifest,
  { keyId, signedAt }: LinuxReleaseSignature,
  now: number,
): ReleaseKey {
  // The manifest is not verified yet when it names its key here; the signature check that follows
  // with this key confirms the claim.
  must(
    revision >= trust.minimumKeyringRevision && keyId === trust.keyId,
    'release keyring or signature key does not match policy',
  )
  const key = keys.find((candidate) => candidate.keyId === keyId)
  must(key !== undefined, 'release signature key is not trusted')
  // A revocation may be announced ahead of its time: until then the key stays "active".
  const revoked =
    key.status === 'revoked' || (key.revokedAt !== undefined && Date.parse(key.revokedAt) <= now)
  // Revocation is measured against now, not the signing time, so it also rejects releases signed
  // before it.
  must(!revoked, 'release signature key is revoked')
  const signed = Date.parse(signedAt)
  // Both ends of the window are inclusive, and without signingEndsAt it stays open. Only the
  // signing time counts: a release signed in time is still accepted after the window has ended.
  const ended = key.signingEndsAt !== undefined && signed > Date.parse(key.signingEndsAt)
  must(
    signed >= Date.parse(key.validFrom) && !ended,
    'release was signed outside the key authorization window',
  )
  return key
}

export function requirePinnedKey({ keyId, fingerprintSha256 }: ReleaseKey, pins: LinuxReleasePins): void {
  const pinned =
    keyId === requireKeyId(pins.trustedKeyId) &&
    fingerprintSha256 === requireSha256(pins.trustedKeyFingerprintSha256, 'trusted release key fingerprint')
  must(pinned, 'release key does not match the independently pinned trust root')
}
