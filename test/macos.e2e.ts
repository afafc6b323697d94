/*
 * Packages the application as a Mac bundle and runs it on the present machine, then runs the
 * ordinary application under conditions like those of a Mac. In the first test one zip takes two
 * ways: it is expanded as an update, and it is given to a simulated Mac to install. The expanded
 * copy is the one that gets started. The second test follows an agent and a background job until
 * closing the window has ended both.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeMac } from '../main/deploy/darwin/mac.fixture.ts'
import { expandMacUpdateZip } from '../main/update/staged-app.ts'
import { makeTools, writeProgram } from '../main/update/mac-release.fixture.ts'
import { VERSION } from '../scripts/package/application.ts'
import { packageForMac } from '../scripts/package/macos.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { addAgent, commandsOf, descendants, HomeWithAgents, idle, standIn } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter } from './harness/canvas.ts'

declare const orlend: OrlendRendererApi

/**
 * The archive is the third argument and the target folder the fourth, as in `ditto -x -k archive
 * folder`.
 */
const UNPACK = `unzip -q "$3" -d "$4"`

/** With binaries for this machine in it, the bundle of a Mac runs here as well. */
test('the application of a Mac is admitted as an update, installed by another machine, and runs', async () => {
  const home = mkdtempSync('/tmp/om-')
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const signed = join(home, 'signed')
  // The empty loop leaves the last argument in `path`, which is then appended to `signed`. That
  // file thus keeps the order in which the paths were handled.
  const tools = makeTools(join(home, 'bin'), `for path; do :; done; echo "$path" >>'${signed}'`)
  writeProgram(join(tools.folder, 'ditto'), UNPACK)
  vi.stubEnv('PATH', `${tools.folder}:${process.env.PATH}`)
  const zip = await packageForMac(`${process.platform}-${process.arch}`, join(home, 'made'))
  vi.unstubAllEnvs()
  // Keeps what follows the bundle's name: `/x/Orlend Ruvoded.app/Contents/MacOS/node` becomes
  // `/Contents/MacOS/node`, and the bundle itself becomes an empty string.
  const inBundle = (path: string) => path.split('Orlend Ruvoded.app')[1]
  const programs = readFileSync(signed, 'utf8').trim().split('\n').slice(1).map(inBundle)
  expect(programs).toContain('/Contents/MacOS/node')
  expect(programs.filter((path) => path!.endsWith('.node')).length).toBeGreaterThan(1)
  // It seals what it holds.
  expect(programs.at(-1)).toBe('')

  const content = readFileSync(zip)
  // The digest is worked out here from the bytes of the zip, so `latest.json` is checked against
  // an independent value. The installation below is told to expect the same one.
  const sha256 = createHash('sha256').update(content).digest('hex')
  const latest = JSON.parse(readFileSync(join(dirname(zip), 'latest.json'), 'utf8')) as object
  expect(latest).toEqual({
    version: VERSION,
    file: `Orlend Ruvoded-${VERSION}-${process.arch}-mac.zip`,
    sha256,
  })
  mkdirSync(join(home, 'staged'))
  const staged = await expandMacUpdateZip(zip, join(home, 'staged'), tools, VERSION)

  const mac = makeMac('')
  mac.tool('DITTO', `${UNPACK} && printf ${'c'.repeat(40)} >"$4/Orlend Ruvoded.app/Contents/cdhash"`)
  const transfer = { kind: 'release-zip', expectedArchiveSha256: sha256 } as const
  expect(await mac.install({ transfer, input: content })).toEqual({
    status: 0,
    stdout: 'STATE_PREFLIGHT_READY\nSTATION_READY pid=4001 term=1 browser=1\n',
    stderr: '',
  })

  await using app = await startApplication({ program: staged.executablePath, home })
  const { page } = app
  await becomeCenter(page)
  // The sleep keeps the command alive, so its screen can still be read once `up` is there.
  const launch = { kind: 'command', argv: ['/bin/sh', '-c', 'echo up; sleep 600'] } as const
  await page.evaluate((given) => orlend.terminalCreate({ bindingId: 'shell', launch: given }), launch)
  const screen = () => page.evaluate(() => orlend.terminalAttach({ bindingId: 'shell', mode: 'observe' }))
  await expect.poll(async () => JSON.stringify(await screen())).toContain('up')
  const helper = join(staged.appPath, 'Contents/Resources/bin/orlend-browser')
  const { stdout } = spawnSync(helper, ['pages', '--help'], { encoding: 'utf8' })
  expect(stdout).toContain('orlend browser pages')
  expect(await app.stop()).toEqual({ code: 0, signal: null })
  expect(app.complaints()).toBe('')
})

test('on a Mac agents work as elsewhere, and the last window ends them with all that they have started', async () => {
  using home = new HomeWithAgents()
  // On other systems than Linux this is `false`, and spreading `false` adds nothing to the
  // environment.
  const asMac = process.platform === 'linux' && { NODE_OPTIONS: `--import=${standIn('mac.mjs')}` }
  // As the Finder starts it.
  const noLanguage = { LANG: '', LC_ALL: '', LC_CTYPE: '' }
  const env = { ORLEND_DIALOGS: home.dialogs, ...asMac, ...noLanguage }
  await using app = await startApplication({ home: home.path, env })
  await becomeCenter(app.page)
  await addAgent(app.page, 'Claude Code', 'opus', 'high')
  await idle(app.page)
  const run = commandsOf(app)
  expect(await run('orlend onboard')).toMatchObject({ node: { kind: expect.any(String) } })
  // `set -m` gives the sleep a process group of its own, so ending the shell's group would not
  // reach it. Its output is redirected so that it does not hold the command's output open. What is
  // printed is a JSON array of the language and the pid of the sleep.
  const job = `set -m; sleep 600 >/dev/null 2>&1 & printf '["%s",%s]' "$LC_CTYPE" $!`
  const [language, pid] = await run(job)
  // The application was started with this variable empty, so the value was set on the way to the
  // agent's command.
  expect(language).toBe('en_US.UTF-8')
  expect(descendants(app).join()).toContain(`${pid} sleep 600`)

  // The answer is prepared before the window is closed, because closing it raises the question.
  home.answerDialogs(1)
  await app.closeWindow()
  expect(await app.exited).toEqual({ code: 0, signal: null })
  await expect.poll(() => descendants(app)).toEqual([])
  expect(app.complaints()).toBe('')
})
