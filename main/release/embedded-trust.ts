/*
 * Holds the trust policy built into the program and turns it into the keyring and pins for the
 * verifier. As it stands the policy is unconfigured, so verifying with it is refused.
 */
import { must, requireIsoTimestamp } from './field-rules.ts'
import type { EmbeddedReleaseTrust, LinuxReleasePins } from './types.ts'

/** Release authority fills this in when it cuts a release whose bundles may be installed. */
export const embeddedReleaseTrust: EmbeddedReleaseTrust = {
  policy: {
    schema: 'orlend/linux-release-trust-policy/v1',
    state: 'unconfigured',
    issuedAt: null,
    expiresAt: null,
    trustedKeyringRevision: null,
    trustedKeyringSha256: null,
    trustedKeyId: null,
    trustedKeyFingerprintSha256: null,
  },
  keyring: null,
}

interface LinuxReleaseTrust extends LinuxReleasePins {
  readonly keyring: unknown
}

/** The verifier checks the pins themselves. */
export function embeddedProductionLinuxReleaseTrust(
  { policy, keyring }: EmbeddedReleaseTrust,
  now: number,
): LinuxReleaseTrust {
  const malformed = 'embedded Linux release trust policy is malformed'
  const { schema, state, issuedAt, expiresAt, ...pins } = policy
  // Four fields named above and four pins make 8. An extra field would otherwise travel on among
  // the pins.
  must(Object.keys(policy).length === 8 && schema === 'orlend/linux-release-trust-policy/v1', malformed)
  must(state !== 'unconfigured', 'production Linux release trust is not configured by release authority')
  must(state === 'configured', malformed)
  const issued = Date.parse(requireIsoTimestamp(issuedAt, 'release trust issue time'))
  const expires = Date.parse(requireIsoTimestamp(expiresAt, 'release trust expiry time'))
  // The moment of issue counts and that of expiry does not: from 100 to 200, both 100 and 199 pass
  // and 200 fails.
  must(issued <= now && now < expires, 'production Linux release trust is not currently valid')
  return { keyring, ...pins }
}
