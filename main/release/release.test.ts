/*
 * Tests the verification, admission and streaming of release bundles from the outside, on real
 * files in temporary folders. A bundle is spoiled in one of two ways: after signing, by tampering
 * with the directory, or before signing, by a change that the maker works into a document, so that
 * the signatures are right and only the rule in question can refuse. The expected messages show
 * which check speaks first. The later tests follow a verified candidate through authorization to
 * the reading of its files.
 */
import { execFileSync } from 'node:child_process'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import {
  authorizeProductionLinuxDeployBundle as authorize,
  openVerifiedProductionLinuxDeployBundle as open,
  verifyProductionLinuxDeployBundle as verify,
} from './bundle-authority.ts'
import { makeReleaseBundle, PACKAGE_FILE, RELEASED_AT, VERSION } from './release-bundle.fixture.ts'
import type { Changes, ReleaseBundle } from './release-bundle.fixture.ts'
import { metadataSignatureEnvelope } from './signature.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
const iso = (time: number) => new Date(time).toISOString()

/**
 * The bundle lies one level below the temporary folder. Links and moved files that a test puts
 * beside it are therefore removed with it when the test ends.
 */
function bundle(changes?: Changes): ReleaseBundle {
  const home = mkdtempSync(join(tmpdir(), 'release-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  return makeReleaseBundle(join(home, 'bundle'), changes)
}

/**
 * The clock is passed in, so the results do not depend on the day on which the tests run.
 */
const verified = ({ directory, trust }: ReleaseBundle, now = RELEASED_AT) =>
  verify({ bundleDirectory: directory, trust, now })

/**
 * A machine that fits the release. Tests override single fields of it.
 */
const remoteTarget = {
  distribution: 'ubuntu',
  distributionVersion: '24.04',
  architecture: 'x86_64',
  libcFamily: 'glibc',
  libcVersion: '2.39',
}

test('A signed bundle is verified, admitted for a Remote and streamed as it was signed', async () => {
  const release = bundle()
  // Under another path, which the files no longer have by the time they are read.
  const link = `${release.directory}-parent`
  // Points to the parent folder, so the bundle itself is still a real directory at the end of the
  // path. A link in its place would be refused.
  symlinkSync(join(release.directory, '..'), link)
  const candidate = await verified({ ...release, directory: join(link, 'bundle') })
  // From here on the path given to the verification leads nowhere. Reading must work all the same.
  rmSync(link)
  // The text 'The package.' has 12 bytes. The 18 files are those written before the manifest; the
  // manifest, the checksums and the signatures come on top and make 21 in the directory.
  expect(candidate).toMatchObject({ version: VERSION, bytes: 12, receipt: { filesVerified: 18 } })

  const streamed: Record<string, string> = {}
  for await (const { name, stream } of open(authorize(candidate, { remoteTarget }))) {
    streamed[name] = await text(stream)
  }
  const names = readdirSync(release.directory).toSorted()
  // Compares the order too: the files come out sorted by name.
  expect(Object.keys(streamed)).toEqual(names)
  expect(streamed).toEqual(
    Object.fromEntries(names.map((name) => [name, readFileSync(join(release.directory, name), 'utf8')])),
  )
})

test('Without trusted keys nothing is verified', async () => {
  const { directory } = bundle()
  await expect(verify({ bundleDirectory: directory })).rejects.toThrow(
    'production Linux release trust is not configured by release authority',
  )
  // Trust is missing here as well, yet the message is about the directory, so that check comes
  // before the one for trust.
  symlinkSync(directory, `${directory}-link`)
  await expect(verify({ bundleDirectory: `${directory}-link` })).rejects.toThrow(
    'Linux deploy release bundle is not a regular directory',
  )
})

test('What is signed has one exact form, which the makers of a release know too', () => {
  const signing = { keyId: 'release-2027', signedAt: iso(RELEASED_AT) }
  // The expected text ends with a line feed, which is part of what is signed. A difference of one
  // space would make signatures from another tool invalid.
  expect(metadataSignatureEnvelope(signing, { file: 'SHA256SUMS', sha256: 'ab' })).toBe(`{
  "schema": "orlend/linux-release-signing-envelope/v1",
  "algorithm": "ed25519",
  "keyId": "release-2027",
  "signedAt": "2027-03-01T12:00:00.000Z",
  "file": "SHA256SUMS",
  "sha256": "ab"
}
`)
})

const payloadMismatch = (file: string): [string, string] => [
  file,
  `Linux release payload hash mismatch: ${file}`,
]

// The first four have messages of their own because they are checked by other rules before the
// payloads. The keyring is also a payload, but its changed fingerprint is noticed before its
// changed digest. The others reach the comparison of hashes.
test.each<[string, string]>([
  ['release-manifest.json', 'signed Linux release metadata digest mismatch'],
  ['release-manifest.sig', 'Linux release metadata signature is invalid'],
  ['SHA256SUMS', 'Linux release checksum inventory mismatch'],
  ['release-keyring.json', 'release key fingerprint mismatch'],
  ...[
    PACKAGE_FILE,
    'build-receipt.json',
    'test-receipt.json',
    'package-audit.json',
    'packaged-pty-smoke.json',
    'packaged-runtime-smoke.json',
    'ci-evidence-manifest.json',
    'station-qualification-evidence.txt',
    'station-qualification-receipt.json',
    'release-promotion-receipt.json',
    'dependency-license-inventory.json',
    'sbom.cdx.json',
    'CHANGELOG.md',
    'source-revision.json',
    'OPERATIONS.md',
    'SUPPORT.md',
    'orlend-linux-verify-x64',
  ].map(payloadMismatch),
])('One other character in %s: %s', async (file, message) => {
  const release = bundle()
  const path = join(release.directory, file)
  const content = readFileSync(path, 'utf8')
  // In the metadata a digit of a value, so that the form stays right.
  const place = {
    'release-manifest.json': content.indexOf('"createdAt"') + '"createdAt": "2027-03-01T12:00:0'.length,
    'release-manifest.sig': content.indexOf('"signature"') + '"signature": "'.length,
    'release-keyring.json': content.indexOf('"fingerprintSha256"') + '"fingerprintSha256": "'.length,
  }[file]
  // The shift binds tighter than ??, so files without a chosen place are changed in the middle.
  // 'The package.' has 12 characters, and index 6 turns it into 'The pa1kage.'. In the manifest it
  // is the last digit of the seconds, from 12:00:00 to 12:00:01.
  const index = place ?? content.length >> 1
  // One ASCII character replaces another, so the size stays the same and only the digest can give
  // the change away.
  const other = content[index] === '1' ? '2' : '1'
  writeFileSync(path, content.slice(0, index) + other + content.slice(index + 1))
  await expect(verified(release)).rejects.toThrow(message)
})

const EXTRA = 'Linux release bundle contains missing or extra files'

// The tampering happens after the signing. The cases cover the set of names, the kind of the
// entries, the binding of content to name and the exact form of the manifest, where one more line
// feed leaves the parsed value the same and is still refused.
test.each<readonly [string, (directory: string) => void, string]>([
  ['a hidden file', (bundled) => writeFileSync(join(bundled, '.hidden'), 'x'), EXTRA],
  ['a missing file', (bundled) => rmSync(join(bundled, 'SUPPORT.md')), EXTRA],
  [
    'a folder',
    (bundled) => mkdirSync(join(bundled, 'more')),
    'Linux release bundle contains a non-file: more',
  ],
  [
    'a link in place of a file',
    (bundled) => {
      // The content remains correct behind the link, so the refusal is due to the link alone.
      renameSync(join(bundled, 'SUPPORT.md'), join(bundled, '..', 'SUPPORT.md'))
      symlinkSync(join(bundled, '..', 'SUPPORT.md'), join(bundled, 'SUPPORT.md'))
    },
    'Linux release bundle contains a non-file: SUPPORT.md',
  ],
  [
    'two files that changed places',
    (bundled) => {
      // Swaps the two by way of a third name. The set of names is the same afterwards, so the
      // inventory of the directory finds nothing and the digests must notice. The message names
      // the file that comes first in the manifest.
      renameSync(join(bundled, 'SUPPORT.md'), join(bundled, 'other'))
      renameSync(join(bundled, 'OPERATIONS.md'), join(bundled, 'SUPPORT.md'))
      renameSync(join(bundled, 'other'), join(bundled, 'OPERATIONS.md'))
    },
    'Linux release payload hash mismatch: OPERATIONS.md',
  ],
  [
    'a pipe in place of the manifest',
    (bundled) => {
      // A plain open of a pipe without a writer would wait forever and the test would hang. The
      // message comes from opening the manifest and not from listing the directory, so the
      // manifest is opened first.
      rmSync(join(bundled, 'release-manifest.json'))
      execFileSync('mkfifo', [join(bundled, 'release-manifest.json')])
    },
    'Linux deploy release manifest is not a bounded file',
  ],
  [
    'another line feed at the end of the manifest',
    (bundled) => writeFileSync(join(bundled, 'release-manifest.json'), '\n', { flag: 'a' }),
    'Linux release manifest is not canonical JSON',
  ],
])('A bundle with %s is refused', async (_, tamper, message) => {
  const release = bundle()
  tamper(release.directory)
  await expect(verified(release)).rejects.toThrow(message)
})

const AUTHORIZATION_WINDOW = 'release was signed outside the key authorization window'
const NOT_CURRENT = 'Linux release metadata is not currently valid'
/**
 * The key is altered before the keyring is hashed into the policy, so the pinned digest still fits
 * and only the rule about the key can refuse. The void matters: a returned key would take the
 * place of the whole keyring.
 */
const key = (change: object): Changes => ({
  'trusted keyring': (keyring) => void Object.assign(keyring.keys[0], change),
})
/**
 * Moves the time in the signed envelopes and in the signature file alike.
 */
const signedAt = (time: number): Changes => ({
  signing: (signing) => void (signing.signedAt = iso(time)),
})

// The number is how many milliseconds after the release the verification takes place; undefined as
// the message means accepted. Several cases sit on both sides of a limit. The release is signed at
// 12:01, so a signing end of 12:01 is still accepted and one a millisecond earlier is not. A
// revocation counts from its very moment. The release is still valid at the instant it expires,
// after 30 days, while the policy is already invalid at its own.
test.each<readonly [string, Changes, number, string | undefined]>([
  [
    'a revoked key',
    key({ status: 'revoked', revokedAt: iso(RELEASED_AT + DAY) }),
    0,
    'release signature key is revoked',
  ],
  [
    'an active key whose revocation has come',
    key({ revokedAt: iso(RELEASED_AT) }),
    0,
    'release signature key is revoked',
  ],
  ['an active key whose revocation is to come', key({ revokedAt: iso(RELEASED_AT + 1) }), 0, undefined],
  [
    'a retired key, signed at its last moment',
    key({ status: 'retired', signingEndsAt: iso(RELEASED_AT + MINUTE) }),
    0,
    undefined,
  ],
  [
    'a retired key, signed a moment later',
    key({ status: 'retired', signingEndsAt: iso(RELEASED_AT + MINUTE - 1) }),
    0,
    AUTHORIZATION_WINDOW,
  ],
  ['a key of tomorrow', key({ validFrom: iso(RELEASED_AT + DAY) }), 0, AUTHORIZATION_WINDOW],
  ['a keyring without the key', key({ keyId: 'release-2026' }), 0, 'release signature key is not trusted'],
  [
    'a key that is not the pinned one',
    { 'trust policy': (policy) => void (policy.trustedKeyId = 'release-2026') },
    0,
    'release key does not match the independently pinned trust root',
  ],
  [
    'a keyring that is not the pinned one',
    { 'trust policy': (policy) => void (policy.trustedKeyringSha256 = '0'.repeat(64)) },
    0,
    'release keyring does not match the independently pinned revision and digest',
  ],
  [
    'a newer keyring than the trusted one',
    { 'release-keyring.json': (keyring) => void (keyring.revision = 4) },
    0,
    'trusted keyring is older than the bundled keyring',
  ],
  [
    'a policy that has run out',
    { 'trust policy': (policy) => void (policy.expiresAt = iso(RELEASED_AT)) },
    0,
    'production Linux release trust is not currently valid',
  ],
  ['a release on its last day', {}, 30 * DAY, undefined],
  ['an old release', {}, 30 * DAY + 1, NOT_CURRENT],
  ['a release signed 4 minutes ahead', signedAt(RELEASED_AT + 4 * MINUTE), 0, undefined],
  ['a release signed 6 minutes ahead', signedAt(RELEASED_AT + 6 * MINUTE), 0, NOT_CURRENT],
])('Trust: %s', async (_, changes, later, message) => {
  // The bundle is made and signed as of the release; only the clock of the verification moves on.
  const result = verified(bundle(changes), RELEASED_AT + later)
  await (message === undefined
    ? expect(result).resolves.toMatchObject({ version: VERSION })
    : expect(result).rejects.toThrow(message))
})

const QUALIFICATION = 'release requires passed two-installation Station qualification'
const RIGHTS = 'dependency/license inventory is incomplete or has unresolved rights'
const LOCATOR = 'download locator must name the exact HTTPS release bundle'
/**
 * Alters the address within the manifest. The cases add an empty query, a user name before the
 * host, or plain http. All three must be refused, even the lone question mark, which changes
 * nothing about the file it names.
 */
const locator = (change: (address: string) => string): Changes[string] => {
  return ({ release }) => void (release.downloadLocator = change(release.downloadLocator))
}

// All of these are signed: the keys alone do not make a release.
test.each<readonly [string, Changes[string], string]>([
  ['release-manifest.json', ({ target }) => void (target.os = 'darwin'), 'Linux release target mismatch'],
  ['release-manifest.json', ({ files }) => void (files[1] = files[2]), 'duplicate release file entry'],
  [
    'release-manifest.json',
    (manifest) => void (manifest.note = ''),
    'unexpected fields in Linux release manifest',
  ],
  [
    'release-manifest.json',
    ({ release }) => void (release.expiresAt = iso(RELEASED_AT + 31 * DAY + 1)),
    'Linux release validity window is outside policy',
  ],
  ['release-manifest.json', locator((address) => `${address}?`), LOCATOR],
  ['release-manifest.json', locator((address) => address.replace('//', '//me@')), LOCATOR],
  ['release-manifest.json', locator((address) => address.replace('https', 'http')), LOCATOR],
  [
    'build-receipt.json',
    ({ source }) => void (source.commit = 'b'),
    'build receipt does not match the signed release',
  ],
  [
    'test-receipt.json',
    ({ gates }) => void (gates[3].status = 'skipped'),
    'release test receipt contains a failed gate',
  ],
  [
    'test-receipt.json',
    ({ gates }) => void gates.reverse(),
    'test receipt does not prove every release gate',
  ],
  [
    'package-audit.json',
    (audit) => void (audit.chromeSandboxMode = '4755'),
    'package audit receipt does not match the signed deb',
  ],
  [
    'packaged-pty-smoke.json',
    (smoke) => void (smoke.cleanShutdown = false),
    'packaged PTY receipt is not release-qualified',
  ],
  [
    'packaged-runtime-smoke.json',
    ({ rendererSandbox }) => void (rendererSandbox.renderers = 0),
    'packaged runtime receipt is not release-qualified',
  ],
  [
    'ci-evidence-manifest.json',
    ({ evidence }) => void (evidence[1].bytes += 1),
    'CI evidence manifest does not bind build-receipt.json',
  ],
  [
    'ci-evidence-manifest.json',
    ({ evidence }) => void (evidence[6].file = '../orlend.tar.gz'),
    'CI evidence manifest contains an unsafe path',
  ],
  [
    'station-qualification-receipt.json',
    ({ schema, sourceCommit, package: deb, stationProtocol }) => ({
      schema,
      ok: false,
      status: 'pending',
      reason: 'operator-run-required',
      sourceCommit,
      package: deb,
      stationProtocol,
    }),
    QUALIFICATION,
  ],
  [
    'station-qualification-receipt.json',
    ({ installations }) => void (installations.remote.installationId = 'center'),
    QUALIFICATION,
  ],
  [
    'station-qualification-receipt.json',
    ({ phases }) => void (phases.reportResponseRetry.convergence.remoteReceived.through = '8'),
    QUALIFICATION,
  ],
  [
    'station-qualification-receipt.json',
    ({ phases }) =>
      void (phases.syntheticNoOverlap.remoteSupport = phases.syntheticNoOverlap.commandCenterSupport),
    QUALIFICATION,
  ],
  [
    'station-qualification-receipt.json',
    ({ phases }) => void (phases.doctor.remote.witness.evidenceSha256 = '0'.repeat(64)),
    'Station qualification witness does not bind signed operator evidence',
  ],
  [
    'station-qualification-receipt.json',
    (receipt) => void (receipt.completedAt = iso(RELEASED_AT + 5 * MINUTE + 1)),
    'two-installation Station qualification does not bind the signed release',
  ],
  [
    'release-promotion-receipt.json',
    (receipt) => void (receipt.publishable = true),
    'promotion receipt does not bind the signed release',
  ],
  ['dependency-license-inventory.json', ({ packages }) => void (packages[1].license = 'Apache-2.0'), RIGHTS],
  [
    'dependency-license-inventory.json',
    ({ packages }) => void (packages[0].license = 'LicenseRef-Own'),
    RIGHTS,
  ],
  ['dependency-license-inventory.json', ({ packages }) => void (packages[0].license = 'Free'), RIGHTS],
  ['dependency-license-inventory.json', ({ packages }) => void packages.push(packages[0]), RIGHTS],
  [
    'dependency-license-inventory.json',
    ({ packages }) => void (packages[1].licenseEvidence.file = 'LICENSE.rst'),
    'dependency license evidence file is not recognized',
  ],
  [
    'sbom.cdx.json',
    ({ metadata }) => void (metadata.component.properties = []),
    'CycloneDX SBOM does not match the release',
  ],
  [
    'sbom.cdx.json',
    ({ components }) => void components.push({ ...components[0], purl: 'pkg:npm/more@1.0.0' }),
    'SBOM does not match dependency/license inventory',
  ],
  [
    'sbom.cdx.json',
    ({ components }) => void (components[1].properties[0].value = 'false'),
    'SBOM does not match dependency/license inventory',
  ],
  [
    'CHANGELOG.md',
    () => 'A release candidate template.\n',
    'release changelog is still an unauthorized template',
  ],
  ['source-revision.json', (receipt) => JSON.stringify(receipt), 'source revision receipt mismatch'],
  ['SUPPORT.md', () => 'Half a character: \0', 'SUPPORT.md is not valid UTF-8 release evidence'],
])('Signed with a fault in %s (%#)', async (file, change, message) => {
  // The change is keyed by the file's own name, so it applies before the file is hashed, and the
  // manifest lists the digest of the faulty content. Hashes and signatures fit, and the refusal
  // must come from the rules about content. Some cases keep the data and alter only the form:
  // gates in reverse order, or a revision receipt without indentation and final line feed.
  await expect(verified(bundle({ [file]: change }))).rejects.toThrow(message)
})

// The second value says whether the text must be refused. Placeholders such as <user> and <token>
// may stand, since they reveal nothing. The capital letters of FILE show that case makes no
// difference. The word task- ends in sk-, a common beginning of keys, and must not count as one
// inside a word. The samples of keys are put together at run time, so the source itself holds no
// complete one.
test.each([
  ['/home/builder/orlend', true],
  ['/Users/<user>/orlend', false],
  ['FILE:///etc/passwd', true],
  [`the key gh${'p'}_${'a1'.repeat(10)}`, true],
  [`the task-${'a1'.repeat(10)}`, false],
  [`{"Authorization": "Bearer ${'a1'.repeat(4)}"}`, true],
  ['Send Authorization: Bearer <token>', false],
  [`-----BEGIN ${'PRIVATE'} KEY-----`, true],
])('Whether evidence may not hold %j: %s', async (evidence, unsafe) => {
  // OPERATIONS.md is free text, so no rule about fields gets in the way of the one tested.
  const result = verified(bundle({ 'OPERATIONS.md': () => evidence }))
  await (unsafe
    ? expect(result).rejects.toThrow('OPERATIONS.md contains a secret or developer-local path')
    : expect(result).resolves.toBeDefined())
})

const UNSUPPORTED = 'Linux deploy Remote preflight target is unsupported'
const DOWNGRADE = 'Linux deployment refuses a downgrade; forward repair requires a newer signed release'

test('A candidate is admitted only for machines that it fits, and never as a downgrade', async () => {
  const candidate = await verified(bundle())
  // Returns a function, because expect can catch a throw only when it makes the call itself. The
  // installed version is left out entirely when there is none, instead of being passed as
  // undefined.
  const admitted = (found: object, installedVersion?: string) => () =>
    authorize(candidate, {
      remoteTarget: { ...remoteTarget, ...found },
      ...(installedVersion !== undefined && { installedVersion }),
    })
  // A newer libc is accepted, and so is installing the same version again. Two calls for one
  // candidate give two different admissions.
  expect(admitted({ libcVersion: '2.40' }, VERSION)()).not.toBe(admitted({}, '1.2.8')())
  // The parts are compared as whole numbers: 2.4 is older than 2.39 because 4 is less than 39,
  // though as a decimal it would be larger. 2.039 is refused for its leading zero.
  for (const libcVersion of ['2.38', '2.4', '2.039']) expect(admitted({ libcVersion })).toThrow(UNSUPPORTED)
  // Only the spelling x86_64 is accepted here, although the qualification receipt writes x64 for
  // its Ubuntu machine.
  expect(admitted({ architecture: 'x64' })).toThrow(UNSUPPORTED)
  // 1.2.10 is newer than the release 1.2.9, though it would sort before it as text. 01.2.3 would
  // be older if read as 1.2.3, so its refusal comes from the leading zero: a version in a wrong
  // form is treated like a downgrade.
  for (const installed of ['1.2.10', '01.2.3']) expect(admitted({}, installed)).toThrow(DOWNGRADE)
})

test('Copies of what the authority has made are worth nothing', async () => {
  const candidate = await verified(bundle())
  // The copy has the same fields but is another object. What counts is the identity of the object
  // that the verification returned, not what it contains.
  expect(() => authorize({ ...candidate }, { remoteTarget })).toThrow(
    'Linux deploy candidate was not minted here',
  )
  const admission = authorize(candidate, { remoteTarget })
  // The same holds for the admission: the original would open, its copy does not.
  expect(() => open({ ...admission })).toThrow('Linux deploy bundle admission was not minted here')
})

test('A file that was swapped after the verification is not handed out', async () => {
  const release = bundle()
  const admission = authorize(await verified(release), { remoteTarget })
  // 'Another one.' has 12 bytes, as many as 'The package.', so the size cannot reveal the swap.
  // The admission was given before it and does not protect the file.
  writeFileSync(join(release.directory, PACKAGE_FILE), 'Another one.')
  const names: string[] = []
  const readAll = async () => {
    // Notes the names as they are handed out and leaves the streams unread, so the refusal must
    // come before the swapped file is yielded.
    for await (const { name } of open(admission)) names.push(name)
  }
  await expect(readAll()).rejects.toThrow('signed Linux deploy bundle changed after verification')
  // The files are opened one after another in sorted order. The two before the package are intact
  // and were already handed out when its turn came, so a reader must be ready for a failure in the
  // middle.
  expect(names).toEqual(['CHANGELOG.md', 'OPERATIONS.md'])
})
