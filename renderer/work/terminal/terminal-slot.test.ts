/*
 * Drives real terminals in a browser and checks who has the keyboard, what reaches the program,
 * and what stays on the screen. The tests share one page and run in order, so what one leaves open
 * or typed is there for the next, unless it is closed, emptied or dropped by a reload. Most steps
 * call the functions that the page offers as globals, and the fake terminals record what was typed
 * and which sizes were asked for.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { findBrowser } from '../../../platform/browser/find-browser.ts'
import type { FakeTerminals } from '../../dev/fake-terminals.ts'
import { openDevPage } from '../../dev/open-page.ts'

declare const terminals: FakeTerminals

let page: Page
let close: () => Promise<void>

beforeAll(async () => {
  ;({ page, close } = await openDevPage({ name: 'workbench', executablePath: findBrowser() }))
})
afterAll(() => close())

test('a terminal has the keyboard as soon as it is open', async () => {
  // Waits for the slot's script, so that loading it does not count in the single frame that the
  // test allows.
  await page.waitForFunction(() =>
    performance.getEntriesByType('resource').some(({ name }) => /\/terminal-slot.*js$/.test(name)),
  )
  await page.waitForLoadState('networkidle')
  // The whole sequence runs inside the page: between the opening and the look at the focus lies
  // one animation frame, with no round trip to the test that would give a late focus more time.
  const hasKeyboard = page.evaluate(`
    openTerminal(nodes.tui2).then(() => new Promise(requestAnimationFrame)).then(() => {
      const { tagName } = document.activeElement
      closeWorkbenchSurface(dock$.getState().registry.surfaces[0].id)
      return tagName === 'TEXTAREA'
    })
  `)
  expect(await hasKeyboard).toBe(true)
})

test('what is typed the moment a terminal appears reaches its program', async () => {
  // The observer has to be there before the terminal is opened, or it would miss the moment when
  // the text area appears. It disconnects before it types, so the word is inserted once.
  await page.evaluate(`
    new Promise((done) => {
      const observer = new MutationObserver(() => {
        const keyboard = document.querySelector('.xterm textarea')
        if (!keyboard) return
        observer.disconnect()
        keyboard.focus()
        document.execCommand('insertText', false, 'early')
        done()
      })
      observer.observe(document.body, { childList: true, subtree: true })
      void openTerminal(nodes.tui2)
    })
  `)
  await expect.poll(() => page.evaluate(() => terminals.typed)).toEqual(['early'])
  // The list of typed text belongs to the page. Left there, 'early' would turn up in the list that
  // the next test compares as a whole.
  await page.evaluate(
    `terminals.typed.length = 0, closeWorkbenchSurface(dock$.getState().registry.surfaces[0].id)`,
  )
})

test('the keyboard stays with the terminal in front when another one comes into sight or goes', async () => {
  const dock = page.getByRole('complementary', { name: 'Pinned work surface dock' })
  const typeInto = async (title: string) => {
    const front = dock.locator('[data-pane="0"]', { hasText: title })
    // Polls, because the focus may move a little after the pane has appeared.
    await expect
      .poll(() => front.locator('textarea').evaluate((area) => area === document.activeElement))
      .toBe(true)
    // The view turns this key into \x1f, so each call adds one such entry to the typed list.
    await page.keyboard.press('Control+/')
  }
  for (const node of ['tui', 'shell']) {
    await page.evaluate(`openTerminal(nodes.${node}, 'pinned')`)
    await dock
      .locator('[data-pane="0"]')
      .getByText(/^control · /)
      .waitFor()
  }
  // The shell was pinned last and is in front. It has to keep the keyboard when the layout brings
  // the second pane into sight.
  await typeInto('deploy shell')
  await dock.getByRole('button', { name: /^Layout/ }).click()
  await dock.locator('[data-pane="1"]').waitFor()
  await typeInto('deploy shell')
  // Without a mouse, too, there is a way out of a terminal.
  await page.keyboard.press('Control+F6')
  // Ctrl+F6 has moved the focus out of the text area to a button, and Enter presses it. Afterwards
  // the other terminal is in front and must have the keyboard without a click.
  await page.keyboard.press('Enter')
  await typeInto('Builder')
  expect(await page.evaluate(() => terminals.typed)).toEqual(['\x1f', '\x1f', '\x1f'])

  // On its tab and above it.
  await page.evaluate(`editText(nodes.tui.id, 'Planner')`)
  await expect.poll(() => dock.getByText('Planner').count()).toBe(2)
})

test('a terminal keeps its height as the keyboard enters and leaves', async () => {
  await page.evaluate(`openTerminal(nodes.tui2)`)
  // Finds the region by what has the focus inside it, so measuring also waits until the focus has
  // really moved there.
  const terminal = (focused: string) =>
    page.getByRole('region', { name: 'Terminal' }).filter({ has: page.locator(`${focused}:focus`) })
  const heightOf = async (focused: string) =>
    (await terminal(focused).locator('.xterm').locator('..').boundingBox())!.height
  const height = await heightOf('textarea')
  await page.keyboard.press('Control+F6')
  expect(await heightOf('button')).toBeCloseTo(height)
})

test('what stands below the cursor stays when the program does not draw it again', async () => {
  // The reload drops the terminals of the earlier tests, so the sizes are counted from zero and
  // the only session is the one opened here.
  await page.reload()
  const sizes = () => page.evaluate(() => [...terminals.sizes])
  await page.evaluate(`openTerminal(nodes.shell)`)
  await expect.poll(sizes).toHaveLength(1)
  await page.evaluate(() => {
    const [bindingId] = terminals.sessions.keys()
    // Row 999 is beyond the screen, so the cursor stops in the last row. After the text it goes
    // back to the top left, which leaves the line below it.
    terminals.print(bindingId!, '\x1b[999;1Hlast line\x1b[H')
  })
  // Its program is told another size for a moment.
  await expect.poll(sizes).toHaveLength(3)
  expect(await page.locator('.xterm-rows > div').last().textContent()).toContain('last line')
})

test('on a Mac, Option selects text while a program has the mouse', async () => {
  const system = await page.context().newCDPSession(page)
  const userAgent = await page.evaluate(() => navigator.userAgent)
  // The platform is set before the reload, so that scripts which read it while loading find a Mac.
  // The command needs a user agent as well and gets the present one.
  await system.send('Emulation.setUserAgentOverride', { userAgent, platform: 'MacIntel' })
  await page.reload()
  await page.evaluate(`openTerminal(nodes.shell)`)
  const screen = page.locator('.xterm-screen')
  await screen.waitFor()
  await page.evaluate(() => {
    const [bindingId] = terminals.sessions.keys()
    // Mode 1002 reports buttons and drags to the program, and 1006 sets the form of these reports.
    terminals.print(bindingId!, '\x1b[?1002h\x1b[?1006h')
  })
  // The widget handles printed output a little later. A drag before this class appears would still
  // select text.
  await page.locator('.enable-mouse-events').waitFor()
  const selected = page.locator('.xterm-selection div')
  const { x, y } = (await screen.boundingBox())!
  const drag = async () => {
    await page.mouse.move(x + 20, y + 30)
    await page.mouse.down()
    await page.mouse.move(x + 200, y + 60, { steps: 5 })
    await page.mouse.up()
  }
  await drag()
  // Without Option the drag belongs to the program, so nothing is selected.
  expect(await selected.count()).toBe(0)
  await page.keyboard.down('Alt')
  // Runs also when an expectation fails, so the key does not stay down for whatever uses the page
  // next.
  onTestFinished(() => page.keyboard.up('Alt'))
  // What the terminal draws at that moment takes the selection away again.
  const select = async () => {
    await drag()
    return selected.count()
  }
  // Each poll drags anew, as waiting alone would not bring a lost selection back.
  await expect.poll(select).toBeGreaterThan(0)
})
