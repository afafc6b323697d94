/*
 * Measures in a real browser how fast the fleet map opens and how often its machines are
 * repainted. Each benchmark opens a page of its own, runs several rounds and reports the best one
 * next to a yardstick in milliseconds. The two functions at the end are sent into the page to run
 * there, so they can use only their arguments and the page's globals, not this module's constants.
 */
import { findBrowser } from '../../platform/index.ts'
import type { Benchmark } from '../../test/benchmark.ts'
import { median } from '../../test/benchmark.ts'
import { openDevPage } from '../dev/open-page.ts'

const ROUNDS = 6
const PICTURES = 90
const OPENING_MS = 200

/** Thirty machines in a large window, drawn without a graphics card. */
const openPage = () =>
  openDevPage({
    name: 'fleet',
    hash: '#30',
    executablePath: findBrowser(),
    args: ['--enable-unsafe-swiftshader'],
    viewport: { width: 1920, height: 1200 },
  })

const benchmarks: readonly Benchmark[] = [
  {
    name: 'the map of 30 machines stands within 200 ms',
    limit: 1,
    // The half second after hovering lies outside the measured time. Escape closes the overlay, so
    // that the next round opens it again.
    async measure() {
      const { page, close } = await openPage()
      const button = page.getByLabel('Open fleet manager')
      const times: number[] = []
      for (let round = 0; round < ROUNDS; round++) {
        await button.hover()
        await page.waitForTimeout(500)
        times.push(await button.evaluate(timeToOpen))
        await page.keyboard.press('Escape')
      }
      await close()
      // The least disturbed round: whatever else runs on the machine only ever adds time.
      return { ours: Math.min(...times), yardstick: OPENING_MS, unit: 'ms' }
    },
  },
  {
    name: '30 machines move 30 times a second without a graphics card, give or take a tenth',
    limit: 1.1,
    // Waits until no [data-picture] is left before it counts. Each round takes the median of its
    // gaps, which a few slow pictures barely move. With the limit of 1.1, 33.3 ms may grow to
    // about 36.7 ms.
    async measure() {
      const { page, close } = await openPage()
      await page.getByLabel('Open fleet manager').click()
      await page.locator('[data-machine]').first().waitFor()
      await page.locator('[data-picture]').first().waitFor({ state: 'detached', timeout: 30_000 })
      const rounds: number[] = []
      for (let round = 0; round < ROUNDS; round++)
        rounds.push(median(await page.evaluate(timesOfPictures, PICTURES)))
      await close()
      return { ours: Math.min(...rounds), yardstick: 1000 / 30, unit: 'ms' }
    },
  },
]

export default benchmarks

/** Until the frame after the one in which the machines have their places. */
async function timeToOpen(button: HTMLElement | SVGElement): Promise<number> {
  const start = performance.now()
  ;(button as HTMLElement).click()
  // Looks once per frame, so the result is only as fine as the frame rate.
  while (!document.querySelector('[data-machine]')) await new Promise(requestAnimationFrame)
  await new Promise(requestAnimationFrame)
  return performance.now() - start
}

/** Between newly painted machines and the next ones. Those that come together count once. */
async function timesOfPictures(count: number): Promise<number[]> {
  const { prototype } = OffscreenCanvasRenderingContext2D
  const { putImageData } = prototype
  const times: number[] = []
  let isTogether = false
  // Replaces the method for all offscreen 2D contexts of the page while it counts, and puts the
  // original back afterwards. Otherwise the next round would wrap the wrapper.
  prototype.putImageData = function (
    this: OffscreenCanvasRenderingContext2D,
    picture: ImageData,
    x: number,
    y: number,
  ) {
    if (!isTogether) times.push(performance.now())
    isTogether = true
    // The microtask runs once the current script has finished, so pictures painted in one go leave
    // a single time.
    queueMicrotask(() => (isTogether = false))
    putImageData.call(this, picture, x, y, 0, 0, picture.width, picture.height)
  }
  // One time more than count is needed, as gaps lie between two times.
  while (times.length <= count) await new Promise(requestAnimationFrame)
  prototype.putImageData = putImageData
  // After slice(1) the index i points at the time before: 0, 33, 70 gives 33 and 37.
  return times.slice(1).map((time, i) => time - times[i]!)
}
