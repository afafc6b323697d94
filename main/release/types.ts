import type { Readable } from 'node:stream'

/** A file of a release bundle, as the signed manifest describes it. */
export interface BundleFile {
  readonly file: string
  readonly bytes: number
  readonly sha256: string
}

/** What a verified bundle is. It lives in memory only. */
export interface LinuxReleaseVerificationReceipt {
  readonly schema: 'orlend/linux-release-verification-receipt/v1'
  readonly ok: true
  readonly version: string
  readonly sourceRevision: string
  readonly target: LinuxReleaseTarget
  readonly keyId: string
  readonly keyringRevision: number
  readonly signedAt: string
  readonly expiresAt: string
  readonly filesVerified: number
  /** Every file of the bundle, by name. */
  readonly bundleFiles: readonly BundleFile[]
  readonly packageFile: string
  readonly packageBytes: number
  readonly packageSha256: string
}

export interface LinuxReleaseTarget {
  readonly os: 'linux'
  readonly distribution: 'ubuntu'
  readonly distributionVersion: '24.04'
  readonly architecture: 'x64'
  readonly machine: 'x86_64'
  readonly debArchitecture: 'amd64'
  readonly libc: { readonly family: 'glibc'; readonly minimumVersion: '2.39' }
  readonly packageKind: 'deb'
}

/** A verified bundle. Only the authority makes one; a copy of it is worth nothing. */
export interface ProductionLinuxDeployBundleCandidate {
  /** Size and digest of the package alone. */
  readonly bytes: number
  readonly sha256: string
  readonly version: string
  readonly receipt: LinuxReleaseVerificationReceipt
}

/** A verified bundle that one Remote may get. */
export interface ProductionLinuxDeployBundleAdmission extends ProductionLinuxDeployBundleCandidate {
  /** Nobody has read the package's own metadata yet: the Remote does, before it changes anything. */
  readonly remoteDebInspection: 'required-before-mutation'
}

/** What the preflight found on the Remote. */
export interface LinuxDeployRemoteTarget {
  readonly distribution: string
  readonly distributionVersion: string
  /** As the machine itself names it: "x86_64". */
  readonly architecture: string
  readonly libcFamily: string
  readonly libcVersion: string
}

export interface VerifiedBundleEntry {
  readonly name: string
  readonly bytes: number
  readonly sha256: string
  /** Exactly `bytes` long. Read it to its end before you ask for the next entry, which closes it. */
  readonly stream: Readable
}

/** What the build says about the keys that may sign a release. While it is not configured every pin is null. */
export interface LinuxReleaseTrustPolicy {
  readonly schema: 'orlend/linux-release-trust-policy/v1'
  readonly state: 'unconfigured' | 'configured'
  readonly issuedAt: string | null
  readonly expiresAt: string | null
  readonly trustedKeyringRevision: number | null
  readonly trustedKeyringSha256: string | null
  readonly trustedKeyId: string | null
  readonly trustedKeyFingerprintSha256: string | null
}

/** They come with the build, never with a bundle. */
export type LinuxReleasePins = Pick<
  LinuxReleaseTrustPolicy,
  'trustedKeyringRevision' | 'trustedKeyringSha256' | 'trustedKeyId' | 'trustedKeyFingerprintSha256'
>

/** The policy with the keyring that its pins name. */
export interface EmbeddedReleaseTrust {
  readonly policy: LinuxReleaseTrustPolicy
  readonly keyring: unknown
}
