import { execFileSync, spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import { findBrowser, testPort } from '../platform/index.ts'
import { packageApplication } from '../scripts/package/folder.ts'
import { type Benchmark, median } from './benchmark.ts'
import { launch } from './harness/application.ts'
import { givePast } from './harness/past.ts'

const ROUNDS = 5
/** Whoever connects to a page that is just coming holds it up. Both have been there for long then. */
const UNSEEN_MS = 3_000

/** From the start of a process to an entry on the page's own time line, in milliseconds. */
const sinceStart = async (page: Page, startedAt: number, entry: string) => {
  const at = await page.waitForFunction((name) => {
    const found = performance.getEntriesByName(name)[0]
    return found && performance.timeOrigin + found.startTime
  }, entry)
  return Number(await at.jsonValue()) - startedAt
}

async function startPackaged(program: string): Promise<number> {
  const home = mkdtempSync('/tmp/or-')
  givePast(join(home, '.orlend/state/orlend.db'))
  // A copy of a year of work would still be on its way to the disk.
  execFileSync('sync')
  try {
    const startedAt = Date.now()
    await using app = launch({ home, program })
    await sleep(UNSEEN_MS)
    return await sinceStart(await app.connect(), startedAt, 'surface-ready')
  } finally {
    rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** The same browser with a page that says one word. */
async function startBare(): Promise<number> {
  const folder = mkdtempSync('/tmp/or-')
  const switches = ['--headless=new', '--no-first-run', '--disable-gpu', '--remote-debugging-port=0']
  if (process.getuid?.() === 0) switches.push('--no-sandbox')
  const startedAt = Date.now()
  const bare = spawn(
    findBrowser()!,
    [...switches, `--user-data-dir=${join(folder, 'browser')}`, 'data:text/html,hello'],
    { stdio: 'ignore' },
  )
  const ended = new Promise((done) => bare.once('exit', done))
  let browser: Browser | undefined
  try {
    await sleep(UNSEEN_MS)
    browser = await chromium.connectOverCDP(`http://127.0.0.1:${await testPort(folder)}`)
    return await sinceStart(browser.contexts()[0]!.pages()[0]!, startedAt, 'first-contentful-paint')
  } finally {
    bare.kill('SIGKILL')
    await ended
    await browser?.close().catch(() => {})
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

export default [
  {
    name: 'from the start of the installed application to its page, against an empty page in the same browser',
    limit: 1.9,
    measure: async () => {
      const program = await packageApplication()
      const ours: number[] = []
      const bare: number[] = []
      for (let round = 0; round < ROUNDS; round++) {
        bare.push(await startBare())
        ours.push(await startPackaged(program))
      }
      return { ours: median(ours), yardstick: median(bare), unit: 'ms' }
    },
  },
] satisfies readonly Benchmark[]
