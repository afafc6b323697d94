/*
 * Checks that a page browser does not outlive its application for good, even when it is frozen and
 * cannot end by itself. Both tests run the fixture as a real process on a temporary folder, take
 * the browser's process id from its lock there and stop it. Then either the application's own exit
 * must take the browser along, or the next start on that folder must.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readlinkSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { killWithHelpers } from '../browser/profile.ts'
import { isAlive } from '../testing/desktop.ts'

async function start(folder: string, ...args: string[]) {
  const script = join(import.meta.dirname, 'one-page.fixture.ts')
  const application = spawn(process.execPath, [script, `--user-data-dir=${folder}`, ...args], {
    env: { ...process.env, ORLEND_E2E: '1' },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  onTestFinished(() => void application.kill('SIGKILL'))
  // The first output is 'ready', printed once the page has loaded, so the lock that browserIn
  // reads exists by then.
  await once(application.stdout, 'data')
  const end = async (signal: NodeJS.Signals) => {
    application.kill(signal)
    await once(application, 'exit')
  }
  return { end }
}

/** The browser of the page. */
const browserIn = (folder: string) =>
  Number(readlinkSync(join(folder, 'pages/one/SingletonLock')).split('-').at(-1))

function openFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'one-page-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }))
  return folder
}

/** It ends by itself when its application does, unless its page keeps it busy. */
function hang(browser: number): void {
  // A stopped process handles no message and no closed connection; SIGKILL still ends it.
  process.kill(browser, 'SIGSTOP')
  onTestFinished(() => killWithHelpers(browser))
}

test('a browser that hangs ends with its application, also when that is forced to', async () => {
  const folder = openFolder()
  const { end } = await start(folder)
  const browser = browserIn(folder)
  hang(browser)
  await end('SIGUSR2')
  await expect.poll(() => isAlive(browser)).toBe(false)
})

test('the next start ends what a killed application has left, and nothing of another installation', async () => {
  const [folder, other] = [openFolder(), openFolder()]
  const [killed] = await Promise.all([start(folder), start(other)])
  const [browser, foreign] = [browserIn(folder), browserIn(other)]
  hang(browser)
  hang(foreign)
  await killed.end('SIGKILL')
  expect(isAlive(browser)).toBe(true)
  // With --empty it opens no page, so no new browser on this folder can be what ends the old one.
  await start(folder, '--empty')
  await expect.poll(() => isAlive(browser), { timeout: 20_000 }).toBe(false)
  expect(isAlive(foreign)).toBe(true)
})
