/*
 * Measures how fast the board opens, scrolls and drags, in a real browser page. Each round reloads
 * the page, installs the gesture tools in it, measures the board, then replaces its lists with
 * plain ones and repeats the gestures on those. The benchmarks at the end share one set of rounds
 * and take the best value of each measurement from it.
 */
import type { Page } from 'playwright-core'
import { findBrowser } from '../../../platform/browser/find-browser.ts'
import type { Benchmark } from '../../../test/benchmark.ts'
import { openDevPage } from '../../dev/open-page.ts'

declare const openWorkDetail: (nodeId: string) => void

/**
 * The count goes into the hash of the page's address and also sets how many plain cards are made,
 * so both sides are compared at the same size.
 */
const TASKS = 2000
const ROUNDS = 6
const FRAMES = 40

interface Round {
  /** Until the board stands, and until the panel of a task with 500 messages does. */
  readonly open: number
  readonly openThread: number
  /** The mean frame of each gesture, on the board and on plain lists of the same cards. */
  readonly scroll: readonly [ours: number, plain: number]
  readonly drag: readonly [ours: number, plain: number]
}

/**
 * Holds the promise and not its result, so benchmarks that ask while the rounds still run wait for
 * the same run.
 */
let rounds: Promise<readonly Round[]> | undefined

async function measureAll(): Promise<readonly Round[]> {
  const { page, close } = await openDevPage({
    name: 'work',
    hash: `#${TASKS}`,
    executablePath: findBrowser(),
    // A frame takes as long as it takes, instead of the next tick of a screen.
    args: ['--disable-frame-rate-limit', '--disable-gpu-vsync'],
  })
  try {
    const all: Round[] = []
    // One round after another: rounds at the same time would slow each other down.
    while (all.length < ROUNDS) all.push(await measureRound(page))
    return all
  } finally {
    // The browser page is closed even if a round throws.
    await close()
  }
}

async function measureRound(page: Page): Promise<Round> {
  await page.reload()
  await page.locator('[data-id=tasks]').waitFor()
  // The page fetches its parts when it has nothing else to do.
  await page.waitForTimeout(1000)
  // The reload has wiped the tools of the round before, so they are installed anew each time.
  await page.evaluate(installGestures)

  // The board counts as open when its first card with a thread is in the document and has been
  // drawn.
  const open = await page.evaluate(() => bench.timeOf(() => openWorkDetail('tasks'), '[data-glides=thread]'))
  const scroll = await page.evaluate((frames) => bench.scroll(frames), FRAMES)
  const drag = await page.evaluate((frames) => bench.drag('[data-glides=thread]', frames), FRAMES)
  const openThread = await page.evaluate(() => {
    const card = document.querySelector<HTMLElement>('[data-glides=thread]')!
    return bench.timeOf(() => card.click(), 'aside [role=listitem]')
  })
  // The panel is closed again so that it takes no part in the plain measurements.
  await page.locator('aside').getByRole('button', { name: 'Close task details' }).click()

  // This replaces the board's own lists for good, so whatever is measured on the real board has to
  // come before it.
  await page.evaluate((count) => bench.makePlain(count), TASKS)
  const plainScroll = await page.evaluate((frames) => bench.scroll(frames), FRAMES)
  const plainDrag = await page.evaluate((frames) => bench.drag('[data-plain]', frames), FRAMES)
  return { open, openThread, scroll: [scroll, plainScroll], drag: [drag, plainDrag] }
}

/** Runs in the page. */
function installGestures() {
  // Resolves with the timestamp of the frame, which is what the mean is reckoned from.
  const frame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve))
  // The element that scrolls is the parent of the list, not the list itself.
  const lanes = () => [...document.querySelectorAll('[role=list]')].map((list) => list.parentElement!)

  // Each step waits for the next frame before the following one. If 40 steps begin at 1000 ms and
  // the last frame comes at 1400 ms, the mean is 10 ms.
  const meanFrame = async (frames: number, step: (index: number) => void) => {
    const start = await frame()
    let now = start
    for (let index = 0; index < frames; index++) {
      step(index)
      now = await frame()
    }
    return (now - start) / frames
  }
  const tools = {
    async timeOf(act: () => void, result: string) {
      const start = performance.now()
      act()
      // Polls with a timeout between looks, so the page can render in the meantime.
      while (!document.querySelector(result)) await new Promise((resolve) => setTimeout(resolve))
      // The second one begins when the first has been drawn.
      await frame()
      await frame()
      return performance.now() - start
    },
    // Moves 60 pixels a frame, from 0 to 2340 over 40 frames.
    scroll: (frames: number) => meanFrame(frames, (index) => (lanes()[0]!.scrollTop = 60 * index)),
    async drag(selector: string, frames: number) {
      // Starts from the top, since the scroll measurement has left the lane further down, and
      // gives the page time to settle before the card is looked up.
      lanes()[0]!.scrollTop = 0
      await new Promise((resolve) => setTimeout(resolve, 300))
      const card = document.querySelector(selector)!
      const { left, top } = card.getBoundingClientRect()
      // Step 2 on a card at left 100 and top 200 points to 172 and 226: a fixed offset into the
      // card plus 6 and 3 pixels for each step.
      const point = (type: string, step: number) => {
        const at = { clientX: left + 60 + 6 * step, clientY: top + 20 + 3 * step }
        const event = { ...at, bubbles: true, cancelable: true, pointerId: 1, isPrimary: true, buttons: 1 }
        ;(type === 'pointerdown' ? card : document).dispatchEvent(new PointerEvent(type, event))
      }
      point('pointerdown', 0)
      // The steps begin at 2, so the first move is already 12 pixels to the right of the press and
      // 6 below it.
      const mean = await meanFrame(frames, (index) => point('pointermove', index + 2))
      // Without this check a gesture that never took hold would pass as a very fast one.
      if (!document.querySelector('[data-dnd-dragging], [data-plain-dragging]'))
        throw new Error('nothing is dragged')
      // Escape comes before the release, so the card is let go without being dropped into a lane.
      document.dispatchEvent(new KeyboardEvent('keydown', { code: 'Escape', key: 'Escape', bubbles: true }))
      point('pointerup', frames)
      await new Promise((resolve) => setTimeout(resolve, 300))
      return mean
    },
    /** The same cards without anything behind them: all of them, in lists that the browser scrolls. */
    makePlain(count: number) {
      const lists = [...document.querySelectorAll('[role=list]')]
      for (const list of lists) {
        const cards = [...list.querySelectorAll('[data-glides]')]
        // The cards are shared out evenly: 2000 over five lists makes 400 each. The cards found in
        // a list are repeated in turn until its share is full.
        const plain = Array.from({ length: count / lists.length }, (_, index) => {
          const card = cards[index % cards.length]!.cloneNode(true) as HTMLElement
          card.dataset['plain'] = ''
          card.style.marginBottom = '8px'
          return card
        })
        // A shallow copy keeps the attributes and so the styling, but neither the children nor the
        // event listeners of the old list.
        const copy = list.cloneNode(false) as HTMLElement
        copy.append(...plain)
        list.parentElement!.replaceChild(copy, list)
      }
      // The least that a drag can cost: one fixed copy of the card, moved by `translate` from the
      // point where it was pressed.
      const pickUp = ({ target, clientX, clientY }: PointerEvent) => {
        const card = (target as Element).closest<HTMLElement>('[data-plain]')
        if (!card) return
        const copy = card.cloneNode(true) as HTMLElement
        const { left, top, width } = card.getBoundingClientRect()
        copy.dataset['plainDragging'] = ''
        copy.style.cssText = `position: fixed; z-index: 9999; will-change: translate; left: ${left}px; top: ${top}px; width: ${width}px`
        document.body.append(copy)
        document.addEventListener('pointermove', (event) => {
          copy.style.translate = `${event.clientX - clientX}px ${event.clientY - clientY}px`
        })
      }
      document.addEventListener('pointerdown', pickUp, true)
    },
  }
  Object.assign(window, { bench: tools })
  // The value is undefined when it runs, because functions cannot be handed back out of the page.
  // Only its type is used, for the `bench` declared below.
  return undefined as unknown as typeof tools
}

declare const bench: ReturnType<typeof installGestures>

/**
 * Each measurement takes its own minimum, so the two sides of a comparison may come from different
 * rounds.
 */
const best = async (measured: (round: Round) => number) => {
  // Whatever else runs on the machine only ever adds time.
  return Math.min(...(await (rounds ??= measureAll())).map(measured))
}

const opening = (what: string, measured: (round: Round) => number): Benchmark => ({
  name: `opening ${what} takes at most 100 ms`,
  limit: 1,
  // With a yardstick of 100 the limit of 1 stands for 100 ms: a time of 80 ms is 0.8 of it.
  measure: async () => ({ ours: await best(measured), yardstick: 100, unit: 'ms' }),
})

const moving = (what: string, gesture: 'scroll' | 'drag'): Benchmark => ({
  name: `${what} takes at most 1.3 times the frame of plain lists of the same cards`,
  limit: 1.3,
  // Both sides come from the same machine and run, so the limit holds on slow and fast machines
  // alike.
  measure: async () => ({
    ours: await best((round) => round[gesture][0]),
    yardstick: await best((round) => round[gesture][1]),
    unit: 'ms',
  }),
})

export default [
  opening(`a board of ${TASKS} tasks`, ({ open }) => open),
  opening('a task with 500 messages', ({ openThread }) => openThread),
  moving(`scrolling a lane of ${TASKS} tasks`, 'scroll'),
  moving(`dragging a card among ${TASKS} tasks`, 'drag'),
]
