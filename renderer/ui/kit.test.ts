/*
 * Drives the interface parts in a real browser, on one gallery page that opens before the first
 * test and closes after the last. The tests share that page, so a value chosen or an attribute set
 * in one is still there in the next, and their order matters. After each test the collected page
 * errors must be empty, and the pointer is moved away so that no hover carries over.
 */
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest'
import { findBrowser } from '../../platform/browser/find-browser.ts'
import { openDevPage } from '../dev/open-page.ts'

let page: Page
let errors: string[]
let close: () => Promise<void>

beforeAll(async () => {
  ;({ page, errors, close } = await openDevPage({ name: 'gallery', executablePath: findBrowser() }))
})
afterAll(() => close())
afterEach(async () => {
  // Nothing in these tests empties the list, so one error fails the check after each later test
  // too.
  expect(errors).toEqual([])
  await page.mouse.move(1, 1)
})

/**
 * Answers the accessible name from the attribute alone; an element without `aria-label` gives no
 * name here.
 */
const focused = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))

/** The keys of somebody who does not wait for the page, however late a busy machine hands them over. */
async function typeAtOnce(text: string) {
  // The protocol session is needed because Playwright's own keyboard does not let a test set the
  // time of a key.
  const keyboard = await page.context().newCDPSession(page)
  // Taken once, in seconds as the protocol expects: all keys bear the same time, even if sending
  // them is slow.
  const timestamp = Date.now() / 1000
  for (const key of text) {
    await keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key, timestamp })
    await keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', key, timestamp })
  }
  await keyboard.detach()
}

describe('a dropdown', () => {
  const trigger = () => page.getByRole('button', { name: 'Model', exact: true })
  // The text is read through a locator, which waits until an option is highlighted.
  const highlighted = () => page.locator('[role=option][data-highlighted]').textContent()

  test('is worked by the keyboard alone', async () => {
    await trigger().focus()
    await page.keyboard.press('ArrowDown')
    expect(await highlighted()).toBe('Sonnet')
    await page.keyboard.press('ArrowDown')
    expect(await highlighted()).toBe('Haiku')
    // "Sonnet" begins with these letters as well. Coming from "Haiku", the search has to end at
    // "Solo".
    await typeAtOnce('so')
    expect(await highlighted()).toBe('Solo')
    // Home leads to "Opus" and Enter chooses it. The test of a press outside expects to find this
    // choice.
    await page.keyboard.press('Home')
    await page.keyboard.press('Enter')
    await expect.poll(() => trigger().textContent()).toBe('Opus')
    expect(await page.getByRole('listbox').count()).toBe(0)
    expect(await focused()).toBe('Model')
  })

  test('Tab closes it and goes on from the trigger', async () => {
    await trigger().press('Enter')
    await page.getByRole('listbox').waitFor()
    await page.keyboard.press('Tab')
    expect(await page.getByRole('listbox').count()).toBe(0)
    // "Model field" is the stop after the trigger, so the focus has moved on and not merely
    // returned.
    expect(await focused()).toBe('Model field')
  })

  test('a press outside closes it and chooses nothing', async () => {
    await trigger().click()
    // `force` skips Playwright's wait for the option to be enabled, so the press is really sent.
    // The list must ignore it and stay open.
    await page.getByRole('option', { name: 'Retired' }).click({ force: true })
    expect(await page.getByRole('listbox').count()).toBe(1)
    await page.mouse.click(5, 5)
    expect(await page.getByRole('listbox').count()).toBe(0)
    expect(await trigger().textContent()).toBe('Opus')
  })
})

describe('a panel', () => {
  test('keeps the focus inside, gives it back, and leaves Escape to an open menu first', async () => {
    const opener = page.getByRole('button', { name: 'open panel' })
    await opener.click()
    const panel = page.getByRole('dialog', { name: 'Review' })
    for (let i = 0; i < 4; i++) await page.keyboard.press('Tab')
    expect(await panel.evaluate((element) => element.contains(document.activeElement))).toBe(true)

    await page.getByRole('button', { name: 'Inner' }).click()
    // The first Escape may close only the list. FocusSurface passes over a key whose default is
    // already prevented, so the panel is left for the second one.
    await page.keyboard.press('Escape')
    expect(await page.getByRole('listbox').count()).toBe(0)
    expect(await panel.count()).toBe(1)
    await page.keyboard.press('Escape')
    expect(await panel.count()).toBe(0)
    expect(await opener.evaluate((element) => element === document.activeElement)).toBe(true)
  })

  test('closes on a press on the backdrop, not inside', async () => {
    await page.getByRole('button', { name: 'open panel' }).click()
    const panel = page.getByRole('dialog', { name: 'Review' })
    // A press on the content bubbles up to the backdrop, and must not be mistaken for one on the
    // backdrop itself.
    await panel.getByText('claimed by Builder').click()
    expect(await panel.count()).toBe(1)
    await page.mouse.click(5, 5)
    expect(await panel.count()).toBe(0)
  })
})

describe('the tooltip', () => {
  const tooltip = () => page.locator('#orlend-tooltip')
  const pin = () => page.getByRole('button', { name: 'Pin' })

  test('shows the accessible name above its element and describes it', async () => {
    // A description of the element's own shows that the tooltip adds its id to the list and later
    // removes only that.
    await pin().evaluate((element) => element.setAttribute('aria-describedby', 'own'))
    await pin().hover()
    await expect.poll(() => tooltip().getAttribute('data-positioned')).toBe('true')
    expect(await tooltip().textContent()).toBe('Pin')
    expect(await pin().getAttribute('aria-describedby')).toBe('own orlend-tooltip')
    // It slides in.
    const gap = async () => {
      const [box, anchor] = [await tooltip().boundingBox(), await pin().boundingBox()]
      // From the lower edge of the tooltip to the upper edge of the button: with tops at 100 and
      // 132 and a height of 24, the gap is 132 - 100 - 24 = 8.
      return Math.round(anchor!.y - box!.y - box!.height)
    }
    await expect.poll(gap).toBe(8)

    await page.keyboard.press('Escape')
    expect(await tooltip().count()).toBe(0)
    expect(await pin().getAttribute('aria-describedby')).toBe('own')
  })

  test('shows on a focus by keys, not on one by a press', async () => {
    // After the click the button has both the pointer and the focus, and still no tooltip may
    // show.
    await pin().click()
    expect(await pin().evaluate((element) => element === document.activeElement)).toBe(true)
    expect(await tooltip().count()).toBe(0)
    await page.keyboard.press('Tab')
    expect(await tooltip().textContent()).toBe('Settings')
  })

  test('asks for the second press of an action that takes two', async () => {
    // Plays a button that arms itself on the first press: the listener sets `data-armed` and
    // `data-tooltip`, and `once` removes it afterwards.
    await pin().evaluate((button) => {
      const arm = () => Object.assign((button as HTMLElement).dataset, { armed: '', tooltip: 'confirm' })
      button.addEventListener('pointerdown', arm, { once: true })
    })
    await pin().click()
    await expect.poll(() => tooltip().textContent()).toBe('confirm')
  })

  test('takes native titles over, also of elements that come later', async () => {
    await page.evaluate(() => {
      const late = document.createElement('span')
      late.id = 'late'
      // The first element has only a native title, the second also a text of its own, which must
      // win.
      late.innerHTML = '<b title="late title">late</b><i title="native" data-tooltip="own text">x</i>'
      late.style.cssText = 'position:fixed;left:0;bottom:0;display:flex;gap:20px'
      document.body.append(late)
    })
    // Counts titles on the whole page, so those there from the start must be gone too.
    await expect.poll(() => page.locator('[title]').count()).toBe(0)
    await page.locator('#late b').hover()
    await expect.poll(() => tooltip().textContent()).toBe('late title')
    // The element stands at the left edge of the window, yet the tooltip keeps 8 pixels away from
    // it.
    expect((await tooltip().boundingBox())!.x).toBe(8)
    await page.locator('#late i').hover()
    await expect.poll(() => tooltip().textContent()).toBe('own text')
    // The pointer rests from here on: a new text must show without another hover, and an empty one
    // must take the tooltip away.
    await page.locator('#late i').evaluate((element) => element.setAttribute('data-tooltip', 'armed'))
    await expect.poll(() => tooltip().textContent()).toBe('armed')
    await page.locator('#late i').evaluate((element) => element.setAttribute('data-tooltip', ''))
    await expect.poll(() => tooltip().count()).toBe(0)
    await page.locator('#late i').evaluate((element) => element.setAttribute('data-tooltip', 'armed'))
    // The pointer leaves and comes back, so that the tooltip is there before its element is
    // removed.
    await page.mouse.move(0, 0)
    await page.locator('#late i').hover()
    await expect.poll(() => tooltip().count()).toBe(1)

    // Removed under a pointer that rests.
    await page.locator('#late').evaluate((element) => element.remove())
    await expect.poll(() => tooltip().count()).toBe(0)
  })
})

test('a long text without blanks does not hold up the field that it is typed into', async () => {
  const brief = page.getByRole('textbox', { name: 'Brief' })
  const ms = await brief.evaluate((field: HTMLTextAreaElement) => {
    const start = performance.now()
    // Four characters 50,000 times make 200,000 without a blank.
    field.value = '[a]('.repeat(50_000)
    // Reading `scrollHeight` forces the layout at once, so its cost falls within the measured
    // time.
    const drawn = field.scrollHeight > 10_000
    field.value = ''
    // If the text was not laid out, this is `false` instead of a time, and the first expectation
    // fails.
    return drawn && performance.now() - start
  })
  expect(ms).toBeGreaterThan(0)
  expect(ms).toBeLessThan(5000)
})

test('motion stops when the system asks for less', async () => {
  const moving = () =>
    page.evaluate(() => document.getAnimations().filter(({ playState }) => playState === 'running').length)
  // Shows that there is motion to stop; without it the zero below would prove nothing.
  expect(await moving()).toBeGreaterThan(30)
  await page.emulateMedia({ reducedMotion: 'reduce' })
  expect(await moving()).toBe(0)
  await page.emulateMedia({ reducedMotion: 'no-preference' })
})
