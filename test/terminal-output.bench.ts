/*
 * Times a flood of terminal output until the page of the packaged application shows its last line,
 * times tmux for comparison, and records how many frames the page still draws meanwhile. One run
 * does it all: it opens a terminal on the canvas, checks in a first round that every character
 * arrives, and then lets the application and tmux take turns. Both benchmarks draw on that single
 * run through `once`.
 */
import { createHash } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { unwatchedPage, type UnwatchedPage } from '../platform/testing/unwatched-page.ts'
import { packageApplication } from '../scripts/package/folder.ts'
import type { CanvasNode } from '../shared/canvas/types.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { type Benchmark, median } from './benchmark.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter } from './harness/canvas.ts'
import { Flood, floodTmux, untilShown } from './harness/flood.ts'

declare const orlend: OrlendRendererApi
/**
 * These two live in the page, not here. `checkWhole` puts them on the global object there, and a
 * later `evaluate` call reads them by name.
 */
declare const heard: string[]
declare function stop(): void

const ROUNDS = 5
const REST_MS = 2_000

interface Measured {
  readonly ours: number[]
  readonly tmux: number[]
  /** In the slowest second of all rounds. */
  readonly fewestFrames: number
}

async function measure(): Promise<Measured> {
  using flood = new Flood()
  await using app = await startApplication({ program: await packageApplication() })
  await becomeCenter(app.page)
  await openTerminal(app.page, flood.command('ours'))
  // Playwright's connection ends before anything is timed. From here on the page is reached
  // through `unwatchedPage`, and `app.page` is of no more use.
  await app.page.context().browser()!.close()
  const page = await unwatchedPage(app.userData, 'renderer.orlend-app')
  await checkWhole(page, flood)
  const ours: number[] = []
  const tmux: number[] = []
  const frames: number[] = []
  // Round 1 belongs to `checkWhole`, so the five timed rounds carry the numbers 2 to 6.
  for (let round = 2; round < ROUNDS + 2; round++) {
    // Wall clock time, because `at` is taken in the page, and `performance.now()` counts from a
    // different origin in each process. It is read before `flood.start` runs, so the start counts
    // as well.
    const start = Date.now()
    const { at, fewestFrames } = await page.evaluate(untilShown, flood.start('ours', round))
    ours.push(at - start)
    frames.push(fewestFrames)
    // The main process still works out the screen.
    await sleep(REST_MS)
    tmux.push(await floodTmux(flood))
  }
  page.close()
  return { ours, tmux, fewestFrames: Math.min(...frames) }
}

async function openTerminal(page: Page, argv: string[]): Promise<void> {
  const node: CanvasNode = {
    id: 'flood',
    type: 'text',
    text: 'flood',
    x: 0,
    y: 0,
    width: 240,
    height: 120,
    devev: {
      entity: { kind: 'terminal' },
      terminal: { bindingId: 'flood', launch: { kind: 'command', argv } },
    },
  }
  // The new list replaces all nodes, so the flood's card is the only one. The revision handed back
  // is the one that was just read.
  await page.evaluate(async (added) => {
    const { doc, revision } = await orlend.readCanvas('factory')
    await orlend.writeCanvas('factory', { ...doc, nodes: [added] }, revision)
  }, node)
  await page.reload()
  await page.getByRole('group', { name: 'flood' }).dblclick()
  await page.getByText(/^control · /).waitFor()
  await sleep(1000)
}

/** A round of its own, for whoever listens along takes time. */
async function checkWhole(page: UnwatchedPage, flood: Flood): Promise<void> {
  await page.evaluate(() => {
    const heard: string[] = []
    const stop = orlend.onTerminalEvent((event) => void (event.type === 'output' && heard.push(event.data)))
    Object.assign(globalThis, { heard, stop })
  })
  const lastLine = flood.start('ours', 1)
  await page.evaluate(untilShown, lastLine)
  const arrived = await page.evaluate(async () => {
    stop()
    // Listening has ended, so nothing can be added between here and the digest. Only the 32
    // numbers of the hash leave the page, not the text itself.
    const bytes = new TextEncoder().encode(heard.splice(0).join(''))
    return [...new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))]
  })
  // A terminal turns each line feed into carriage return and line feed, so the expected text gets
  // the same treatment before it is hashed: `a\nb` becomes `a\r\nb`.
  const printed = `${flood.text}${lastLine}\n`.replaceAll('\n', '\r\n')
  if (!createHash('sha256').update(printed).digest().equals(Uint8Array.from(arrived))) {
    throw new Error('characters went missing')
  }
}

let measured: ReturnType<typeof measure> | undefined
/**
 * Keeps the promise rather than its result, so a second caller joins a run that is still going on.
 * A failed run is kept too and fails both benchmarks.
 */
const once = () => (measured ??= measure())

export default [
  {
    name: '50 MB from a terminal to the page that shows it, against tmux with one client',
    limit: 2,
    measure: async () => {
      const { ours, tmux } = await once()
      return { ours: median(ours), yardstick: median(tmux), unit: 'ms' }
    },
  },
  {
    name: 'a frame of the page meanwhile, in the slowest second',
    limit: 1,
    // Turns frames per second into milliseconds per frame: 50 frames in the slowest second give 20
    // ms, against 33.3 ms for 30 frames.
    measure: async () => ({
      ours: 1000 / (await once()).fewestFrames,
      yardstick: 1000 / 30,
      unit: 'ms',
    }),
  },
] satisfies Benchmark[]
