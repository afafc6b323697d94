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

const ROUNDS = 7
/** Whoever connects to a page that is just coming holds it up. Both have been there for long then. */
const UNSEEN_MS = 3_000

/** From the start of a process until its page has drawn anything, in milliseconds. */
async function untilDrawn(page: Page, startedAt: number): Promise<number> {
  const at = await page.waitForFunction(() => {
    const drawn = performance.getEntriesByName('first-contentful-paint')[0]
    return drawn && performance.timeOrigin + drawn.startTime
  })
  return Number(await at.jsonValue()) - startedAt
}

async function startPackaged(program: string, home: string): Promise<number> {
  givePast(join(home, '.orlend/state/orlend.db'))
  // A copy of a year of work would still be on its way to the disk.
  execFileSync('sync')
  const startedAt = Date.now()
  await using app = launch({ home, program })
  await sleep(UNSEEN_MS)
  return await untilDrawn(await app.connect(), startedAt)
}

/** The same browser with a page that says one word. */
async function startBare(home: string): Promise<number> {
  const switches = ['--headless=new', '--no-first-run', '--disable-gpu', '--remote-debugging-port=0']
  if (process.getuid?.() === 0) switches.push('--no-sandbox')
  const startedAt = Date.now()
  const bare = spawn(
    findBrowser()!,
    [...switches, `--user-data-dir=${join(home, 'browser')}`, 'data:text/html,hello'],
    { stdio: 'ignore' },
  )
  const ended = new Promise((done) => bare.once('exit', done))
  let browser: Browser | undefined
  try {
    await sleep(UNSEEN_MS)
    browser = await chromium.connectOverCDP(`http://127.0.0.1:${await testPort(home)}`)
    return await untilDrawn(browser.contexts()[0]!.pages()[0]!, startedAt)
  } finally {
    bare.kill('SIGTERM')
    await ended
    await browser?.close().catch(() => {})
  }
}

/** Turn about, since a machine is faster at one time than at another. */
async function compare(isFirstStart: boolean) {
  const program = await packageApplication()
  const starts = [(home: string) => startPackaged(program, home), startBare]
  const homes = starts.map(() => mkdtempSync('/tmp/or-'))
  const times: number[][] = starts.map(() => [])
  const empty = (home: string) => rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  try {
    if (!isFirstStart) for (const [i, start] of starts.entries()) await start(homes[i]!)
    for (let round = 0; round < ROUNDS; round++) {
      for (const [i, start] of starts.entries()) {
        if (isFirstStart) empty(homes[i]!)
        times[i]!.push(await start(homes[i]!))
      }
    }
  } finally {
    homes.forEach(empty)
  }
  const [ours, bare] = times as [number[], number[]]
  return { ours: median(ours), yardstick: median(bare), unit: 'ms' }
}

export default [
  {
    name: 'from a start of the installed application to its page, against an empty page in the same browser',
    limit: 1.8,
    measure: () => compare(false),
  },
  {
    name: 'the same when both start for the first time',
    limit: 1.8,
    measure: () => compare(true),
  },
] satisfies readonly Benchmark[]
