/*
 * Builds a complete signed release bundle on disk, together with the trust settings that accept
 * it. The order follows the digests: the package comes first, then the receipts that name it, then
 * the manifest over these files, the checksums, the signatures and at last the trust policy that
 * pins the keyring. A caller can alter a document by name just before it is written or used, and
 * what is made later from its digest follows the altered content. So a test can present a release
 * that is wrong in one place and rightly signed.
 */
import { generateKeyPairSync, sign } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { packageFileName, REQUIRED_FIXED_FILES } from './bundle-files.ts'
import { releaseJson } from './release-json.ts'
import { EVIDENCE_TARGET, LINUX_CI_EVIDENCE_TARGET } from './evidence/ci-evidence.ts'
import { REQUIRED_CI_GATES } from './evidence/receipts.ts'
import { expectedProperties } from './evidence/supply-chain.ts'
import { sha256Of } from './field-rules.ts'
import { publicKeyFingerprint, releaseKeyringSha256 } from './keyring.ts'
import { LINUX_RELEASE_TARGET, LINUX_RELEASE_UNSUPPORTED } from './manifest.ts'
import { metadataSignatureEnvelope } from './signature.ts'
import type { BundleFile, EmbeddedReleaseTrust } from './types.ts'
import { checksumText } from './verify-bundle.ts'

export const RELEASED_AT = Date.parse('2027-03-01T12:00:00.000Z')
export const VERSION = '1.2.9'
export const PACKAGE_FILE = packageFileName(VERSION)

/**
 * Minutes relative to the release, negative for earlier: at(-30) is 11:30 UTC on that day, at(1)
 * is 12:01.
 */
const at = (minutes: number) => new Date(RELEASED_AT + minutes * 60_000).toISOString()
/**
 * Counted in minutes, to be multiplied and passed to the function above.
 */
const DAY = 24 * 60
/**
 * 40 hexadecimal digits, the length of a SHA-1 commit id.
 */
const revision = 'a1'.repeat(20)
const keyId = 'release-2027'

// oxlint-disable-next-line typescript/no-explicit-any
type Change = (document: any) => unknown

/** Changes a document before it is hashed and signed. All that binds it stays right. */
export type Changes = Readonly<Record<string, Change>>

export interface ReleaseBundle {
  readonly directory: string
  readonly trust: EmbeddedReleaseTrust
}

/** A bundle as the release pipeline makes it, with a key of its own. */
export function makeReleaseBundle(
  directory: string,
  changes: Changes = {},
  writePackage = (path: string): BundleFile => describe(path, 'The package.'),
): ReleaseBundle {
  mkdirSync(directory)
  // A change may alter the document in place and return nothing, or return a replacement. It must
  // not return something by accident, since that would become the document. A name that is not
  // used below is ignored without an error, so a misspelled one changes nothing.
  const changed = <Document>(name: string, document: Document): Document =>
    (changes[name]?.(document) as Document | undefined) ?? document
  const written = new Map<string, BundleFile>()
  const write = (name: string, document: unknown): BundleFile => {
    // The round trip through JSON gives the change a copy of its own. Objects shared between
    // documents or repeated within one, such as the packages and the witness, are separated by it,
    // so altering one place leaves the others as they were.
    const content = changed(name, JSON.parse(JSON.stringify(document)) as unknown)
    // A string is written as it stands, anything else in the canonical form. A change can
    // therefore return a string to break the form on purpose.
    const text = typeof content === 'string' ? content : releaseJson(content)
    const file = describe(join(directory, name), text)
    // The digest is kept by file name, for the list in the manifest.
    written.set(name, file)
    return file
  }

  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  // A change under this name reaches both the keyring copied into the bundle and the digest pinned
  // in the policy, so the two still agree. A change under release-keyring.json touches the bundled
  // copy alone.
  const keyring = changed('trusted keyring', {
    schema: 'orlend/linux-release-keyring/v1',
    revision: 3,
    keys: [
      {
        keyId,
        algorithm: 'ed25519',
        publicKeyPem: publicKey.export({ type: 'spki', format: 'pem' }),
        fingerprintSha256: publicKeyFingerprint(publicKey),
        status: 'active',
        validFrom: at(-100 * DAY),
      },
    ],
  })

  // Comes before the receipts, because the CI evidence, the qualification and the promotion
  // receipt all carry its digest.
  const deb = writePackage(join(directory, PACKAGE_FILE))
  written.set(PACKAGE_FILE, deb)
  const cleanEnd = { cleanShutdown: true, tempRootRemoved: true }
  // The order matters to tests that pick entries by index: 1 is the build receipt and 6 the
  // unpacked archive. The build receipt is listed as inventory.json, the name that overrides its
  // own after the spread. The archive is only described here and not written into the bundle.
  const ciFiles = [
    { ...deb, scope: 'release' },
    {
      ...write('build-receipt.json', {
        schema: 'orlend/linux-ci-inventory/v1',
        target: EVIDENCE_TARGET,
        source: { commit: revision },
      }),
      file: 'inventory.json',
    },
    write('test-receipt.json', {
      schema: 'orlend/linux-ci-test-receipt/v1',
      ok: true,
      target: EVIDENCE_TARGET,
      gates: REQUIRED_CI_GATES.map((name) => ({ name, status: 'passed' })),
    }),
    write('package-audit.json', {
      ok: true,
      package: 'orlend',
      version: VERSION,
      architecture: 'amd64',
      chromeSandboxMode: '0755',
      appArmor: 'userns',
    }),
    write('packaged-pty-smoke.json', { ok: true, backend: 'pty', packagedPlacement: true, ...cleanEnd }),
    write('packaged-runtime-smoke.json', {
      ok: true,
      display: 'xvfb',
      workCli: 'ok',
      browserCli: 'ok',
      rendererSandbox: { noNewPrivs: true, seccomp: true, renderers: 2 },
      appArmor: 'orlend',
      tcpListeners: 0,
      debugAuthority: false,
      secretBearingOutput: false,
      ...cleanEnd,
    }),
    { file: 'unpacked/orlend.tar.gz', bytes: 10, sha256: sha256Of('unpacked') },
  ]
  // The default scope stands before the spread, so the package keeps its own scope, release. The
  // source date is in seconds, hence the division by 1000.
  const ciEvidence = write('ci-evidence-manifest.json', {
    schema: 'orlend/linux-release-evidence/v1',
    target: LINUX_CI_EVIDENCE_TARGET,
    source: { commit: revision, sourceDateEpoch: RELEASED_AT / 1000 },
    publishable: { format: 'deb', file: deb.file },
    diagnostic: { format: 'tar.gz', file: 'unpacked/orlend.tar.gz' },
    evidence: ciFiles.map((file) => ({ scope: 'evidence', ...file })),
    unsupported: ['linux-arm64', 'musl', 'appimage', 'snap', 'flatpak', 'rpm'],
  })

  // Written before the receipt, whose witnesses quote its name and digest.
  const operatorEvidence = write('station-qualification-evidence.txt', 'Both stations did their work.\n')
  const stationQualification = write(
    'station-qualification-receipt.json',
    qualification(deb, {
      file: operatorEvidence.file,
      evidenceSha256: operatorEvidence.sha256,
      observedAt: at(-30),
    }),
  )
  // Leaves out the byte count; these references consist of name and digest only.
  const named = ({ file, sha256 }: BundleFile) => ({ file, sha256 })
  write('release-promotion-receipt.json', {
    schema: 'orlend/release-promotion-gate/v2',
    ok: true,
    publishable: false,
    releaseAuthorization: 'not-granted',
    sourceCommit: revision,
    qualifications: { macosVerification: 'passed', ubuntu2404X64Package: 'passed' },
    ciEvidence: named(ciEvidence),
    stationQualification: named(stationQualification),
    package: deb,
    workflowRun: { repository: 'orlend/ruvoded', runId: 42, runAttempt: 1 },
  })
  write('release-keyring.json', keyring)

  // Two dependencies, one for each way of proving a license: by the metadata of the package and by
  // a license file with its digest. The inventory and the SBOM are both made from this list, so
  // they agree unless a change alters one of them.
  const packages = [
    dependency('left', 'Apache-2.0 OR MIT', { licenseSource: 'package-metadata' }),
    dependency('right', 'MIT', {
      licenseSource: 'bundled-license-file',
      licenseEvidence: { file: 'LICENSE', sha256: sha256Of('MIT') },
    }),
  ]
  write('dependency-license-inventory.json', {
    schema: 'orlend/dependency-license-inventory/v1',
    sourceRevision: revision,
    unknownLicenseCount: 0,
    packages,
  })
  write('sbom.cdx.json', {
    bomFormat: 'CycloneDX',
    specVersion: '1.6',
    version: 1,
    metadata: {
      component: { version: VERSION, properties: [{ name: 'orlend:source-revision', value: revision }] },
    },
    components: packages.map((entry) => ({
      type: 'library',
      name: entry.name,
      version: entry.version,
      purl: entry.purl,
      licenses: [{ expression: entry.license }],
      properties: Object.entries(expectedProperties(entry)).map(([name, value]) => ({ name, value })),
    })),
  })
  write('CHANGELOG.md', '# 1.2.9\n\nFaster.\n')
  write('source-revision.json', { schema: 'orlend/source-revision/v1', revision })
  write('OPERATIONS.md', 'Settings stand in /home/<user>/.orlend.\n')
  write('SUPPORT.md', 'Ubuntu 24.04 on x86_64.\n')
  write('orlend-linux-verify-x64', 'The verifier.')

  const kinds = [{ kind: 'package', file: PACKAGE_FILE }, ...REQUIRED_FIXED_FILES]
  // The assertion holds only while the required files have all been written above. A newly
  // required file that is not written would give an entry with nothing but its kind, and no error
  // here.
  const files = kinds.map(({ kind, file }) => ({ kind, ...written.get(file)! }))
  const manifest = write('release-manifest.json', {
    schema: 'orlend/linux-release-manifest/v5',
    release: {
      product: 'Orlend Ruvoded',
      version: VERSION,
      channel: 'stable',
      createdAt: at(0),
      expiresAt: at(30 * DAY),
      downloadLocator: `https://orlend.example/orlend-${VERSION}-ubuntu-24.04-x64-release.tar.gz`,
    },
    source: { revision, revisionFile: 'source-revision.json' },
    target: LINUX_RELEASE_TARGET,
    package: { name: 'orlend', kind: 'deb', ...deb },
    stationProtocol: { preferred: 2, compatibleFrom: 2, warnBelow: 2 },
    downgrade: { policy: 'forbid' },
    trust: { algorithm: 'ed25519', keyId, minimumKeyringRevision: 2 },
    files,
    unsupported: LINUX_RELEASE_UNSUPPORTED,
  })
  // Covers the same files as the manifest. The manifest, this list and the signature file are not
  // in it; the first two are signed below.
  const checksums = write('SHA256SUMS', checksumText(files))

  // One minute after the release was created. A change here goes into the signed envelopes as well
  // as the signature file, so the signatures remain right.
  const signing = changed('signing', { keyId, signedAt: at(1) })
  const signed = ({ file, sha256 }: BundleFile) => {
    // The signature covers an envelope with key id, time, file name and digest, not the file
    // itself. Ed25519 brings its own hashing, so sign gets null for the algorithm.
    const envelope = Buffer.from(metadataSignatureEnvelope(signing, { file, sha256 }))
    return { file, sha256, signature: sign(null, envelope, privateKey).toString('base64url') }
  }
  write('release-manifest.sig', {
    schema: 'orlend/linux-release-signatures/v1',
    algorithm: 'ed25519',
    ...signing,
    manifest: signed(manifest),
    checksums: signed(checksums),
  })

  // Made last, from the keyring as it was changed. Nothing in the bundle depends on the policy, so
  // changing it leaves the files on disk untouched.
  const policy = changed('trust policy', {
    schema: 'orlend/linux-release-trust-policy/v1',
    state: 'configured',
    issuedAt: at(-DAY),
    expiresAt: at(300 * DAY),
    trustedKeyringRevision: keyring.revision,
    trustedKeyringSha256: releaseKeyringSha256(keyring),
    trustedKeyId: keyId,
    trustedKeyFingerprintSha256: publicKeyFingerprint(publicKey),
  } as const)
  return { directory, trust: { policy, keyring } }
}

/** Writes the text there. */
function describe(path: string, text: string): BundleFile {
  writeFileSync(path, text)
  // Counts bytes of UTF-8 and not characters, as the size on disk does. The name is what follows
  // the last slash.
  return {
    file: path.slice(path.lastIndexOf('/') + 1),
    bytes: Buffer.byteLength(text),
    sha256: sha256Of(text),
  }
}

/**
 * The fields about the source of the license differ between dependencies and are added last.
 */
const dependency = <License extends object>(name: string, license: string, source: License) => ({
  name,
  version: '1.0.0',
  direct: true,
  development: false,
  license,
  purl: `pkg:npm/${name}@1.0.0`,
  ...source,
})

/**
 * Describes a qualification of two installations that passed, bound to the package and to one
 * witness that serves in all phases. It is completed at 12:05, five minutes after the release, the
 * latest moment that the tests find accepted.
 */
function qualification({ file, sha256 }: BundleFile, witness: object) {
  const installation = (installationId: string, nativePlatform: object) => ({
    installationId,
    appVersion: VERSION,
    nativePlatform,
  })
  const cursor = (eventHome: string) => ({ eventHome, entityHome: 'center', through: '7' })
  // The cursors come in pairs with the same event home, one for receiving and one for
  // acknowledging. All stand at 7, so nothing is left on the way.
  const convergence = {
    commandCenterReceived: cursor('remote'),
    remoteAcknowledgedByCommandCenter: cursor('remote'),
    remoteReceived: cursor('center'),
    commandCenterAcknowledgedByRemote: cursor('center'),
  }
  // One number for all three limits makes a range of a single version. Support for 2 on one side
  // and 3 on the other has no overlap, which the phase without overlap needs.
  const support = (only: number) => ({ preferred: only, compatibleFrom: only, warnBelow: only })
  return {
    schema: 'orlend/station-two-installation-qualification/v1',
    ok: true,
    sourceCommit: revision,
    package: { file, sha256 },
    stationProtocol: 2,
    installations: {
      commandCenter: installation('center', {
        os: 'darwin',
        distribution: 'macos',
        version: '15.4',
        architecture: 'arm64',
      }),
      remote: installation('remote', {
        os: 'linux',
        distribution: 'ubuntu',
        version: '24.04',
        architecture: 'x64',
      }),
    },
    phases: {
      pair: { witness },
      configure: { witness },
      project: { witness },
      report: { witness, convergence },
      status: { witness },
      commandCenterOfflineClaimedTask: { witness, taskId: 'task', advancedState: 'completed' },
      projectResponseRetry: { interruptionWitness: witness, retryWitness: witness, outcome: 'idempotent' },
      reportResponseRetry: { interruptionWitness: witness, retryWitness: witness, convergence },
      doctor: { commandCenter: { status: 'ok', witness }, remote: { status: 'ok', witness } },
      syntheticNoOverlap: {
        synthetic: true,
        witness,
        commandCenterSupport: support(2),
        remoteSupport: support(3),
        outcome: 'update-required',
      },
    },
    completedAt: at(5),
  }
}
