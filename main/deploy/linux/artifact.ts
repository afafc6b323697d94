/*
 * Finds the signed Linux release below the home directory, verifies it, and opens it for a machine
 * once that machine's facts were held against it. `resolve` gives a candidate with digests and
 * size, its `authorize` gives an admission, and `openBundle` of that yields the entries. The
 * verified bundle itself stays inside these closures.
 */
import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import {
  authorizeProductionLinuxDeployBundle,
  openVerifiedProductionLinuxDeployBundle,
  verifyProductionLinuxDeployBundle,
} from '../../release/index.ts'
import type { BundleFile, EmbeddedReleaseTrust, VerifiedBundleEntry } from '../../release/index.ts'
import type { LinuxRemotePreflight } from './preflight.ts'
import { LINUX_RELEASE_MAX_FILES, LINUX_RELEASE_MAX_TOTAL_BYTES } from './release-records.ts'
import type { ReleaseFile } from './release-records.ts'

/** A signed release that lies on this machine. */
export interface LinuxArtifactCandidate {
  readonly version: string
  /** Of the package alone. */
  readonly sha256: string
  readonly manifestSha256: string
  /** Of all files together. */
  readonly bundleBytes: number
  readonly authorize: (preflight: LinuxRemotePreflight) => LinuxArtifactAdmission
}

/** The same release, for one machine that may have it. */
export interface LinuxArtifactAdmission extends Omit<LinuxArtifactCandidate, 'authorize'> {
  readonly sourceRevision: string
  readonly files: readonly ReleaseFile[]
  readonly openBundle: () => AsyncIterable<VerifiedBundleEntry>
}

export interface LinuxArtifactAuthority {
  readonly resolve: () => Promise<LinuxArtifactCandidate>
}

const MANIFEST = 'release-manifest.json'

export const linuxRemoteArtifactBundleRoot = (home: string): string =>
  join(home, '.orlend', 'releases', 'linux-x64-glibc', 'current')

/** The time and the trusted keys are the build's own, unless the caller sets them. */
export const makeProductionLinuxArtifactAuthority = (
  home: string,
  verification: { readonly now?: number; readonly trust?: EmbeddedReleaseTrust } = {},
): LinuxArtifactAuthority => ({
  // Nothing is kept between calls; each one checks and verifies the directory again.
  async resolve() {
    const bundleDirectory = linuxRemoteArtifactBundleRoot(home)
    // With lstat a symbolic link is seen as a link and refused, where stat would follow it to a
    // directory.
    const entry = await lstat(bundleDirectory)
    // 0o022 are the write bits of group and others: 0o755 passes, 0o775 doesn't. Where the
    // platform has no getuid, the owner is compared with undefined and the bundle is refused.
    if (!entry.isDirectory() || (entry.mode & 0o022) !== 0 || entry.uid !== process.getuid?.()) {
      throw new Error('Linux Remote release bundle is not owner-controlled')
    }
    const bundle = await verifyProductionLinuxDeployBundle({ ...verification, bundleDirectory })
    const { version, sha256 } = bundle
    const { bundleFiles, sourceRevision } = bundle.receipt
    const manifestSha256 = bundleFiles.find(({ file }) => file === MANIFEST)?.sha256
    const bundleBytes = bundleFiles.reduce((sum, { bytes }) => sum + bytes, 0)
    // Written as a negated range so that NaN is refused too. A list without files has no manifest
    // and fails on the first condition.
    if (manifestSha256 === undefined || !(bundleBytes >= 1 && bundleBytes <= LINUX_RELEASE_MAX_TOTAL_BYTES)) {
      throw new Error('signed Linux bundle inventory is invalid')
    }
    const release = { version, sha256, manifestSha256, bundleBytes }
    return {
      ...release,
      // Two facts come from the preflight, the rest of the target is fixed here. The installed
      // version is left out, not set to undefined, when there is none.
      authorize: ({ libcVersion, installedVersion }) => {
        const admission = authorizeProductionLinuxDeployBundle(bundle, {
          remoteTarget: {
            distribution: 'ubuntu',
            distributionVersion: '24.04',
            architecture: 'x86_64',
            libcFamily: 'glibc',
            libcVersion,
          },
          ...(installedVersion !== undefined && { installedVersion }),
        })
        return {
          ...release,
          sourceRevision,
          files: inventoryOf(bundleFiles),
          // Opens by the admission and not by the bundle, so the files can't be read from here
          // without an authorization.
          openBundle: () => openVerifiedProductionLinuxDeployBundle(admission),
        }
      },
    }
  },
})

/**
 * A list of exactly the maximum length still passes.
 */
function inventoryOf(bundleFiles: readonly BundleFile[]): readonly ReleaseFile[] {
  if (bundleFiles.length > LINUX_RELEASE_MAX_FILES) {
    throw new Error('signed Linux bundle inventory exceeds installer policy')
  }
  return bundleFiles.map(({ file, bytes, sha256 }) => ({ name: file, bytes, sha256 }))
}
