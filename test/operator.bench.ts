/*
 * Times what an operator does in the packaged application on top of a year of stored work, and
 * turns the times into benchmarks. A single run of `measure` serves them all through `measured`,
 * and each benchmark takes the fastest round for its step. A round works on a canvas of its own,
 * and its steps depend on the cards and dialogs that the steps before have left. `timeOf` does the
 * timing inside the page, so the way between test and browser is not counted.
 */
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

/**
 * Each round needs its own canvas, `plant-01` to `plant-06`, so the stored year has to hold at
 * least that many.
 */
const ROUNDS = 6
const AT_ONCE_MS = 100

/** The field waits so long for the next letter. */
const SEARCH_WAITS_MS = 150

/**
 * The names come from the objects that `measure` returns, so a benchmark for a step that is not
 * measured fails the type check.
 */
type Step = keyof Awaited<ReturnType<typeof measure>>[number]

/** What the operator does all day, in the window of the installed application. */
async function measure() {
  const home = mkdtempSync('/tmp/or-')
  giveYear(join(home, '.orlend/state/orlend.db'))
  try {
    await using app = await startApplication({ home, program: await packageApplication() })
    const { page } = app
    await page.evaluate(async () => {
      // `yard` gets the same document under a new name, which makes it the yardstick for opening a
      // canvas without the work behind it.
      const { doc } = (await orlend.readCanvas('plant-01')) as CanvasRead
      const { revision } = await orlend.createCanvas('yard')
      await orlend.writeCanvas('yard', doc, revision)
    })
    await page.getByRole('button', { name: 'Active canvas' }).click()
    await page.getByRole('option', { name: 'yard' }).waitFor()
    await page.keyboard.press('Escape')
    // Opening the menu is not timed: the clock starts with the click on the option.
    const openCanvas = async (name: string) => {
      await page.getByRole('button', { name: 'Active canvas' }).click()
      const option = page.getByRole('option', { name })
      return timeOf(page, 'click', () => option.click(), '[aria-busy=false]', name)
    }
    const click = (selector: string, wanted: string, text: string) =>
      timeOf(page, 'click', () => page.locator(selector).first().click(), wanted, text)
    const open = (card: string, wanted: string, text: string) =>
      timeOf(page, 'dblclick', () => page.locator(card).first().dblclick(), wanted, text)
    const press = (key: string, wanted: string, text: string) =>
      timeOf(page, 'keydown', () => page.keyboard.press(key), wanted, text)
    // One Escape need not close everything, so it is pressed until no dialog is left.
    const closeAll = async () => {
      while ((await page.getByRole('dialog').count()) > 0) await page.keyboard.press('Escape')
    }

    const rounds = []
    while (rounds.length < ROUNDS) {
      // The number of finished rounds picks the canvas: with none finished it is `plant-01`.
      const name = `plant-${String(rounds.length + 1).padStart(2, '0')}`
      const emptyCanvas = await openCanvas('yard')
      const canvas = await openCanvas(name)
      // Leaves the canvas without keeping the time, so that the next opening is a return to it.
      await openCanvas('yard')
      const canvasAgain = await openCanvas(name)
      await showAll(page)

      const board = await open('[data-id=q0]', '[data-glides]', 'Mend the sign')
      const finishedTask = await click('[data-glides]', 'aside', 'is mended')
      await page.getByRole('button', { name: 'New task' }).click()
      await typeText(page, `Errand on ${name}`)
      const create = page.getByRole('button', { name: 'Create task', exact: true })
      // Only the click on the button is timed, not the typing. The canvas name in the text keeps
      // an errand of an earlier round from being taken for this one.
      const task = await timeOf(page, 'click', () => create.click(), '[data-glides]', `Errand on ${name}`)
      await closeAll()

      await open('[data-id=questions]', '[role=dialog]', 'May I change')
      const request = await click('[role=dialog] section button', 'aside [role=listitem]', 'May I change')
      await closeAll()
      await open('[data-id=results]', 'aside', 'What was found')
      const artifact = await click('[role=dialog] section button:nth-of-type(2)', 'aside', 'case 2480.')
      await closeAll()

      const inspector = await click('[data-id=n60]', '[data-about-selection]', 'Note 60')
      await page.getByRole('button', { name: 'Flag blocker', exact: true }).first().click()
      // The flag has to be visible before the undo. Otherwise the selector for a card without a
      // flag would match at once and the time would mean nothing.
      await page.locator('[data-id=n60] [data-flag]').waitFor()
      // Control is held down beforehand because `timeOf` starts at the first keydown it hears.
      // With `Control+z` in one press, that would be Control and not the `z`.
      await page.keyboard.down('Control')
      const undo = await press('z', '[data-id=n60]:not(:has([data-flag]))', 'Note 60')
      await page.keyboard.up('Control')
      await page.keyboard.press('/')
      // Typing `7` must leave Note 70 and remove Note 60, so the wait ends only when both hold.
      // The fixed wait of the field is taken off afterwards: 210 ms measured would count as 60.
      const found = await press('7', '.react-flow__nodes:not(:has([data-id=n60]))', 'Note 70')
      await page.keyboard.press('Escape')
      const search = found - SEARCH_WAITS_MS
      rounds.push({
        canvas,
        canvasAgain,
        emptyCanvas,
        board,
        task,
        finishedTask,
        request,
        artifact,
        inspector,
        undo,
        search,
      })
    }
    return rounds
  } finally {
    // The application belongs to the scope of the `try` block, so it has ended before its home is
    // removed.
    rmSync(home, { recursive: true, force: true })
  }
}

/** From the press, as the page hears it, until an element with the text has been drawn. */
async function timeOf(
  page: Page,
  event: 'click' | 'dblclick' | 'keydown',
  press: () => Promise<void>,
  selector: string,
  text: string,
): Promise<number> {
  const wanted = { event, selector, text }
  await page.evaluate(({ event, selector, text }) => {
    const isThere = () =>
      Array.from(document.querySelectorAll(selector)).some((one) => one.textContent.includes(text))
    // The promise is left in a global of the page and not returned, since `evaluate` would wait
    // for it and the press would never come.
    shown = new Promise((resolve, reject) => {
      const listen = async ({ timeStamp }: Event) => {
        while (!isThere()) {
          // The event's `timeStamp` and `performance.now()` count from the same origin, so time
          // the event spent waiting for a busy page is included.
          if (performance.now() - timeStamp > 30_000) return reject(new Error(`"${text}" never came`))
          await new Promise((next) => setTimeout(next))
        }
        requestAnimationFrame(() => resolve(performance.now() - timeStamp))
      }
      // Capturing at the window hears the event before the handlers of the elements do, even if
      // one of them stops it. `once` lets a single press start the clock.
      addEventListener(event, listen, { capture: true, once: true })
    })
  }, wanted)
  await press()
  return page.evaluate(() => shown)
}

/**
 * Lives in the page, not here. Each `timeOf` overwrites it, so two timings must not overlap.
 */
declare let shown: Promise<number>

/**
 * This holds the promise and not the result, so benchmarks that ask while the run is under way
 * share it. If the run fails, it fails for each of them.
 */
let measured: ReturnType<typeof measure> | undefined

// Whatever else the machine does only ever adds time.
const best = async (step: Step) => Math.min(...(await (measured ??= measure())).map((round) => round[step]))
const notAfterYear = 'it has that year already'

/**
 * The yardstick here is the fixed 100 ms, while the first benchmark below uses a time measured in
 * the same run.
 */
const atOnce = (what: string, step: Step): Benchmark => ({
  name: `beside a year of work ${what} at once`,
  limit: 1,
  notAfterYear,
  measure: async () => ({ ours: await best(step), yardstick: AT_ONCE_MS, unit: 'ms' }),
})

export default [
  {
    name: 'a canvas with a year of work opens, against the same one without',
    // Of its 2,500 finished tasks the page learns how many there are.
    limit: 2,
    notAfterYear,
    measure: async () => ({ ours: await best('canvas'), yardstick: await best('emptyCanvas'), unit: 'ms' }),
  },
  atOnce('the board of a queue opens', 'board'),
  atOnce('a new task is on the board', 'task'),
  atOnce('a canvas opens', 'canvas'),
  atOnce('a canvas that was open before is back', 'canvasAgain'),
  atOnce('a finished task opens with what was said', 'finishedTask'),
  atOnce('a request opens', 'request'),
  atOnce('an artifact opens', 'artifact'),
  atOnce('the bar shows the card that is picked', 'inspector'),
  atOnce('an edit is undone', 'undo'),
  atOnce('a search shows what it has found', 'search'),
]
