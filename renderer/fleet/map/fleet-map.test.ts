/*
 * Drives the fleet map in a real browser, by mouse, wheel and keys, and reads back card boxes,
 * texts, canvas pictures and page state. One page is opened for the whole run and shared by the
 * tests up to the loss of the graphics card, so those that change hosts, peers or the viewport put
 * them back at their end. The last two break a model or the painter and therefore open a page of
 * their own, which they also close.
 */
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { StoreApi } from 'zustand/vanilla'
import { findBrowser } from '../../../platform/index.ts'
import type { PageState } from '../../app/state.ts'
import type { FakeStation } from '../../dev/fake-bridge.ts'
import { openDevPage } from '../../dev/open-page.ts'

/**
 * These two are globals of the page, not of the test process: they can be used only inside
 * functions handed to evaluate.
 */
declare const station: FakeStation
declare const state$: StoreApi<PageState>

let page: Page
let errors: readonly string[]
let close: () => Promise<void>

// The flag lets Chromium draw WebGL in software, so the machines also move where there is no
// graphics card.
beforeAll(async () => {
  const args = ['--enable-unsafe-swiftshader']
  ;({ page, errors, close } = await openDevPage({
    name: 'fleet',
    hash: '#5,2',
    executablePath: findBrowser(),
    args,
  }))
  await page.getByLabel('Open fleet manager').click()
  await page.locator('[data-machine]').first().waitFor()
  // Each card starts as a picture. Detached is reached only when no picture is left, so the tests
  // begin with all machines drawn.
  await page.locator('[data-picture]').first().waitFor({ state: 'detached' })
})
// A detail left open would lie over the map in the next test and change what its clicks meet.
afterEach(async () => {
  const detail = page.getByLabel('Close fleet detail')
  if (await detail.isVisible()) await detail.click()
})
afterAll(async () => {
  await close()
  expect(errors).toEqual([])
})

const card = (name: string) => page.getByRole('button', { name })
const detail = () => page.getByLabel('Fleet node detail')

test('a machine is selected by mouse and by key, and the ground selects nothing', async () => {
  await card('atlas, enrolled machine').click()
  await expect.poll(() => detail().textContent()).toContain('atlas')
  // This must be bare ground at the page's size: a release there selects the empty id, which
  // closes the detail.
  await page.mouse.click(100, 400)
  await expect.poll(() => detail().count()).toBe(0)
  // Enter on a focused button makes a click without a pointer, which takes another way through the
  // map's handlers than the mouse does.
  await card('peer-1, macOS, discovered but not enrolled').focus()
  await page.keyboard.press('Enter')
  await expect.poll(() => detail().textContent()).toContain('peer-1')
})

test('a machine by which the map is dragged is not selected', async () => {
  const before = (await card('atlas, enrolled machine').boundingBox())!
  await card('atlas, enrolled machine').hover()
  await page.mouse.down()
  // The pointer starts in the middle of the card and ends far more than the four pixels away that
  // still count as a press.
  await page.mouse.move(before.x + 120, before.y + 60, { steps: 4 })
  await page.mouse.up()
  // First make sure that the map did move: without this, the missing detail would prove nothing
  // about dragging.
  await expect.poll(async () => (await card('atlas, enrolled machine').boundingBox())!.x).not.toBe(before.x)
  expect(await detail().count()).toBe(0)
})

test('all machines are in sight, until the operator has a place of his own', async () => {
  const hosts = await page.evaluate(() => station.hosts)
  const show = async (shown: typeof hosts) => {
    await page.evaluate((next) => void (station.hosts = next), shown)
    await page.getByRole('button', { name: 'Refresh' }).click()
    // One of the hosts is this machine itself and has no station card, hence one less.
    await expect.poll(() => page.locator('[data-kind=station]').count()).toBe(shown.length - 1)
  }
  // A copy of a host already known to be shown as a station, told apart by id and label.
  const another = (id: string) => ({ ...hosts[1]!, id, label: id })
  // Counts the cards that stick out of the field to the left or right; height is not looked at.
  const hidden = () =>
    page.locator('[data-machine]').evaluateAll((cards) => {
      const field = document.querySelector('[data-distance]')!.getBoundingClientRect()
      const boxes = cards.map((one) => one.getBoundingClientRect())
      return boxes.filter(({ left, right }) => left < field.left || right > field.right).length
    })
  // The test before has dragged the map on this same page. Closing and opening gives it a new
  // start, in which it chooses its own view.
  await page.getByRole('button', { name: 'Close fleet' }).click()
  await page.getByLabel('Open fleet manager').click()
  await show([...hosts, ...Array.from({ length: 20 }, (_, i) => another(`more-${i}`))])
  await expect.poll(hidden).toBe(0)
  await show(hosts)

  // Turning the wheel over the map is what makes the view the operator's own; from here on, new
  // machines must not change it.
  await page.mouse.move(600, 450)
  await page.mouse.wheel(0, -200)
  await card('forge, enrolled machine').press('Enter')
  // The width stands for the zoom, so a change of scale is noticed as well as a shift. Rounding
  // takes out fractions of a pixel.
  const place = async () => {
    const { x, y, width } = (await card('forge, enrolled machine').boundingBox())!
    return [x, y, width].map(Math.round)
  }
  // The key press may still be moving the view; measured too early, the place would differ later
  // for that reason alone.
  await page.waitForTimeout(300)
  const before = await place()
  // Ring places are dealt out by sorted id, so a newcomer with an early name can shift the others
  // on the map. On the screen, forge must stay where it was.
  await show([...hosts, another('aardvark')])
  expect(await place()).toEqual(before)
  await show(hosts)
  expect(await place()).toEqual(before)
})

test('a hundred machines of others leave room for his own, also beside a panel, and all letters can be read', async () => {
  await page.getByRole('button', { name: 'Close fleet' }).click()
  await page.getByLabel('Open fleet manager').click()
  const peers = await page.evaluate(() => state$.getState().fleetPeers)
  const show = (fleetPeers: typeof peers) =>
    page.evaluate((all) => state$.setState({ fleetPeers: all }), fleetPeers)
  // Counts the operator's own cards that are cut off or too small. A station is 190 wide, so it
  // falls under 80 pixels at a zoom of about 0.42.
  const cut = () =>
    page.locator(':is([data-kind=center], [data-kind=station])').evaluateAll((cards) => {
      const field = document.querySelector('[data-distance]')!.getBoundingClientRect()
      const boxes = cards.map((one) => one.getBoundingClientRect())
      return boxes.filter(({ left, right, width }) => width < 80 || left < field.left || right > field.right)
        .length
    })
  // Every peer needs a name of its own, because the map keeps only the first of each name.
  await show(Array.from({ length: 100 }, (_, i) => ({ ...peers[0]!, name: `seen-${i}` })))
  await page.getByText('100 visible').waitFor()
  await expect.poll(cut).toBe(0)
  await card('lighthouse, enrolled machine').press('Enter')
  await expect.poll(() => detail().count()).toBe(1)
  await expect.poll(cut).toBe(0)

  const smallest = () =>
    page.locator('[data-distance]').evaluate((field) => {
      // The computed font size knows nothing of the map's zoom, so that is measured on the center
      // card, 244 wide in map units. At 122 pixels the zoom is 0.5, and a font of 20 pixels is
      // seen as 10.
      const zoom = field.querySelector('[data-kind=center]')!.getBoundingClientRect().width / 244
      // Only elements that hold text directly and are visible count; a parent would otherwise be
      // measured for the letters of its children.
      const texts = [...field.querySelectorAll('[data-machine] *, [aria-hidden] *')].filter(
        (one) =>
          one.checkVisibility() && [...one.childNodes].some(({ nodeType }) => nodeType === Node.TEXT_NODE),
      )
      return Math.min(...texts.map((one) => Number.parseFloat(getComputedStyle(one).fontSize) * zoom))
    })
  await page.mouse.move(400, 450)
  // Zooms out in small steps and measures after each, since letters may be too small at a distance
  // in between and not at the last one.
  for (let turn = 0; turn < 14; turn++) {
    await page.mouse.wheel(0, 60)
    await page.waitForTimeout(40)
    expect(await smallest()).toBeGreaterThanOrEqual(10)
  }
  await show(peers)
})

test('the dither switch changes that setting alone', async () => {
  // The whole settings are compared, so a switch that drops or alters any neighbouring value fails
  // too.
  const before = await page.evaluate(() => station.settings)
  await page.getByRole('button', { name: 'coarse' }).click()
  await expect
    .poll(() => page.evaluate(() => station.settings))
    .toEqual({ ...before, fleet: { ...before.fleet, ditherLevel: 'coarse' } })
})

test('what stands at the edges of the map never lies on each other', async () => {
  const before = page.viewportSize()!
  await card('atlas, enrolled machine').press('Enter')
  for (const [width, height] of [
    [960, 680],
    [660, 450],
    [480, 340],
  ] as const) {
    await page.setViewportSize({ width, height })
    // Takes the siblings after the field, which are the captions and controls laid over it. Those
    // without width are hidden at this size and cannot overlap.
    const boxes = await page
      .locator('[data-distance] ~ *')
      .evaluateAll((all) => all.map((one) => one.getBoundingClientRect()).filter((box) => box.width > 0))
    expect(boxes.length).toBeGreaterThan(1)
    // Each pair once: three boxes a, b and c give ab, ac and bc.
    const pairs = boxes.flatMap((a, i) => boxes.slice(i + 1).map((b) => [a, b] as const))
    // The comparisons are strict, so boxes that merely touch do not count as overlapping.
    const overlap = pairs.filter(
      ([a, b]) => a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom,
    )
    expect(overlap).toEqual([])
  }
  await page.setViewportSize(before)
})

/** How many different pictures of the machines are to be seen for a moment. */
const picturesOf = (shown: Page) =>
  shown.evaluate(async () => {
    const sheet = document.querySelector<HTMLCanvasElement>('[data-distance] canvas')
    // Equal frames fall together in the set: a still canvas gives 1, a moving one more. Without a
    // canvas each frame adds undefined, which gives 1 as well.
    const seen = new Set<string | undefined>()
    const end = performance.now() + 300
    while (performance.now() < end) {
      await new Promise(requestAnimationFrame)
      seen.add(sheet?.toDataURL())
    }
    return seen.size
  })
const machinesMove = (shown: Page) =>
  expect.poll(() => picturesOf(shown), { timeout: 30_000 }).toBeGreaterThan(1)

test('the machines stand still under another panel', async () => {
  await machinesMove(page)
  await page.getByRole('button', { name: 'Add host' }).click()
  await expect.poll(() => picturesOf(page)).toBe(1)
  await page.keyboard.press('Escape')
  await machinesMove(page)
})

test('the machines move on after their graphics card was lost', async () => {
  await machinesMove(page)
  // Keep hold of this worker before it breaks, to see later that exactly this one has gone.
  const lost = page.workers()[0]!
  await lost.evaluate(() => {
    // The patch lives in the worker's own globals. Its next clear loses the context in the middle
    // of drawing, and a worker started afterwards does not have the patch.
    WebGL2RenderingContext.prototype.clear = function () {
      this.getExtension('WEBGL_lose_context')!.loseContext()
    }
  })
  await expect.poll(() => page.workers().includes(lost)).toBe(false)
  await machinesMove(page)
})

test('a machine whose model cannot be read is a picture and says so, and all other kinds are drawn', async () => {
  const other = await openDevPage({
    name: 'fleet',
    hash: '#22',
    executablePath: findBrowser(),
    args: ['--enable-unsafe-swiftshader'],
  })
  const said: string[] = []
  other.page.on('console', (message) => said.push(message.text()))
  // Must stand before the manager opens, since a route catches only requests made after it.
  await other.page.route('**/mac-mini-*.glb', (route) => route.fulfill({ body: 'no model' }))
  await other.page.getByLabel('Open fleet manager').click()
  await machinesMove(other.page)
  const shown = () =>
    other.page.locator('[data-picture]').evaluateAll((all) => all.map((one) => one.dataset.picture))
  // Polled, because at first all cards are pictures; in the end only those remain whose model
  // could not be read.
  await expect.poll(shown).toEqual(['mac-mini', 'mac-mini', 'mac-mini'])
  expect(said.filter((text) => text.startsWith('[fleet-3d] Mac mini failed to load'))).toHaveLength(3)
  await other.close()
})

test('where the painter fails the machines are still pictures', async () => {
  const plain = await openDevPage({ name: 'fleet', hash: '#1', executablePath: findBrowser() })
  await plain.page.evaluate(() => {
    class Failing extends EventTarget {
      postMessage() {
        // Answers after the current call has ended, as a real worker would, so a listener added
        // just after posting still hears it.
        setTimeout(() => this.dispatchEvent(new MessageEvent('message', { data: {} })))
      }
      terminate() {}
    }
    // Has to happen before the manager is opened: only workers constructed afterwards are of this
    // class.
    Object.assign(window, { Worker: Failing })
  })
  await plain.page.getByLabel('Open fleet manager').click()
  await expect.poll(() => plain.page.locator('[data-picture]').count(), { timeout: 10_000 }).toBe(2)
  await expect.poll(() => plain.page.locator('[data-distance] canvas').count()).toBe(0)
  // Counted again once the canvas has gone, to see that the pictures did not go with it.
  expect(await plain.page.locator('[data-picture]').count()).toBe(2)
  await plain.close()
})
