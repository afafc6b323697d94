/*
 * Takes an update the whole way, from the feed to the replaced bundle, with shell scripts as the
 * new application and as the mac tools. A helper builds a home with an old bundle, a published
 * release and a service; tests let a check settle, ask for the installation and then look at the
 * status and the disk. The later tests call single parts directly: the check alone, the unpacking,
 * the proof and the choice of provider.
 */
import { existsSync, globSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import type { UpdateStatus } from '../../shared/ipc/records/application.ts'
import { temporaryHome } from '../state/home.fixture.ts'
import { macProvider } from './mac-provider.ts'
import { makeBundle, makeTools, publish, writeProgram } from './mac-release.fixture.ts'
import { runCandidateStatePreflight } from './run-preflight.ts'
import { expandMacUpdateZip } from './staged-app.ts'
import { makePlatformUpdateProvider } from './subsystem.ts'
import { UpdateError } from './update-error.ts'
import { UpdateService } from './update-service.ts'

// TMPDIR, and HOME in one test, are replaced for the whole process and would otherwise reach the
// next test.
afterEach(() => vi.unstubAllEnvs())

/**
 * One line without single quotes, so that a script can print it with echo '...'. It has to pass
 * the real receipt decoder.
 */
const receipt = JSON.stringify({
  protocol: 'orlend-state-update-preflight/v1',
  candidateId: '0b2f6d0e-8f0a-4b2c-9d3e-5a1f00c0ffee',
  source: 'fresh',
  sourceSchemaVersion: 0,
  targetSchemaVersion: 1,
  targetSchemaSha256: 'a'.repeat(64),
  installationId: 'center-1',
  role: 'unenrolled',
  canvasCount: 0,
  actorSeatCount: 0,
  workSnapshotCount: 0,
  pendingCommandCount: 0,
  armedRegionCount: 0,
  schedulerCursorCount: 0,
  ready: true,
})

/**
 * Each field spoils or changes one part of the release; with none given, the update succeeds.
 */
interface Given {
  readonly script?: string
  readonly codesign?: string
  readonly news?: object
  readonly mostReleaseBytes?: number
  /** What the new application calls itself. */
  readonly version?: string
}

/** Version 0.9.0 runs, and the feed has 0.10.0. */
async function installed(given: Given = {}) {
  const { script = `echo '${receipt}'`, codesign, news, mostReleaseBytes, version } = given
  const home = temporaryHome()
  vi.stubEnv('TMPDIR', home)
  const bundle = makeBundle(join(home, 'Applications'), 'echo old')
  // One folder deeper than the top of the release, so the search for the bundle has to descend.
  makeBundle(join(home, 'release', 'Inner folder'), script, version)
  const feed = await publish(join(home, 'release'), '0.10.0', news)
  const tools = makeTools(join(home, 'bin'), codesign)
  const phases: string[] = []
  // Read anew at each call of mayQuit and quitTo, so a test can change the operator's answer
  // between two tries.
  const page = { canSave: true, mayQuit: true }
  const service = new UpdateService({
    currentVersion: '0.9.0',
    provider: macProvider({
      currentVersion: '0.9.0',
      feed,
      bundle,
      tools,
      mostReleaseBytes,
      folder: join(home, 'updates'),
    }),
    prove: runCandidateStatePreflight,
    mayQuit: async () => page.mayQuit,
    // The installation runs right here and the process lives on, so the replaced bundle can be
    // looked at afterwards.
    quitTo: async (install) => {
      if (page.canSave) install()
      return page.canSave
    },
    // Each report of progress publishes downloading again; only changes of phase are kept.
    onChange: ({ phase }) => {
      if (phases.at(-1) !== phase) phases.push(phase)
    },
  })
  const program = () => readFileSync(join(bundle, 'Contents', 'MacOS', 'Orlend Ruvoded'), 'utf8')
  // A check answers before the download is over, so the status is polled until it is ready, error
  // or idle.
  const settled = async () => {
    await service.check()
    await expect.poll(() => service.status.phase).toMatch(/ready|error|idle/)
    return service.status
  }
  return { home, page, service, phases, program, settled }
}

test('a release is found, fetched, proven, and takes the place of this version in one step', async () => {
  const { home, service, phases, program, settled } = await installed()
  expect(await settled()).toMatchObject({
    phase: 'ready',
    canInstall: true,
    available: { version: '0.10.0', releaseNotes: 'Faster' },
  })
  // The very same object: in the phase ready a check returns the status it has and publishes
  // nothing.
  expect(await service.check()).toBe(service.status)
  expect(program()).toContain('echo old')
  await service.restartAndInstall()
  // Nothing follows installing, because after a successful quitTo the service publishes no more.
  expect(phases).toEqual(['checking', 'available', 'downloading', 'ready', 'installing'])
  expect(program()).toContain(receipt)
  // No copy used on the way is left beside the application.
  expect(readdirSync(join(home, 'Applications'))).toEqual(['Orlend Ruvoded.app'])
})

// In the codesign script $7 is the path of the bundle: four options, -R and the requirement come
// before it.
test.each<[string, Given, Partial<UpdateStatus['error']>]>([
  [
    'a stranger has signed',
    { codesign: 'echo "$7: code failed to satisfy specified code requirement(s)" >&2; exit 3' },
    {
      code: 'readiness-failed',
      message: expect.stringMatching(/codesign rejected staged app: .*failed to satisfy/),
    },
  ],
  [
    'is an old one under a new name',
    { version: '0.1.0' },
    {
      code: 'readiness-failed',
      message: expect.stringContaining('CFBundleShortVersionString must be 0.10.0'),
    },
  ],
  ['was changed on its way', { news: { sha256: '0'.repeat(64) } }, { code: 'download-failed' }],
  ['the feed makes no sense', { news: { version: 'next' } }, { code: 'check-failed' }],
  ['has news without end', { news: { releaseNotes: 'x'.repeat(2_000_000) } }, { code: 'check-failed' }],
  ['comes without end', { mostReleaseBytes: 5000 }, { code: 'download-failed' }],
])('a release that %s is not offered', async (_name, given, error) => {
  const { service, settled } = await installed(given)
  expect(await settled()).toMatchObject({ phase: 'error', canInstall: false, error })
  // Nothing was staged, so the request is refused with not-ready before any tool or proof is run.
  expect(await service.restartAndInstall()).toMatchObject({ error: { code: 'not-ready' } })
})

test('a version that cannot read the state is refused with its own words', async () => {
  const script = 'echo "state schema version 9 is newer than supported version 1" >&2; exit 1'
  const { service, program, settled } = await installed({ script })
  await settled()
  // Two layers add their words: receiptOf puts the exit code before stderr, and
  // runCandidateStatePreflight puts its own prefix before that.
  const message = 'candidate readiness failed: state preflight exited 1: state schema version 9 is newer'
  expect(await service.restartAndInstall()).toMatchObject({
    phase: 'error',
    error: { code: 'readiness-failed', message: expect.stringContaining(message) },
  })
  expect(program()).toContain('echo old')
})

test('what is gone by the time of its installation is fetched again', async () => {
  const { home, service, program, settled } = await installed()
  await settled()
  // The fetched files vanish although the service still holds them as ready.
  rmSync(join(home, 'updates'), { recursive: true })
  expect(await service.restartAndInstall()).toMatchObject({ phase: 'error', canInstall: false })
  // The failed try let go of the staged version. That is why this check does not take it as
  // already here and downloads it again.
  expect(await settled()).toMatchObject({ phase: 'ready', canInstall: true })
  await service.restartAndInstall()
  expect(program()).toContain(receipt)
})

/** The signature of a new application is good until somebody has added a file to it. */
const SEAL = 'for path; do :; done; [ ! -e "$path/Contents/added" ]'

// The codesign script loops to its last argument, the bundle, and fails once Contents/added
// exists. One case adds that file before the proof; in the other the new program adds it while it
// proves itself.
test.each([
  ['proved', 'before the proof'],
  ['installed', 'by the proof itself'],
])('what was changed after its check is not %s', async (_, when) => {
  // Cutting the program's name off $0 leaves Contents/MacOS, so the touched file is
  // Contents/added. Each run also adds a line to proofs in HOME.
  const script = `[ '${when}' = 'by the proof itself' ] && touch "\${0%/*}/../added"; echo x >>"$HOME/proofs"; echo '${receipt}'`
  const { home, service, program, settled } = await installed({ script, codesign: SEAL })
  // HOME is among the variables passed on to the new version, so its script writes into this home.
  vi.stubEnv('HOME', home)
  await settled()
  const [proof] = globSync('updates/*/expanded/*/*.app/Contents', { cwd: home })
  if (when === 'before the proof') writeFileSync(join(home, proof!, 'added'), '')
  const refused = { phase: 'error', canInstall: false, error: { code: 'readiness-failed' } }
  expect(await service.restartAndInstall()).toMatchObject(refused)
  // Tells the two refusals apart: in the first case the program was never started, in the second
  // it ran and the check after it refused.
  expect(existsSync(join(home, 'proofs'))).toBe(when === 'by the proof itself')
  expect(program()).toContain('echo old')
  expect(readdirSync(join(home, 'Applications'))).toEqual(['Orlend Ruvoded.app'])
})

test('a copy that does not fit on the disk leaves nothing beside the application, nor does one that was killed', async () => {
  const { home, service, program, settled } = await installed()
  const beside = join(home, 'Applications', '.orlend-update')
  // Leftovers of two kinds, beside the application and in the download folder, as a killed process
  // would leave them.
  mkdirSync(join(beside, 'half a copy'), { recursive: true })
  mkdirSync(join(home, 'updates', 'orlend-update-proof-killed'), { recursive: true })
  await settled()
  expect(existsSync(beside)).toBe(false)
  // The one entry is the version just fetched; the killed one's folder is gone.
  expect(readdirSync(join(home, 'updates'))).toHaveLength(1)
  const ditto = join(home, 'bin', 'ditto')
  const whole = readFileSync(ditto, 'utf8')
  // Replaced only now, after unpacking has succeeded, so what fails is the copy to the place
  // beside the application. It leaves half a copy behind, as a full disk would.
  writeProgram(ditto, 'mkdir "$2"; echo half >"$2/half"; echo "No space left on device" >&2; exit 1')
  const message = expect.stringMatching(/Applications takes no update: No space left/)
  // With install-refused the fetched version is kept, unlike after a failed proof, so it can still
  // be installed.
  expect(await service.restartAndInstall()).toMatchObject({
    canInstall: true,
    error: { code: 'install-refused', message },
  })
  expect(existsSync(beside)).toBe(false)
  // Overwriting keeps the file's mode, so the script stays executable. The next try succeeds
  // without another check.
  writeFileSync(ditto, whole)
  await service.restartAndInstall()
  expect(program()).toContain(receipt)
})

test('an operator who keeps his programs running can install later', async () => {
  const { page, service, program, settled } = await installed()
  await settled()
  page.mayQuit = false
  // The operator is asked before the proof, and a no leads back to ready instead of to an error.
  expect(await service.restartAndInstall()).toMatchObject({ phase: 'ready', canInstall: true })
  expect(program()).toContain('echo old')
  page.mayQuit = true
  await service.restartAndInstall()
  expect(program()).toContain(receipt)
})

test('what was fetched and not installed goes with the application', async () => {
  const fetched = (home: string) => readdirSync(join(home, 'updates'))
  // Taken before the service exists, so that below only the listeners added since are called and
  // those of the test runner are left alone.
  const before = process.listeners('exit')
  const { home, settled } = await installed()
  expect(await settled()).toMatchObject({ phase: 'ready' })
  expect(fetched(home)).toHaveLength(1)
  const atExit = process.listeners('exit').filter((listener) => !before.includes(listener))
  atExit.forEach((listener) => listener.call(process, 0))
  expect(fetched(home)).toEqual([])
})

test('while the page cannot save, nothing is installed; the next try does it', async () => {
  const { home, page, service, program, settled } = await installed()
  await settled()
  page.canSave = false
  // By now the proof and the preparation are done; only the last act was given up, and its
  // function stays with the staged version.
  expect(await service.restartAndInstall()).toMatchObject({
    phase: 'error',
    canInstall: true,
    error: { code: 'readiness-failed', message: expect.stringContaining('could not be saved') },
  })
  expect(program()).toContain('echo old')

  page.canSave = true
  // With ditto broken a second preparation would fail, so success shows that the one from the
  // first try is used.
  writeProgram(join(home, 'bin', 'ditto'), 'exit 1')
  await service.restartAndInstall()
  expect(program()).toContain(receipt)
})

test('the newest version has nothing to look forward to', async () => {
  // The feed offers the version that is already running, which is no error: the status goes back
  // to idle with the time of the check.
  const { settled } = await installed({ news: { version: '0.9.0' } })
  expect(await settled()).toMatchObject({ phase: 'idle', lastCheckedAt: expect.any(String) })
})

test('what tools print without end is cut, and does not hold up the next check', async () => {
  const failure = new UpdateError('readiness-failed', 'x'.repeat(9000))
  // Fails once and then finds nothing, which covers a check that follows an error.
  const findRelease = vi.fn().mockRejectedValueOnce(failure).mockResolvedValue(undefined)
  const service = new UpdateService({
    currentVersion: '1.0.0',
    provider: { findRelease, fetch: vi.fn() },
    prove: vi.fn(),
    mayQuit: vi.fn(),
    quitTo: vi.fn(),
    onChange: () => {},
  })
  // Of 9000 characters 500 arrive. The phase error does not count as busy, so the next check goes
  // through.
  expect((await service.check()).error!.message).toHaveLength(500)
  expect(await service.check()).toMatchObject({ phase: 'idle' })
})

test('a bundle behind a link is none of ours', async () => {
  const home = temporaryHome()
  const tools = makeTools(join(home, 'bin'))
  const elsewhere = makeBundle(join(home, 'elsewhere'), 'exit 0')
  const zip = writeProgram(join(home, 'empty.zip'), '')
  // Called as -x -k zip folder, so $4 is the folder to unpack into. Only a link is put there, and
  // the search takes only real directories.
  writeProgram(join(tools.folder, 'ditto'), `ln -s "${elsewhere}" "$4/Orlend Ruvoded.app"`)
  mkdirSync(join(home, 'expanded'))
  const expand = expandMacUpdateZip(zip, join(home, 'expanded'), tools)
  await expect(expand).rejects.toThrow('staged update ZIP does not contain a .app bundle')

  const { requirement: _none, ...unsigned } = tools
  // Now a real directory with the right name and files, so admission gets past those checks and
  // stops at the empty requirement.
  writeProgram(join(tools.folder, 'ditto'), `cp -R "${elsewhere}" "$4"`)
  mkdirSync(join(home, 'again'))
  const anyone = expandMacUpdateZip(zip, join(home, 'again'), { ...unsigned, requirement: '' })
  await expect(anyone).rejects.toThrow('does not say who signs its updates')
})

// The first case has a line before the receipt and a blank in front of it, and both are tolerated.
// In the last one HOME is passed on but ORLEND_DEMO is not: otherwise the joined text would be
// /home/ada1 and the script would fail.
test.each([
  [`echo starting; echo ' ${receipt}'`, undefined],
  ['echo hello', 'state preflight produced no receipt (stderr: empty)'],
  [`echo '${receipt.replace('true', 'false')}'`, 'state preflight receipt failed schema decode'],
  ['exit 4', 'state preflight exited 4: no output'],
  ['sleep 60', 'timed out after 300ms'],
  [`test "$HOME$ORLEND_DEMO" = /home/ada && echo '${receipt}'`, undefined],
])('the answer of a new version, %#', async (script, problem) => {
  const program = writeProgram(join(temporaryHome(), 'new'), script)
  const source = { HOME: '/home/ada', PATH: process.env.PATH, ORLEND_DEMO: '1' }
  // Only the sleeping script gets the short limit; the others have 10 seconds, so a slow machine
  // does not fail them.
  const timeoutMs = script.startsWith('sleep') ? 300 : 10_000
  const proof = runCandidateStatePreflight(program, { source, timeoutMs })
  if (problem === undefined) expect(await proof).toEqual(JSON.parse(receipt))
  else await expect(proof).rejects.toThrow(problem)
})

test.each([
  ['linux', 'platform-unsupported', 'use the Linux release installer'],
  ['win32', 'platform-unsupported', 'auto-update is not supported on win32'],
  ['darwin', 'not-packaged', 'updates are only available in packaged builds'],
])('on %s this copy does not update itself', async (platform, code, message) => {
  // The path has no .app in it, so on darwin no bundle is found and the provider reports
  // not-packaged.
  const provider = makePlatformUpdateProvider(platform, { appPath: '/src', version: '1.0.0' } as never)
  await expect(provider.findRelease()).rejects.toMatchObject({
    code,
    message: expect.stringContaining(message),
  })
})
