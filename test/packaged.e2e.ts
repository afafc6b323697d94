/*
 * Takes the packaged application through its life: it is used, deleted while it runs, started
 * without a window, tried as a new version on existing state, and installed on and purged from
 * another machine. The package is built once before the tests, and they share it through
 * `program`. Whatever would damage an installation is done to a copy. The test of the new version
 * compares the database byte for byte, so its state has to be closed before it is read.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, cpSync, globSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { LINUX_PACKAGED_STATION_EXECUTABLE } from '../main/ssh/packaged-platform.ts'
import { STATION_API_PROTOCOL, stationSessionRequest } from '../main/station/index.ts'
import type { StationApiRequest } from '../main/station/index.ts'
import { tamper } from '../main/state/home.fixture.ts'
import { runCandidateStatePreflight } from '../main/update/run-preflight.ts'
import { done, openFactory } from '../main/work/factory.fixture.ts'
import { packageForDebian } from '../scripts/package/debian.ts'
import { packageApplication } from '../scripts/package/folder.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { launch, startApplication } from './harness/application.ts'
import { addNote, becomeCenter } from './harness/canvas.ts'
import { noMachine, startMachine } from './harness/machine.ts'
import { startTwoStations } from './harness/second-station.ts'
import { startSshServer } from './harness/ssh-server.ts'

/**
 * Exists only in the page, so it may be used only inside functions given to `evaluate`.
 */
declare const orlend: OrlendRendererApi

const STATION = `'${LINUX_PACKAGED_STATION_EXECUTABLE}'`
/**
 * A request is one line of JSON, and the newline ends it.
 */
const frame = (request: StationApiRequest) => `${JSON.stringify(stationSessionRequest(request))}\n`

/**
 * The tests share this one build, so none of them may change it.
 */
let program: string
beforeAll(async () => {
  program = await packageApplication()
})

test('the application that npm packages has everything in it', async () => {
  await using app = await startApplication({ program })
  const { page } = app
  await becomeCenter(page)
  await addNote(page, 'packaged')
  await expect.poll(async () => (await app.canvas()).nodes).toHaveLength(1)

  // Native code, and a thread of its own.
  const launch = { kind: 'command', argv: ['/bin/sh', '-c', 'echo up; sleep 600'] } as const
  await page.evaluate((given) => orlend.terminalCreate({ bindingId: 'shell', launch: given }), launch)
  const screen = () => page.evaluate(() => orlend.terminalAttach({ bindingId: 'shell', mode: 'observe' }))
  await expect.poll(async () => JSON.stringify(await screen())).toContain('up')
  expect(await page.evaluate(() => orlend.stateBackupsList())).toMatchObject({ outcome: 'listed' })

  // Another version would be asked like this, while this one runs.
  const proof = await runCandidateStatePreflight(program, { source: { ...process.env, HOME: app.home } })
  // The check reads the home of the running application and so counts the note's canvas. The
  // canvas is read once more afterwards, to see that the running application still has its note.
  expect(proof).toMatchObject({ source: 'installed', role: 'command-center', canvasCount: 1 })
  expect((await app.canvas()).nodes).toHaveLength(1)

  expect(await app.stop()).toEqual({ code: 0, signal: null })
  expect(app.complaints()).toBe('')
})

test('an application that was removed while it runs still asks before it ends live work', async () => {
  const installed = mkdtempSync('/tmp/oi-')
  onTestFinished(() => rmSync(installed, { recursive: true, force: true }))
  // The whole folder is copied, since the executable needs what lies beside it, and `program` has
  // to survive for the other tests.
  cpSync(dirname(program), installed, { recursive: true })
  await using app = await startApplication({ program: join(installed, basename(program)) })
  const { page } = app
  await becomeCenter(page)
  const launch = { kind: 'command', argv: ['/bin/sleep', '600'] } as const
  await page.evaluate((given) => orlend.terminalCreate({ bindingId: 'shell', launch: given }), launch)
  // From here on nothing can be opened by its path in the installation. The question about live
  // work has to come from what the process already holds.
  rmSync(installed, { recursive: true })
  // The wait is set up before the window is closed, and awaited only after, or the question could
  // appear unheard.
  const question = page.context().waitForEvent('page')
  await app.closeWindow()
  await (await question).getByRole('button', { name: 'Quit' }).click()
  expect(await app.exited).toEqual({ code: 0, signal: null })
  expect(app.complaints()).toBe('')
})

test('an installation without a window opens no door but that for its enrolment, until it has a role', async () => {
  await using app = launch({ program, args: ['--orlend-headless'] })
  // Looks for sockets one folder below `.orlend`, so a door shows up as its folder and name.
  const doors = () => globSync('*/*.sock', { cwd: join(app.home, '.orlend') })
  await expect.poll(doors).toEqual(['station/control.sock'])
  await using server = await startSshServer({ home: app.home })
  const request = { protocol: STATION_API_PROTOCOL, op: 'status' } as const
  // The door may be there a moment before somebody stands behind it.
  const answer = async () => {
    // Each turn of the poll starts a new caller, sends one request, closes its input and collects
    // the output until it ends. An attempt that came too early simply lacks the expected state.
    const caller = spawn(server.program, ['box', STATION])
    caller.stdin.end(frame(request))
    return (await caller.stdout.setEncoding('utf8').toArray()).join('')
  }
  await expect.poll(answer).toContain('"state":"unenrolled"')
  // Looked at again, because answering the request must not have opened another door.
  expect(doors()).toEqual(['station/control.sock'])
  expect(await app.stop()).toEqual({ code: 0, signal: null })
  expect(app.complaints()).toBe('')
})

test('a new version proves itself on a copy of a used state, and can be killed at it', async () => {
  const home = mkdtempSync('/tmp/or-')
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const folder = join(home, '.orlend', 'state')
  const database = join(folder, 'orlend.db')
  const env = { ...process.env, HOME: home }
  const { work, close } = await openFactory(folder)
  for (let n = 0; n < 300; n++) await done(work.workTaskCreate('factory', 'todo', `Task ${n}`))
  // Closing first brings everything into the database file, so `before` is a complete picture to
  // compare with.
  await close()
  const before = readFileSync(database)

  const start = performance.now()
  const prove = () => runCandidateStatePreflight(program, { source: env })
  expect(await prove()).toMatchObject({ source: 'installed', canvasCount: 1, workSnapshotCount: 1 })
  // The duration of one undisturbed run sets the times of the kills. If it took 4 seconds, the
  // eight runs would be killed after 0.5, 1, 1.5 and so on up to 4 seconds.
  const seconds = (performance.now() - start) / 1000
  for (let part = 1; part <= 8; part++) {
    const child = spawn(program, ['--orlend-state-preflight'], { env, stdio: 'ignore' })
    // Listening starts before the sleep, for a late run may end by itself before the kill, and its
    // exit would then be missed.
    const ended = once(child, 'exit')
    await sleep((seconds * 1000 * part) / 8)
    child.kill('SIGKILL')
    await ended
  }
  expect(await prove()).toMatchObject({ ready: true })
  // The killed runs could not clear up after themselves, so an empty folder shows that their
  // remains have gone too.
  expect(readdirSync(join(folder, 'update-candidates'))).toEqual([])
  expect(readFileSync(database)).toEqual(before)

  copyFileSync(database, join(home, 'kept.db'))
  // A version above the supported one has to be refused. The copy made just before is put back
  // afterwards, because the application is then started on this same home.
  tamper(database, (db) => db.exec('PRAGMA user_version = 99'))
  await expect(prove()).rejects.toThrow(/state schema version 99 is newer than supported version \d/)
  copyFileSync(join(home, 'kept.db'), database)

  await using app = await startApplication({ program, home })
  const { nodes } = await app.canvas()
  // The tasks were numbered from 0 to 299, so this is the last one created.
  expect(JSON.stringify(nodes)).toContain('Task 299')
})

test('the package is installed on another machine, which becomes a Remote, and goes without a trace', async ({
  skip,
}) => {
  const installer = packageForDebian(program)
  // A skip whose condition holds ends the test there, so `installer` is defined in the lines
  // below.
  skip(installer === undefined, 'only dpkg-deb makes the package')
  skip(noMachine !== undefined, noMachine)
  await using machine = await startMachine()
  // Lists what is newer than the packaged program, which was built before anything was installed,
  // so files left by the installation or by running it show up.
  const files = () =>
    machine.run('find', '/opt', '/usr', '/etc', '/var/lib/systemd', '-newer', program).output
  expect(machine.run('dpkg', '--install', installer!)).toMatchObject({ status: 0 })
  expect(machine.run('dpkg', '--verify', 'orlend')).toEqual({ status: 0, output: '' })
  // The block ends the stations before the package is purged, so nothing of theirs still runs by
  // then.
  {
    await using stations = await startTwoStations({ machine })
    const { page } = stations.center
    await becomeCenter(page)
    await stations.enrol()
    await addNote(page, 'seen from afar')
    const texts = () => stations.remote.canvas().then(({ nodes }) => JSON.stringify(nodes))
    // A read that fails becomes a text without the note, so the poll asks again until the canvas
    // has arrived.
    await expect.poll(() => texts().catch(String)).toContain('seen from afar')
    expect(await page.evaluate(() => orlend.hostsTest('box'))).toMatchObject({ reachability: 'reachable' })
    expect(await stations.remote.stop()).toEqual({ code: 0, signal: null })
  }
  expect(machine.run('dpkg', '--purge', 'orlend')).toMatchObject({ status: 0 })
  expect(files()).not.toMatch(/orlend/i)
})
