/*
 * Brings a signed Linux bundle from a directory to readable files in three steps: verifying gives
 * a candidate, authorizing it for a target gives an admission, and opening that yields the files
 * one by one. The directory and the list of verified files stay in two private maps keyed by those
 * objects. The steps therefore need this order, the same process and the very objects that were
 * returned. Files are hashed again on opening, because the directory may have changed since.
 */
import { lstat, realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { Readable } from 'node:stream'
import { LINUX_RELEASE_MANIFEST, MAX_METADATA_BYTES } from './bundle-files.ts'
import { embeddedProductionLinuxReleaseTrust, embeddedReleaseTrust } from './embedded-trust.ts'
import { holds, must } from './field-rules.ts'
import { decodeLinuxReleaseManifest, LINUX_RELEASE_TARGET } from './manifest.ts'
import { hashOpenedRegularFile, openUnfollowed, withSize } from './regular-file.ts'
import type {
  BundleFile,
  EmbeddedReleaseTrust,
  LinuxDeployRemoteTarget,
  ProductionLinuxDeployBundleAdmission,
  ProductionLinuxDeployBundleCandidate,
  VerifiedBundleEntry,
} from './types.ts'
import { verifyLinuxReleaseBundle } from './verify-bundle.ts'
import { compareReleaseVersions, supportsLibc } from './versions.ts'

interface BundleState {
  readonly bundleDirectory: string
  readonly bundleFiles: readonly BundleFile[]
}

// What was made here is known by its identity: a copy, however exact, has no state.
const candidateBundleStates = new WeakMap<ProductionLinuxDeployBundleCandidate, BundleState>()
const admittedBundleStates = new WeakMap<ProductionLinuxDeployBundleAdmission, BundleState>()

/** The time and the trusted keys are the build's own, unless the caller sets them. */
export async function verifyProductionLinuxDeployBundle({
  bundleDirectory: path,
  now = Date.now(),
  trust = embeddedReleaseTrust,
}: {
  readonly bundleDirectory: string
  readonly now?: number
  readonly trust?: EmbeddedReleaseTrust
}): Promise<ProductionLinuxDeployBundleCandidate> {
  // Later steps open files under this resolved path, so a change of working directory in between
  // does not matter.
  const bundleDirectory = await requireRealDirectory(resolve(path))
  must(Number.isSafeInteger(now) && now >= 0, 'Linux deploy verification time is invalid')
  // Comes before any file of the bundle is read: without a valid trust policy the call ends here.
  const { keyring: trustedKeyring, ...pins } = embeddedProductionLinuxReleaseTrust(trust, now)
  // The identity comes from a manifest whose signature is still unchecked, so it just tells the
  // verifier what to expect. The candidate is filled from the receipt instead.
  const receipt = await verifyLinuxReleaseBundle({
    bundleDirectory,
    packageIdentity: await readCandidateManifestIdentity(bundleDirectory),
    trustedKeyring,
    ...pins,
    now,
  })
  const { packageBytes: bytes, packageSha256: sha256, version, bundleFiles } = receipt
  const candidate = Object.freeze({ bytes, sha256, version, receipt })
  candidateBundleStates.set(candidate, { bundleDirectory, bundleFiles })
  return candidate
}

async function requireRealDirectory(path: string): Promise<string> {
  // lstat does not follow links, so a path that is itself a link is refused, while links among its
  // parents are resolved. A path that does not exist fails with the error of lstat.
  const real = (await isDirectory(path)) ? await realpath(path) : undefined
  must(
    real !== undefined && (await isDirectory(real)),
    'Linux deploy release bundle is not a regular directory',
  )
  return real
}

const isDirectory = async (path: string) => (await lstat(path)).isDirectory()

/** What the bundle says of itself, while nobody has looked at its signature yet. */
async function readCandidateManifestIdentity(bundleDirectory: string) {
  // The size is held to between 1 byte and 512 KiB before the text is read into memory.
  const { handle } = await withSize(
    await openUnfollowed(join(bundleDirectory, LINUX_RELEASE_MANIFEST)),
    1,
    MAX_METADATA_BYTES,
    'Linux deploy release manifest is not a bounded file',
  )
  const text = await handle.readFile('utf8').finally(() => handle.close())
  const manifest = decodeLinuxReleaseManifest(parseManifest(text))
  return {
    packageName: manifest.package.name,
    version: manifest.release.version,
    architecture: manifest.target.debArchitecture,
  }
}

function parseManifest(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('Linux deploy release manifest is not valid JSON')
  }
}

/** Each call gives an admission of its own, and the candidate stays good for further ones. */
export function authorizeProductionLinuxDeployBundle(
  candidate: ProductionLinuxDeployBundleCandidate,
  target: { readonly remoteTarget: LinuxDeployRemoteTarget; readonly installedVersion?: string },
): ProductionLinuxDeployBundleAdmission {
  const state = candidateBundleStates.get(candidate)
  must(state !== undefined, 'Linux deploy candidate was not minted here')
  const { remoteTarget, installedVersion } = target
  // The remote's architecture is compared with the machine name of the release target, hence the
  // renaming.
  const { distribution, distributionVersion, machine: architecture } = LINUX_RELEASE_TARGET
  must(
    holds(remoteTarget, { distribution, distributionVersion, architecture }) &&
      supportsLibc(remoteTarget.libcFamily, remoteTarget.libcVersion),
    'Linux deploy Remote preflight target is unsupported',
  )
  // Without an installed version there is nothing to downgrade. The same version passes too, since
  // its comparison gives 0.
  must(
    installedVersion === undefined || isForward(installedVersion, candidate.version),
    'Linux deployment refuses a downgrade; forward repair requires a newer signed release',
  )
  const admission = Object.freeze({ ...candidate, remoteDebInspection: 'required-before-mutation' as const })
  admittedBundleStates.set(admission, state)
  return admission
}

/**
 * Versions that cannot be compared count as a downgrade, so the deployment is refused rather than
 * let through.
 */
function isForward(installed: string, next: string): boolean {
  try {
    return compareReleaseVersions(next, installed) >= 0
  } catch {
    return false
  }
}

/** Every file of the bundle by name, each compared once more with what was verified. */
export function openVerifiedProductionLinuxDeployBundle(
  admission: ProductionLinuxDeployBundleAdmission,
): AsyncGenerator<VerifiedBundleEntry, void, undefined> {
  // Checked here and not in the generator, whose body would wait for the first entry to be asked
  // for. A wrong admission thus fails at the call.
  const state = admittedBundleStates.get(admission)
  must(state !== undefined, 'Linux deploy bundle admission was not minted here')
  return openEntries(state)
}

async function* openEntries({ bundleDirectory, bundleFiles }: BundleState) {
  const changed = 'signed Linux deploy bundle changed after verification'
  // One file is open at a time. Asking for the next entry, or leaving the loop early, runs the
  // finally block and destroys the stream, so each entry has to be read to its end first.
  for (const { file, bytes, sha256 } of bundleFiles) {
    // The lower and upper bound are the same, so the size must match exactly.
    const opened = await withSize(await openUnfollowed(join(bundleDirectory, file)), bytes, bytes, changed)
    let stream: Readable | undefined
    try {
      // Hash and stream use one handle, so a file put under the same name in between is not what
      // gets read.
      must((await hashOpenedRegularFile(opened, file)) === sha256, changed)
      // The end is inclusive: 10 bytes are 0 to 9. The explicit start does not depend on where
      // hashing left the handle, and closing is left to the finally block.
      stream = opened.handle.createReadStream({ start: 0, end: bytes - 1, autoClose: false })
      yield Object.freeze({ name: file, bytes, sha256, stream })
    } finally {
      stream?.destroy()
      await opened.handle.close()
    }
  }
}
