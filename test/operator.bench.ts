import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { packageApplication } from '../scripts/package/folder.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import type { CanvasRead } from '../shared/ipc/records/canvas.ts'
import type { Benchmark } from './benchmark.ts'
import { startApplication } from './harness/application.ts'
import { showAll, typeText } from './harness/canvas.ts'
import { giveYear } from './harness/past.ts'

declare const orlend: OrlendRendererApi

const ROUNDS = 8
const AT_ONCE_MS = 100

interface Round {
  readonly canvas: number
  /** The same canvas, on which nobody has worked. */
  readonly emptyCanvas: number
  readonly board: number
  readonly task: number
}

/** What the operator does all day, in the window of the installed application. */
async function measure(): Promise<readonly Round[]> {
  const home = mkdtempSync('/tmp/or-')
  giveYear(join(home, '.orlend/state/orlend.db'))
  try {
    await using app = await startApplication({ home, program: await packageApplication() })
    const { page } = app
    await page.evaluate(async () => {
      const { doc } = (await orlend.readCanvas('plant-01')) as CanvasRead
      const { revision } = await orlend.createCanvas('yard')
      await orlend.writeCanvas('yard', doc, revision)
    })
    await page.getByRole('button', { name: 'Active canvas' }).click()
    await page.getByRole('option', { name: 'yard' }).waitFor()
    await page.keyboard.press('Escape')
    const openCanvas = async (name: string) => {
      await page.getByRole('button', { name: 'Active canvas' }).click()
      const option = page.getByRole('option', { name })
      return timeOf(page, 'click', () => option.click(), '[aria-busy=false]', name)
    }
    const rounds: Round[] = []
    while (rounds.length < ROUNDS) {
      const name = `plant-${String(rounds.length + 1).padStart(2, '0')}`
      const emptyCanvas = await openCanvas('yard')
      const canvas = await openCanvas(name)
      await showAll(page)
      const queue = page.locator('[data-id=q0]')
      const board = await timeOf(page, 'dblclick', () => queue.dblclick(), '[data-glides]', 'Mend the sign')
      await page.getByRole('button', { name: 'New task' }).click()
      await typeText(page, `Errand on ${name}`)
      const create = page.getByRole('button', { name: 'Create task', exact: true })
      const task = await timeOf(page, 'click', () => create.click(), '[data-glides]', `Errand on ${name}`)
      while ((await page.getByRole('dialog').count()) > 0) await page.keyboard.press('Escape')
      rounds.push({ canvas, emptyCanvas, board, task })
    }
    return rounds
  } finally {
    rmSync(home, { recursive: true, force: true })
  }
}

/** From the press, as the page hears it, until an element with the text has been drawn. */
async function timeOf(
  page: Page,
  event: 'click' | 'dblclick',
  press: () => Promise<void>,
  selector: string,
  text: string,
): Promise<number> {
  const wanted = { event, selector, text }
  await page.evaluate(({ event, selector, text }) => {
    const isThere = () =>
      Array.from(document.querySelectorAll(selector)).some((one) => one.textContent.includes(text))
    shown = new Promise((resolve) => {
      const listen = async ({ timeStamp }: Event) => {
        while (!isThere()) await new Promise((next) => setTimeout(next))
        requestAnimationFrame(() => resolve(performance.now() - timeStamp))
      }
      addEventListener(event, listen, { capture: true, once: true })
    })
  }, wanted)
  await press()
  return page.evaluate(() => shown)
}

declare let shown: Promise<number>

let measured: ReturnType<typeof measure> | undefined

// Whatever else the machine does only ever adds time.
const best = async (kind: keyof Round) =>
  Math.min(...(await (measured ??= measure())).map((round) => round[kind]))
const notAfterYear = 'it has that year already'

const atOnce = (what: string, kind: keyof Round): Benchmark => ({
  name: `beside a year of work ${what} at once`,
  limit: 1,
  notAfterYear,
  measure: async () => ({ ours: await best(kind), yardstick: AT_ONCE_MS, unit: 'ms' }),
})

export default [
  {
    name: 'a canvas with a year of work opens, against the same one without',
    // Its 2,500 tasks cross to the page, though not what was said about them.
    limit: 2,
    notAfterYear,
    measure: async () => ({ ours: await best('canvas'), yardstick: await best('emptyCanvas'), unit: 'ms' }),
  },
  atOnce('the board of a queue opens', 'board'),
  atOnce('a new task is on the board', 'task'),
]
