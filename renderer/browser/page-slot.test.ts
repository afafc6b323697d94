/*
 * Runs the workbench in a browser through Playwright and compares two places: where the box of a
 * web page stands, and what was last told for the session of that page. Scripts in the page open,
 * split, shift and close surfaces. The checks poll, because a move is told only some frames later.
 * The cases share one page, opened before them and closed after them, so what one case opens can
 * still be there in the next.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../../platform/browser/find-browser.ts'
import { openDevPage } from '../dev/open-page.ts'

/**
 * A global of the page under test, within reach only inside evaluate. It holds, by session id, a
 * place written as "x y width height".
 */
declare const shownPages: Readonly<Record<string, string>>

const [A, B] = ['a', 'b'].map((id) => `orlend://canvas/factory?node=${id}`) as [string, string]
/**
 * The place of a page that is off the window, with no width and no height.
 */
const NOWHERE = '0 0 0 0'

let page: Page
let close: () => Promise<void>
beforeAll(async () => {
  ;({ page, close } = await openDevPage({ name: 'workbench', executablePath: findBrowser() }))
})
afterAll(() => close())

/** Whether the main process knows where the page's box is. */
const isInPlace = (sessionId: string, title: string) => async () => {
  // In the slot's text the title is followed directly by the address, which tells the slots of 'a'
  // and 'b' apart.
  const slot = page.getByRole('region', { name: 'Web page' }).filter({ hasText: `${title}https://` })
  const { x, y, width, height } = (await slot.locator('[data-embedded-view]').boundingBox())!
  // Each number is rounded by itself, as followPlace does, so fractions of a pixel make no
  // difference.
  const box = [x, y, width, height].map(Math.round).join(' ')
  return (await page.evaluate((id) => shownPages[id], sessionId)) === box
}
/**
 * Answers a function, since expect.poll calls it again until the value fits.
 */
const placeOf = (sessionId: string) => () => page.evaluate((id) => shownPages[id], sessionId)

test('a page is told wherever its box goes, and when that is out of sight', async () => {
  await page.evaluate(`openPage('${A}', 'pinned')`)
  await expect.poll(isInPlace(`${A}-1`, 'a')).toBe(true)
  await page.evaluate(`openPage('${B}', 'pinned')`)
  await expect.poll(isInPlace(`${B}-1`, 'b')).toBe(true)
  // Opening 'b' in the same zone took 'a' out of sight, so it has to be off the window.
  await expect.poll(placeOf(`${A}-1`)).toBe(NOWHERE)

  // Side by side, then the other way round: the boxes move and keep their sizes.
  await page.evaluate(`setWorkbenchLayout('pinned', 'split-h')`)
  await expect.poll(isInPlace(`${A}-1`, 'a')).toBe(true)
  // Kept to prove that the box really moved. That box and told place agree would also hold if
  // nothing had happened.
  const before = await placeOf(`${A}-1`)()
  await page.evaluate(`activateWorkbenchSurface('${A}')`)
  await expect.poll(isInPlace(`${A}-1`, 'a')).toBe(true)
  expect(await placeOf(`${A}-1`)()).not.toBe(before)
  // A transform changes no size and fires no resize event, so only the IntersectionObserver can
  // notice this move.
  await page.evaluate(`document.querySelector('.work-surface-dock').style.transform = 'translateX(-40px)'`)
  await expect.poll(isInPlace(`${A}-1`, 'a')).toBe(true)

  // Another document in the same page.
  await page.evaluate(`goElsewhere('${A}', 'a2')`)
  await expect.poll(isInPlace('a2', 'a')).toBe(true)
  await page.evaluate(`closeWorkbenchSurface('${A}')`)
  await expect.poll(placeOf('a2')).toBe(NOWHERE)
})

test('a page stays in its box that moves while the window is busy', async () => {
  const c = 'orlend://canvas/factory?node=c'
  await page.evaluate(`openPage('${c}', 'pinned')`)
  await expect.poll(isInPlace(`${c}-1`, 'c')).toBe(true)
  await page.evaluate(async (id) => {
    const frame = () => new Promise(requestAnimationFrame)
    const dock = document.querySelector<HTMLElement>('.work-surface-dock')!
    const Observer = IntersectionObserver
    // What happened in several frames is told at once then.
    globalThis.IntersectionObserver = class extends Observer {
      /**
       * Wraps the callback: entries are gathered for 200 ms and then handed over together.
       */
      constructor(tell: IntersectionObserverCallback, options?: IntersectionObserverInit) {
        const seen: IntersectionObserverEntry[] = []
        super((entries) => {
          // push answers the new length, which equals that of the batch only if the list was empty
          // before. So the first batch starts the timer and later ones just join it; splice hands
          // over everything and empties the list.
          if (seen.push(...entries) === entries.length) setTimeout(() => tell(seen.splice(0), this), 200)
        }, options)
      }
    }
    const before = shownPages[id]
    dock.style.transform = 'translateX(-20px)'
    // Once the first shift is told, followPlace has made its next observer, which is of the
    // delaying class.
    while (shownPages[id] === before) await frame()
    // These frames let the new observer report its box in full view. That report is held back, and
    // the second shift adds a later one, so the callback gets both at once and only the last entry
    // tells of the move.
    for (let frames = 0; frames < 3; frames++) await frame()
    dock.style.transform = 'translateX(-10px)'
    // Observers made from here on report without delay; the one already made keeps its delay.
    globalThis.IntersectionObserver = Observer
  }, `${c}-1`)
  await expect.poll(isInPlace(`${c}-1`, 'c')).toBe(true)
})

test('a page that was refused says why, and Enter closes it', async () => {
  // The card had another address before.
  const refused = 'orlend://canvas/factory?node=refused'
  await page.evaluate(`goElsewhere('${refused}', 'former')`)
  await page.evaluate(`openPage('${refused}', 'focus')`)
  const slot = page.getByRole('region', { name: 'Web page' }).filter({ hasText: 'the public web only' })
  await slot.getByRole('button', { name: 'Try again' }).waitFor()
  // This session belongs to the address before the refusal, so it must be off the window although
  // the slot is open.
  await expect.poll(placeOf('former')).toBe(NOWHERE)
  // The button has to hold the focus itself, or Enter would not reach it.
  await slot.getByRole('button', { name: 'Close' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Enter')
  await slot.waitFor({ state: 'detached' })
})
