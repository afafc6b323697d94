/*
 * Turns an untrusted value into a keyring of Ed25519 public keys, or throws. Each key is decoded
 * by itself first: its members, its PEM block, its fingerprint and the times of its life. The
 * rules between keys, such as unique ids and known successors, follow once all keys are decoded.
 * The hash of a keyring is taken from the decoded form, so only a valid keyring has one.
 */
import { createPublicKey } from 'node:crypto'
import type { KeyObject } from 'node:crypto'
import { releaseJson } from './release-json.ts'
import {
  must,
  requireInteger,
  requireIsoTimestamp,
  requireKeyId,
  requireMembers,
  requireRecord,
  requireSha256,
  sha256Of,
} from './field-rules.ts'

/**
 * A retired key must have signingEndsAt and a revoked one revokedAt; isCoherent enforces this, as
 * the type alone does not.
 */
export interface ReleaseKey {
  readonly keyId: string
  readonly algorithm: 'ed25519'
  readonly publicKeyPem: string
  readonly fingerprintSha256: string
  readonly status: 'active' | 'retired' | 'revoked'
  readonly validFrom: string
  readonly signingEndsAt?: string
  readonly revokedAt?: string
  readonly supersededBy?: string
}

export interface LinuxReleaseKeyring {
  readonly schema: 'orlend/linux-release-keyring/v1'
  readonly revision: number
  readonly keys: readonly ReleaseKey[]
}

export function decodeLinuxReleaseKeyring(value: unknown): LinuxReleaseKeyring {
  const keyring = requireMembers(value, 'Linux release keyring', ['schema', 'revision', 'keys'])
  const schema = 'orlend/linux-release-keyring/v1'
  must(keyring.schema === schema, 'unsupported Linux release keyring')
  const revision = requireInteger(keyring.revision, 'keyring revision')
  must(Array.isArray(keyring.keys), 'malformed Linux release keyring')
  must(keyring.keys.length > 0, 'Linux release keyring has no trusted keys')
  const keys = keyring.keys.map(decodeReleaseKey)
  // Names that occur twice collapse in the set, so a smaller size than the list reveals a
  // duplicate.
  const ids = new Set(keys.map(({ keyId }) => keyId))
  must(ids.size === keys.length, 'duplicate Linux release key id')
  // This needs the ids of all keys, since a successor may stand before or after the key it
  // replaces. A key may lack a successor but cannot name itself.
  for (const { keyId, supersededBy } of keys) {
    const known = supersededBy === undefined || (supersededBy !== keyId && ids.has(supersededBy))
    must(known, 'release key rotation target is not in the keyring')
  }
  return { schema, revision, keys }
}

/** The same for every order in which the members may stand in a file. */
export const releaseKeyringSha256 = (value: unknown): string =>
  sha256Of(releaseJson(decodeLinuxReleaseKeyring(value)))

const KEY_MEMBERS = [
  'keyId',
  'algorithm',
  'publicKeyPem',
  'fingerprintSha256',
  'status',
  'validFrom',
] as const
const OPTIONAL_KEY_MEMBERS = ['signingEndsAt', 'revokedAt', 'supersededBy'] as const

function decodeReleaseKey(value: unknown): ReleaseKey {
  const label = 'release key'
  const found = requireRecord(value, label)
  // The optional members that are present join the required names, and the whole is then checked
  // exactly. A key with revokedAt must have seven members, and an unknown one is still refused.
  const optional = OPTIONAL_KEY_MEMBERS.filter((name) => Object.hasOwn(found, name))
  const source = requireMembers(found, label, [...KEY_MEMBERS, ...optional])

  const keyId = requireKeyId(source.keyId)
  must(source.algorithm === 'ed25519', 'unsupported release key algorithm')
  const publicKey = readPublicKey(source.publicKeyPem)
  const fingerprintSha256 = requireSha256(source.fingerprintSha256, 'release key fingerprint')
  // The declared algorithm is only a text. This looks at the key itself, as a PEM block of the
  // same form can hold another type, such as RSA.
  must(publicKey.asymmetricKeyType === 'ed25519', 'release key must be an Ed25519 public key')
  // Ties the stated fingerprint to the key material, so changing either alone refuses the entry.
  must(publicKeyFingerprint(publicKey) === fingerprintSha256, 'release key fingerprint mismatch')
  const { status } = source
  must(status === 'active' || status === 'retired' || status === 'revoked', 'invalid release key status')

  // The optional times and the successor are added only where the source has them, so an absent
  // member stays absent and does not appear as undefined.
  const key: ReleaseKey = {
    keyId,
    algorithm: 'ed25519',
    publicKeyPem: source.publicKeyPem as string,
    fingerprintSha256,
    status,
    validFrom: requireIsoTimestamp(source.validFrom, 'key valid-from time'),
    ...('signingEndsAt' in source && {
      signingEndsAt: requireIsoTimestamp(source.signingEndsAt, 'key signing-end time'),
    }),
    ...('revokedAt' in source && { revokedAt: requireIsoTimestamp(source.revokedAt, 'key revocation time') }),
    ...('supersededBy' in source && { supersededBy: requireKeyId(source.supersededBy) }),
  }
  must(isCoherent(key), 'incoherent release key lifecycle')
  return key
}

function isCoherent({ status, validFrom, signingEndsAt, revokedAt }: ReleaseKey): boolean {
  if (status === 'retired' && signingEndsAt === undefined) return false
  if (status === 'revoked' && revokedAt === undefined) return false
  // An end must lie strictly after the start: a key that ends at the very moment it becomes valid
  // is refused.
  return [signingEndsAt, revokedAt].every(
    (end) => end === undefined || Date.parse(end) > Date.parse(validFrom),
  )
}

/** `createPublicKey` alone would also take a private key and a certificate. */
function readPublicKey(pem: unknown): KeyObject {
  const refusal = 'invalid release public key'
  // White space before the block is tolerated. The size is limited before the text reaches the
  // parser.
  const isBlock = typeof pem === 'string' && pem.trimStart().startsWith('-----BEGIN PUBLIC KEY-----')
  must(isBlock && Buffer.byteLength(pem) <= 8192, refusal)
  try {
    return createPublicKey(pem)
  } catch {
    // Replaces the parser's own error, so that every unreadable key gives the same message.
    throw new Error(refusal)
  }
}

/**
 * Hashes the DER encoding of the key and not the PEM text, so line breaks or spaces in the PEM do
 * not change the fingerprint.
 */
export const publicKeyFingerprint = (key: KeyObject): string =>
  sha256Of(key.export({ type: 'spki', format: 'der' }))
