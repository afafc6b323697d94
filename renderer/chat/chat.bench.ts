/*
 * Measures in a real browser how long a long conversation takes to open, and how long the longest
 * frame is while an agent floods it with text. One page is filled once and then goes through
 * several rounds of closing, opening and flooding. Both benchmarks at the end read from that
 * single run.
 */
import type { Page } from 'playwright-core'
// oxlint-disable-next-line no-restricted-imports -- a benchmark is no part of the page
import { findBrowser } from '../../platform/browser/find-browser.ts'
import type { Benchmark } from '../../test/benchmark.ts'
import { openDevPage } from '../dev/open-page.ts'

/**
 * These exist in the dev page, where functions given to page.evaluate run. Such functions cannot
 * see the constants of this module, so CHARACTERS goes in as an argument and ITEMS within the text
 * of a call.
 */
declare const openChat: () => void
declare const closeChat: () => void
declare const chunk: (text: string) => void
declare const say: (kind: string, payload: unknown) => void

const ITEMS = 2000
const CHARACTERS = 50_000
const ROUNDS = 5

/** Of several rounds the best: whatever else runs on the machine only ever adds time. */
async function measure() {
  const { page, close } = await openDevPage({ name: 'chat', executablePath: findBrowser() })
  try {
    await page.getByText('saved').waitFor()
    await page.evaluate('openChat()')
    await page.getByRole('button', { name: 'attach' }).click()
    await page.getByRole('textbox', { name: 'Message' }).waitFor()
    await page.evaluate(`talkOn(${ITEMS})`)
    // With 2000 items this waits for “step 1996 done”. Several elements may hold that text, and
    // Playwright refuses to wait on more than one, hence first().
    await page
      .getByText(`step ${ITEMS - 4} done`)
      .first()
      .waitFor()
    const openings: number[] = []
    const frames: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      openings.push(await openAgain(page))
      frames.push(await flood(page))
    }
    return { opening: Math.min(...openings), frame: Math.min(...frames) }
  } finally {
    await close()
  }
}

const openAgain = (page: Page) =>
  page.evaluate(async () => {
    const frame = () => new Promise((resolve) => requestAnimationFrame(resolve))
    closeChat()
    await new Promise((resolve) => setTimeout(resolve, 300))
    await frame()
    const start = performance.now()
    openChat()
    // Looks again after a timer rather than a frame, so that the article is noticed without
    // waiting for the next tick of the screen.
    while (!document.querySelector('[role=log] article')) await new Promise((resolve) => setTimeout(resolve))
    // The second one begins when the first has been drawn.
    await frame()
    await frame()
    return performance.now() - start
  })

/** The longest frame while an agent says a lot in small pieces, several each millisecond. */
const flood = (page: Page) =>
  page.evaluate(async (characters) => {
    const paragraph = `${'The cart keeps its totals in cents, and every line rounds once. '.repeat(6)}\n\n`
    say('status', { text: 'a new answer' })
    let longest = 0
    // Zero means that no frame has been seen: the first one sets the start and measures nothing.
    let last = 0
    let isDone = false
    const watch = (now: number) => {
      if (last) longest = Math.max(longest, now - last)
      last = now
      if (!isDone) requestAnimationFrame(watch)
    }
    requestAnimationFrame(watch)
    let sent = 0
    while (sent < characters) {
      for (let piece = 0; piece < 30; piece++) {
        // A paragraph has 386 characters, so its 65th piece holds just the two line breaks.
        // Counting the real length starts the next piece at the paragraph's beginning.
        const at = sent % paragraph.length
        const words = paragraph.slice(at, at + 6)
        chunk(words)
        sent += words.length
      }
      await new Promise((resolve) => setTimeout(resolve, 4))
    }
    // The time of the latest frame makes this line differ from round to round, so the end of an
    // earlier flood is not taken for this one.
    const end = `The flood ends at ${last}.`
    chunk(`\n${end}`)
    while (!document.querySelector('[role=log]')!.textContent.includes(end)) {
      await new Promise((resolve) => requestAnimationFrame(resolve))
    }
    isDone = true
    // The watcher has already asked for this frame. It measures it, sees isDone and stops.
    await new Promise((resolve) => requestAnimationFrame(resolve))
    return longest
  }, CHARACTERS)

let measured: ReturnType<typeof measure> | undefined
/**
 * Keeps the promise, not its result: a second caller joins a run that is still going, and a failed
 * run fails for both.
 */
const once = () => (measured ??= measure())

export default [
  {
    name: `a conversation of ${ITEMS} items opens in 100 ms`,
    limit: 1,
    measure: async () => ({ ours: (await once()).opening, yardstick: 100, unit: 'ms' }),
  },
  {
    name: `the longest frame while ${CHARACTERS} characters come in small pieces takes 33 ms`,
    limit: 1,
    // Frames are counted in whole ticks of the screen.
    measure: async () => ({ ours: (await once()).frame, yardstick: 33.4, unit: 'ms' }),
  },
] satisfies Benchmark[]
