/*
 * Drives the workbench in a real browser with real keys and mouse, against fake terminals that
 * record in terminals.typed what reaches a program. All tests share one page: beforeEach closes
 * the surfaces, sets both zones to solo and empties the record, while the clipboard and the sizes
 * carry over from test to test. Tests open a terminal with open(), act, and poll for the outcome,
 * because the page answers later than the call returns.
 */
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { findBrowser } from '../../platform/browser/find-browser.ts'
import type { FakeTerminals } from '../dev/fake-terminals.ts'
import { openDevPage } from '../dev/open-page.ts'

declare const terminals: FakeTerminals

let page: Page
let errors: string[]
let close: () => Promise<void>

beforeAll(async () => {
  ;({ page, errors, close } = await openDevPage({ name: 'workbench', executablePath: findBrowser() }))
  // The tests read and write the clipboard from scripts in the page, which the browser refuses
  // without this grant.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.getByText('saved').waitFor()
})
afterAll(async () => {
  // Closing comes first, so that an error raised while the page goes away is still in the list
  // when it is compared.
  await close()
  expect(errors).toEqual([])
})
// The script is a string because it uses globals of the page that TypeScript does not know here.
beforeEach(() =>
  page.evaluate(`
    for (const { id } of dock$.getState().registry.surfaces) closeWorkbenchSurface(id)
    for (const zone of ['focus', 'pinned']) setWorkbenchLayout(zone, 'solo')
    terminals.typed.length = 0
  `),
)

const shell = () => page.getByRole('dialog', { name: /^Workbench/ })
const dock = () => page.getByRole('complementary', { name: 'Pinned work surface dock' })
/**
 * Titles of the panes in sight, sorted by place and not by their order in the document. Parked
 * panes carry no data-pane and so are left out.
 */
const panes = (within = shell()) =>
  within
    .locator('[data-pane]')
    .evaluateAll((all) =>
      all
        .toSorted((a, b) => a.getAttribute('data-pane')!.localeCompare(b.getAttribute('data-pane')!))
        .map((pane) => pane.querySelector('header div > div')!.textContent),
    )
/**
 * Joined, so that a test need not know in how many pieces the input arrived.
 */
const typed = () => page.evaluate(() => terminals.typed.join(''))
/**
 * Returns only when the terminal stands in front, shows that it has control with a size such as
 * "80×24", and its field has the focus. Keys pressed earlier could go elsewhere.
 */
const open = async (node: string, zone = 'focus') => {
  await page.evaluate(`openTerminal(nodes.${node}, '${zone}')`)
  const surface = (zone === 'focus' ? shell() : dock()).locator('[data-pane="0"]')
  await surface.getByText(/^control · \d+×\d+$/).waitFor()
  await expect
    .poll(() => surface.locator('textarea').evaluate((area) => area === document.activeElement))
    .toBe(true)
}

/** A program that draws its screen anew takes the selection away. The page that sends the sizes counts the time. */
const sizesAtRest = () => page.evaluate(() => new Promise((done) => setTimeout(done, 900)))

test('what is typed, pasted and composed reaches the program', async () => {
  await open('tui')
  await page.keyboard.type('git')
  await page.keyboard.press('Control+c')
  await page.evaluate(() => navigator.clipboard.writeText('two\nlines'))
  await page.keyboard.press('Control+Shift+V')
  // Control+C arrives as \x03. The paste stands between the marks \x1b[200~ and \x1b[201~, and its
  // line break has become \r, as the Enter key would send it.
  await expect.poll(typed).toBe('git\x03\x1b[200~two\rlines\x1b[201~')
  expect(await shell().locator('textarea').inputValue()).toBe('')

  // An input method is played through the browser's own protocol. The unfinished かん must not be
  // sent: the pattern wants 漢 directly after the ~ that ends the earlier paste.
  const keyboard = await page.context().newCDPSession(page)
  await keyboard.send('Input.imeSetComposition', { text: 'かん', selectionStart: 2, selectionEnd: 2 })
  await keyboard.send('Input.insertText', { text: '漢' })
  await expect.poll(typed).toMatch(/~漢$/)
})

test('pasted and dropped text cannot leave its paste', async () => {
  await open('tui')
  // The tab stays and \r\n becomes \r, while \x1b, \x03, \x7f and \x9b are dropped. The end mark
  // inside the text thus arrives as the plain characters "[201~", and the only real one is at the
  // very end.
  const text = 'a\tb\r\nc\x1b[201~;\x03\x7f\x9b31m'
  const arrived = '\x1b[200~a\tb\rc[201~;31m\x1b[201~'
  // Takes the record and empties it, so each road is compared with its own paste alone. One poll
  // has to find the whole paste.
  const next = () => page.evaluate(() => terminals.typed.splice(0).join(''))
  await page.evaluate((copied) => navigator.clipboard.writeText(copied), text)
  const user = await page.context().newCDPSession(page)
  const { x, y } = (await shell().locator('.xterm-screen').boundingBox())!

  const roads = {
    'a key': () => page.keyboard.press('Shift+Insert'),
    'the menu': async () => {
      // The terminal takes its field back from under the pointer when it draws anew.
      await sizesAtRest()
      // It offers to paste only where it finds a text field.
      await page.mouse.click(x + 200, y + 100, { button: 'right' })
      // Asks what lies under the pointer, since the paste command works on the text field that the
      // right click brought there.
      const hit = () =>
        page.evaluate(([left, top]) => document.elementFromPoint(left!, top!)!.tagName, [x + 200, y + 100])
      await expect.poll(hit).toBe('TEXTAREA')
      // The browser's menu is not part of the page, so its paste command is given directly.
      await user.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: ['paste'] })
    },
    'a drop': async () => {
      const data = { items: [{ mimeType: 'text/plain', data: text }], dragOperationsMask: 1 }
      // The browser delivers a drop only after the target has accepted the drag that came before
      // it.
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
        await user.send('Input.dispatchDragEvent', { type, x: x + 90, y: y + 60, data })
      }
    },
  }
  for (const [road, take] of Object.entries(roads)) {
    await take()
    await expect.poll(next, { message: road }).toBe(arrived)
  }
})

test('text is selected with the mouse and copied, and addresses open', async () => {
  await open('shell')
  await page.keyboard.press('Enter')
  const address = page.locator('.xterm-rows span', { hasText: 'https://example.test' })
  /** In one step: whenever the terminal draws, other elements take the place of these. */
  const look = () =>
    address.evaluateAll(([line]) => {
      const { x, y, height } = line!.getBoundingClientRect()
      // The width of one character. The address is hit 6.5 characters after its start, in the
      // middle of the seventh: with cells of 8 pixels and "https" at index 4, that is (4 + 6.5) *
      // 8 = 84 pixels from the left edge.
      const cell = line!.closest('.xterm-rows')!.clientWidth / terminals.sessions.get('shell')!.cols
      return { x, y: y + height / 2, link: x + (line!.textContent.indexOf('https') + 6.5) * cell }
    })
  // Each poll measures, selects and copies again, because a drawing in between can move the line
  // or take the selection away.
  const copied = async () => {
    const { x, y } = await look()
    await page.mouse.dblclick(x + 4, y)
    await page.keyboard.press('Control+Shift+C')
    return page.evaluate(() => navigator.clipboard.readText())
  }
  await expect.poll(copied).toBe('run')
  // Only the Enter key reached the program: neither the double click nor the copying was sent to
  // it.
  expect(await typed()).toBe('\r')

  // Records the address instead of opening a window.
  await page.evaluate(`window.open = (url) => { window.opened = url }`)
  await page.keyboard.press('Escape')
  const opened = async () => {
    const { link, y } = await look()
    // Moves to a nearby point first, so that the pointer travels within the address before it is
    // pressed.
    await page.mouse.move(link + 2, y)
    await page.mouse.click(link, y)
    return page.evaluate(`window.opened`)
  }
  // The closing bracket belongs to the address and must not be cut off.
  await expect.poll(opened).toBe('https://example.test/run(1)')
})

test('a killed terminal stays in sight and shows the next run when it is started again', async () => {
  await open('shell')
  // Names match by substring unless exact is set, and "Confirm kill session" holds this one too.
  // The first click only asks, so the session is still running on the next line.
  await page.getByRole('button', { name: 'Kill session', exact: true }).click()
  expect(await page.evaluate(() => terminals.sessions.get('shell')!.summary.status)).toBe('running')
  await page.getByRole('button', { name: 'Confirm kill session' }).click()
  await shell()
    .getByText(/^exited/)
    .waitFor()
  expect(await shell().getByText('keeps running').count()).toBe(0)
  expect(await page.getByRole('button', { name: /kill session/i }).count()).toBe(0)
  // Opens the same node again. The wait for control inside open() is what shows that a new run has
  // begun.
  await open('shell')
  await page.keyboard.type('back')
  await expect.poll(typed).toBe('back')
})

test('panes follow the order of use, and a parked terminal never has the keyboard', async () => {
  for (const node of ['tui', 'tui2', 'shell']) await open(node, 'pinned')
  const layout = dock().getByRole('button', { name: /^Layout/ })
  // The layout is solo after beforeEach, so of three pinned terminals only the last one opened is
  // in sight.
  expect(await panes(dock())).toEqual(['deploy shell'])
  await layout.click()
  expect(await panes(dock())).toEqual(['deploy shell', 'Reviewer'])

  await sizesAtRest()
  // A drag in the second pane selects text there before the pane moves to the front.
  const second = (await dock().locator('[data-pane="1"] .xterm-rows').boundingBox())!
  await page.mouse.move(second.x + 20, second.y + 30)
  await page.mouse.down()
  await page.mouse.move(second.x + 90, second.y + 30)
  // Activation waits until the button is released. Moving the pane while it is held would disturb
  // the selection under the pointer.
  expect(await panes(dock())).toEqual(['deploy shell', 'Reviewer'])
  await page.mouse.up()
  await expect.poll(() => panes(dock())).toEqual(['Reviewer', 'deploy shell'])
  // The copied text shows that the selection outlived the move to the front.
  await page.keyboard.press('Control+Shift+C')
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toMatch(/Port/)

  // Two more clicks lead the layout back to solo, so the tab has to bring Builder out of its
  // parking alone.
  await layout.click()
  await layout.click()
  await dock().getByRole('tab', { name: 'Builder' }).click()
  expect(await panes(dock())).toEqual(['Builder'])
  await page.keyboard.type('x')
  // The record holds just this key, so none of the clicks and drags before it sent anything to a
  // program.
  await expect.poll(typed).toBe('x')
  const { leaseId } = await page.evaluate(() => terminals.sessions.get('tui')!)
  expect(leaseId).not.toBe('')

  // A quarter of the window is the narrowest the dock gets, and the three tabs must still fit
  // without scrolling.
  await page.evaluate(`setWorkbenchPinnedWidthFrac(0.25)`)
  const hidden = await dock()
    .getByRole('tablist')
    .evaluate((tabs) => tabs.scrollWidth - tabs.clientWidth)
  expect(hidden).toBe(0)
})

test('a surface that is moved takes the keyboard along', async () => {
  await page.evaluate(
    `for (const id of ['chat:a', 'chat:b']) openWorkbenchSurface({ id, kind: 'chat' }, 'focus')`,
  )
  // Counts only a front pane that has the focus itself, not one with a focused element inside.
  const hasFocus = (zone: Locator) => zone.locator('[data-pane="0"]:focus').count()
  // The pressed button disappears with its zone and the focus falls back to the body, from where
  // the pane at place 0 picks it up.
  await shell().getByRole('button', { name: 'Pin all' }).press('Enter')
  await expect.poll(() => hasFocus(dock())).toBe(1)
  // Puts one surface on each side, so that "Unpin all" moves the other into a shell that is
  // already open.
  await page.evaluate(`unpinWorkbenchSurface('chat:a')`)
  await dock().getByRole('button', { name: 'Unpin all' }).press('Enter')
  await expect.poll(() => hasFocus(shell())).toBe(1)
})

test('the dock is resized by dragging and by keys, within its bounds', async () => {
  await open('shell', 'pinned')
  const handle = page.getByRole('separator', { name: 'Resize pinned dock' })
  const width = async () => Number(await handle.getAttribute('aria-valuenow'))
  // The dock lies on the right, so a drag to the left widens it. It stops at 70 percent near the
  // left edge and at 25 near the right one.
  const drag = async (to: number) => {
    const { x } = (await handle.boundingBox())!
    await page.mouse.move(x + 4, 400)
    await page.mouse.down()
    await page.mouse.move(to, 400, { steps: 3 })
    await page.mouse.up()
  }
  await drag(10)
  expect(await width()).toBe(70)
  await drag(1300)
  expect(await width()).toBe(25)
  // One key press changes the width by two points, here from 25 to 27.
  await handle.press('ArrowLeft')
  expect(await width()).toBe(27)
  // After the release, a mere movement of the mouse must not resize any more.
  await page.mouse.move(600, 400)
  expect(await width()).toBe(27)
})

test('the focus shell keeps the size the operator gave it and closes by its backdrop alone', async () => {
  await open('tui')
  await open('shell')
  expect(await shell().getByRole('tablist').count()).toBe(0)
  const before = (await shell().boundingBox())!
  await page.mouse.move(before.x + before.width - 4, before.y + before.height - 4)
  await page.mouse.down()
  // The corner travels 146 pixels to the left and 116 up. The check below asks only for a loss of
  // more than 60 in width.
  await page.mouse.move(before.x + before.width - 150, before.y + before.height - 120, { steps: 8 })
  await page.mouse.up()
  const size = () => shell().evaluate((panel) => [panel.clientWidth, panel.clientHeight])
  const resized = await size()
  expect(resized[0]).toBeLessThan(before.width - 60)

  await open('tui2', 'pinned')
  await page.keyboard.press('Escape')
  await page.mouse.click(4, 500)
  // The click on the backdrop empties the shell but leaves the pinned pane where it is.
  await expect.poll(() => shell().count()).toBe(0)
  expect(await panes(dock())).toEqual(['Reviewer'])
  await dock().getByRole('button', { name: 'Close' }).click()
  await open('tui')
  // The size outlives the closing of the shell, though another surface opens it.
  expect(await size()).toEqual(resized)
})

test('a pane of another program without a place in the workbench stands over the window', async () => {
  await page.evaluate(`openHerdrTerminal('pane', { host: 'local', paneId: 'p' }, 'api')`)
  await shell().getByRole('region', { name: 'Herdr terminal' }).waitFor()
  const over = page.getByRole('dialog', { name: 'Herdr terminal' })
  expect(await over.count()).toBe(0)

  // Changes the store directly instead of closing the surface, so the pane stays open but has lost
  // its place. It then appears as a dialog of its own.
  await page.evaluate(`
    const { registry } = dock$.getState()
    dock$.setState({ registry: { ...registry, surfaces: [], focusMru: [] } })
  `)
  await over.getByText('api', { exact: true }).waitFor()
  expect(await shell().count()).toBe(0)
  await page.keyboard.press('Escape')
  // Escape leaves the dialog open; the click beside it is what closes it.
  expect(await over.count()).toBe(1)
  await page.mouse.click(4, 500)
  await expect.poll(() => over.count()).toBe(0)
})
