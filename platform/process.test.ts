/*
 * Runs the small application from testing/application.ts as a real process and judges it by its
 * output lines, its complaints, its exit code and the browser process that it leaves. Each test
 * gets a fresh temporary folder that serves as, or holds, the user-data directory, so locks and
 * browsers of different tests do not meet. A test usually starts a process, waits with says until
 * a line has appeared, and then acts on it with a signal or a second start. SIGUSR2 is the request
 * to quit, because the application answers it with app.quit().
 */
import { spawn, spawnSync } from 'node:child_process'
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { findBrowser } from './browser/find-browser.ts'
import { browserOf, isAlive } from './testing/desktop.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'application-'))
})
afterEach(() => {
  // Also what has started itself again.
  spawnSync('pkill', ['-KILL', '-f', folder])
  // pkill returns when the signals are sent, not when the processes have ended, so files may still
  // be in use or appear during the removal; hence the retries.
  rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

/** The small application as a process, and the lines it has said. */
function start(args: string[] = [], env: Record<string, string> = {}, userData = folder) {
  const script = join(import.meta.dirname, 'testing/application.ts')
  const child = spawn(process.execPath, [script, `--user-data-dir=${userData}`, ...args], {
    env: { ...process.env, ORLEND_E2E: '1', ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const lines: string[] = []
  const complaints: string[] = []
  child.stderr.on('data', (text: Buffer) => complaints.push(text.toString()))
  // One chunk can carry several lines, so it is split; the trim drops the last line break, which
  // would otherwise add an empty entry.
  child.stdout.on('data', (text: Buffer) => lines.push(...text.toString().trim().split('\n')))
  // The close event comes after the exit and after the output streams have ended, so lines and
  // complaints are complete once this resolves. The value is null when a signal ended the process.
  const ended = new Promise<number | null>((resolve) => child.once('close', resolve))
  return {
    child,
    lines,
    complaints,
    ended,
    // Polls, because output arrives at its own time. The line must equal a whole entry; a part of
    // one does not count.
    says: (line: string) => expect.poll(() => lines).toContain(line),
  }
}

test('quitting asks the application, then each window, and leaves no browser behind', async () => {
  const { child, lines, ended, says } = start(['--stubborn'])
  await says('shown')
  const browser = browserOf(folder)!
  // With --stubborn the application prevents its first quit, so this signal yields just
  // before-quit. Waiting for that line keeps the two signals from merging into one; the second
  // goes all the way to exit.
  child.kill('SIGUSR2')
  await says('before-quit')
  child.kill('SIGUSR2')
  expect(await ended).toBe(0)
  expect(lines.slice(1)).toEqual(['before-quit', 'before-quit', 'close', 'closed', 'will-quit', 'exit'])
  expect(isAlive(browser)).toBe(false)
})

test('a second start hands over its arguments; a killed holder leaves neither lock nor browser', async () => {
  // Deeper than a socket address can be long.
  const deep = join(folder, 'a'.repeat(120))
  const first = start([], {}, deep)
  await first.says('shown')
  const browser = browserOf(deep)!

  // The link reaches the first process as an open-url event, while the third start below shows
  // plain arguments arriving through second-instance.
  const second = start(['orlend://node', '--open-url=link://a'], {}, deep)
  expect(await second.ended).toBe(0)
  expect(second.lines).toEqual(['refused'])
  expect(second.complaints.join('')).toMatch(/^Small Application is already running .* quit it first\.\n$/)
  await first.says('url link://a')
  const third = start(['plain words'], {}, deep)
  await third.ended
  await first.says('second plain words')

  // Anything may write there, also without an end.
  symlinkSync(deep, join(folder, 'short'))
  // Goes through the short link because the full path would not fit into a socket address. The
  // error listener is needed since the other side may cut the connection during the write, and an
  // unheard error event would fail the run.
  const endless = connect(join(folder, 'short', 'instance.sock')).on('error', () => {})
  const closed = new Promise((resolve) => endless.once('close', resolve))
  // Nine MiB without an end: the receiver has to give up by length, as no end of message ever
  // comes.
  endless.write('x'.repeat(9 * 2 ** 20))
  await closed
  await expect.poll(() => first.complaints.join('')).toContain('made no sense: it is too long')

  // SIGKILL leaves the holder no chance to tidy up, so the next start must itself get past the old
  // lock and end the old browser.
  first.child.kill('SIGKILL')
  const next = start([], {}, deep)
  await next.says('shown')
  // An ended process keeps its number until the system has taken notice.
  await expect.poll(() => isAlive(browser)).toBe(false)
  next.child.kill('SIGUSR2')
  await next.ended
})

test.runIf(process.platform === 'linux')(
  'the windows come to the screen of the latest start, and it fails when none can',
  async () => {
    const screen = (DISPLAY: string) => ({ DISPLAY, XAUTHORITY: '' })
    const first = start([], screen(':71'))
    await first.says('shown')
    const browser = browserOf(folder)!
    // A start on the same screen exits with 0 and the browser keeps its process number; the start
    // on :72 below brings a new browser process.
    expect(await start([], screen(':71')).ended).toBe(0)
    expect(browserOf(folder)).toBe(browser)

    expect(await start(['over here'], screen(':72')).ended).toBe(0)
    await first.says('second over here')
    const next = browserOf(folder)!
    expect(next).not.toBe(browser)
    // The entries in this file are separated by NUL characters, and it shows the environment that
    // the process was started with.
    expect(readFileSync(`/proc/${next}/environ`, 'utf8').split('\0')).toContain('DISPLAY=:72')

    // The switch makes the first application reject in its second-instance handler; its reason,
    // "it rests.", ends up in the complaint of the refused start.
    const refused = start(['--impossible'], screen(':72'))
    expect(await refused.ended).toBe(1)
    expect(refused.complaints.join('')).toBe(
      'Small Application is already running but opened no window here: it rests.\n',
    )
    // The window has changed browsers by now, yet to the application it was never closed.
    expect(first.lines).not.toContain('closed')
    first.child.kill('SIGUSR2')
    expect(await first.ended).toBe(0)
  },
)

test.runIf(process.platform === 'linux')(
  'the windows stay where they are when the next screen takes none',
  async () => {
    // Stands in front of the real browser and fails on screen :74 alone. On :73 it hands over with
    // exec, so the browser keeps the process number of the script.
    const refusal = '[ "$DISPLAY" = :74 ] && { echo "The platform failed to initialize" >&2; exit 1; }'
    const env = { ORLEND_CHROMIUM: program(`${refusal}\nexec '${findBrowser()}' "$@"`), XAUTHORITY: '' }
    const first = start([], { ...env, DISPLAY: ':73' })
    await first.says('shown')
    const refused = start([], { ...env, DISPLAY: ':74' })
    expect(await refused.ended).toBe(1)
    expect(refused.complaints.join('')).toMatch(
      /opened no window here: There is no display to open a window on/,
    )
    expect(readFileSync(`/proc/${browserOf(folder)}/environ`, 'utf8').split('\0')).toContain('DISPLAY=:73')
    // No line beginning with "second" either: the application did not get a second-instance event
    // for the start that failed.
    expect(first.lines).toEqual(['shown'])
    first.child.kill('SIGUSR2')
    expect(await first.ended).toBe(0)
  },
)

test('a browser that hangs since an earlier run is ended', async () => {
  const first = start()
  await first.says('shown')
  const browser = browserOf(folder)!
  // A stopped process still exists but reacts to no polite request, so the next start can end it
  // only by force.
  process.kill(browser, 'SIGSTOP')
  first.child.kill('SIGKILL')
  await first.ended
  const next = start()
  await next.says('shown')
  await expect.poll(() => isAlive(browser)).toBe(false)
  next.child.kill('SIGUSR2')
  await next.ended
})

test('a refused start that tells why in a window leaves the browser of the first one alone', async () => {
  const first = start()
  await first.says('shown')
  const browser = browserOf(folder)!
  // With --tells the refused process opens a window of its own although the lock is taken. The
  // unchanged process number shows that this did not replace the first browser.
  const second = start(['--tells'])
  expect(await second.ended).toBe(0)
  expect([second.lines, browserOf(folder), first.lines]).toEqual([
    ['refused'],
    browser,
    ['shown', 'second --tells'],
  ])
  first.child.kill('SIGUSR2')
  await first.ended
})

test('a second start says so when the first one does not answer, and ends', async () => {
  const first = start()
  await first.says('shown')
  // The stopped process keeps its lock but cannot answer, so the second start has to give up
  // waiting by itself. The SIGKILL after the test ends a stopped process too.
  first.child.kill('SIGSTOP')
  const second = start()
  expect(await second.ended).toBe(1)
  expect(second.complaints.join('')).toMatch(/^[^\n]+ does not answer; end that process and start again\.\n$/)
})

// The preparations are functions because folder is not set until beforeEach, long after this table
// has been built.
test.each([
  [
    'no folder',
    () => writeFileSync(join(folder, 'data'), ''),
    /^The folder .*data cannot be written; .*again\.\n$/,
  ],
  [
    'a damaged lock',
    () => {
      mkdirSync(join(folder, 'data'))
      writeFileSync(join(folder, 'data/instance.lock'), 'nonsense'.repeat(100))
    },
    /^\S*instance\.lock cannot be used \(file is not a database\); remove it and start again\.\n$/,
  ],
])('%s is explained in one sentence', async (_, prepare, sentence) => {
  prepare()
  const { ended, complaints } = start([], {}, join(folder, 'data'))
  expect(await ended).toBe(1)
  expect(complaints.join('')).toMatch(sentence)
})

test('a relaunch starts the same command once the old process has ended, and opens no link again', async () => {
  const { lines, says } = start(['--relaunch', '--open-url=link://a'])
  await says('shown')
  // The new process writes to the same output, so both runs share one list: the link and exit come
  // from the old one, shown from the new one, which did not report the link again.
  expect(lines).toEqual(['url link://a', 'exit', 'shown'])
  // The relaunched process is not the child that was spawned here, so it is ended by way of its
  // browser.
  process.kill(browserOf(folder)!, 'SIGKILL')
  await expect.poll(() => lines.at(-1)).toBe('exit')
})

/**
 * Writes a shell script that can take the place of the browser and returns its path. The name is
 * fixed, so a second call within one test overwrites the first script.
 */
function program(text: string): string {
  const path = join(folder, 'browser-program')
  writeFileSync(path, `#!/bin/sh\n${text}\n`)
  chmodSync(path, 0o755)
  return path
}

test('a browser that finds that of a killed start in its folder is started again', async () => {
  const once = join(folder, 'once')
  // The first run leaves the file and exits with 21; a later run finds the file and becomes the
  // real browser. The test reaches shown only if the application tries again.
  const text = `[ -e '${once}' ] && exec '${findBrowser()}' "$@"\n: > '${once}'; exit 21`
  const { child, ended, says } = start([], { ORLEND_CHROMIUM: program(text) })
  await says('shown')
  child.kill('SIGUSR2')
  expect(await ended).toBe(0)
})

test('a browser from a snap gets a profile where it may write, and any other browser is taken before it', async () => {
  const bin = join(folder, 'snap/bin')
  const home = join(folder, 'home')
  mkdirSync(bin, { recursive: true })
  // The imitated snap accepts a profile below this directory alone; with any other it fails like a
  // browser that cannot write there.
  const may = `--user-data-dir=${home}/snap/chromium/common/`
  const script = `#!/bin/sh
case "$*" in
  *${may}*) exec '${findBrowser()}' "$@" ;;
esac
echo 'zygote: Broken pipe' >&2
exit 1
`
  writeFileSync(join(bin, 'chromium'), script, { mode: 0o755 })
  // Ubuntu has this in its place.
  const stand = join(folder, 'chromium-browser')
  // The application is given this wrapper, whose own path does not show that it leads into
  // snap/bin.
  writeFileSync(stand, `#!/bin/sh\nexec ${bin}/chromium "$@"\n`, { mode: 0o755 })
  const profile = join(home, '.config/small')
  const first = start([], { HOME: home, ORLEND_CHROMIUM: stand }, profile)
  await first.says('shown')
  first.child.kill('SIGUSR2')
  expect(await first.ended).toBe(0)
  // Just the lock lies in the requested profile, so the browser's own files went elsewhere.
  expect(readdirSync(profile)).toEqual(['instance.lock'])

  const PATH = `${bin}:${folder}`
  expect(findBrowser({ PATH }, 'linux')).toBe(join(bin, 'chromium'))
  // The snap's directory comes first in PATH, yet this file in the later one wins. It may be
  // empty, as it is found but not run.
  writeFileSync(join(folder, 'google-chrome'), '', { mode: 0o755 })
  expect(findBrowser({ PATH }, 'linux')).toBe(join(folder, 'google-chrome'))
})

describe('a browser that cannot start is explained in one sentence', () => {
  // Each browser is made inside its test, since program needs the folder of that test. The last
  // one answers the first protocol message on descriptor 4, ended by NUL, and then sleeps, so that
  // its version is the reason and not an early end.
  const CASES: [string, () => string, RegExp][] = [
    ['missing', () => '/nowhere/chromium', /ORLEND_CHROMIUM names \/nowhere\/chromium.*start again\.$/],
    [
      'ends at once',
      () => program('echo "no display" >&2; exit 1'),
      /could not start \(no display\); install Google Chrome/,
    ],
    [
      'without a display',
      () => program('echo "The platform failed to initialize.  Exiting." >&2; echo "no bus" >&2; exit 1'),
      /^failed: There is no display to open a window on; start again in a desktop session\.$/,
    ],
    [
      'too old',
      () => program(`printf '{"id":1,"result":{"product":"Chrome/99.0"}}\\0' >&4; exec sleep 60`),
      /is version 99, and at least \d+ is needed; update it and start again\.$/,
    ],
  ]

  test.each(CASES)('%s', async (_, browser, sentence) => {
    const { lines, ended } = start([], { ORLEND_CHROMIUM: browser() })
    expect(await ended).toBe(1)
    expect(lines[0]).toMatch(sentence)
    // Nothing about quitting stands between the two lines, because the application leaves through
    // app.exit(1).
    expect(lines).toEqual([lines[0], 'exit'])
  })
})
