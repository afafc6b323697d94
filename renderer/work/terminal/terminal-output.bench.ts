/*
 * Floods an open terminal surface on the development page with output, then does the same to the
 * bare widget, and makes two benchmarks of the times and frame counts. Both benchmarks share one
 * measurement, whichever of them asks first.
 */
import { findBrowser } from '../../../platform/browser/find-browser.ts'
import type { Benchmark } from '../../../test/benchmark.ts'
import { openDevPage } from '../../dev/open-page.ts'

interface Flood {
  readonly ms: number
  readonly fewestFrames: number
}

/** 50 MB into an open terminal surface, and into the widget alone. */
async function measure(): Promise<{ readonly ours: Flood; readonly bare: Flood }> {
  const { page, close } = await openDevPage({ name: 'workbench', executablePath: findBrowser() })
  try {
    await page.getByText('saved').waitFor()
    await page.evaluate(`openTerminal(nodes.shell)`)
    await page.getByText(/^control · /).waitFor()
    await page.waitForTimeout(1000)
    const ours = await page.evaluate<Flood>(`floodSurface(terminals, 'shell')`)
    const text = await page.locator('.xterm-rows').innerText()
    const numbers = Array.from(text.matchAll(/^ *(\d+) compiled/gm), ([, number]) => Number(number))
    // Each number must be one more than the one above it, as in 41, 42, 43, so a gap fails the
    // run. Five numbers or fewer fail it too.
    const isWhole = numbers.length > 5 && numbers.every((number, index) => number === numbers[0]! + index)
    if (!isWhole) throw new Error('lines are missing on the screen')

    const bare = await page.evaluate<Flood>(`floodBareWidget(terminals.sessions.get('shell'))`)
    return { ours, bare }
  } finally {
    await close()
  }
}

let measured: ReturnType<typeof measure> | undefined
/**
 * Keeps the promise and not its result, so that a second caller joins a run that is still going.
 */
const once = () => (measured ??= measure())

export default [
  {
    name: '50 MB of output into a terminal surface, against the bare widget',
    limit: 1,
    measure: async () => {
      const { ours, bare } = await once()
      return { ours: ours.ms, yardstick: bare.ms, unit: 'ms' }
    },
  },
  {
    name: 'a frame of the page meanwhile, in the slowest second',
    limit: 1,
    measure: async () => {
      const { ours } = await once()
      // Turns frames in a second into time for each: 40 frames make 25 ms, against about 33.3 ms
      // at 30 frames.
      return { ours: 1000 / ours.fewestFrames, yardstick: 1000 / 30, unit: 'ms' }
    },
  },
] satisfies Benchmark[]
