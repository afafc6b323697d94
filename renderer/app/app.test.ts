/*
 * Drives the shell page in a real browser against a fake station. One page serves the whole file,
 * so the tests depend on their order: canvases, an open dialog and the document pass from one to
 * the next until the page is loaded again. Users' actions go through keyboard and mouse, while
 * faults and some states are set through the page's globals.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import { findBrowser } from '../../platform/browser/find-browser.ts'
import type { FakeStation } from '../dev/fake-bridge.ts'
import { openDevPage } from '../dev/open-page.ts'
import type { PageState } from './state.ts'

/**
 * These exist in the page, not here: use them inside `page.evaluate`, whose function runs there
 * and sees none of this file's variables.
 */
declare const station: FakeStation
declare const state$: { getState(): PageState; setState(state: Partial<PageState>): void }
declare const commitDoc: (doc: CanvasDoc) => void

let page: Page
let errors: string[]
let close: () => Promise<void>

beforeAll(async () => {
  ;({ page, errors, close } = await openDevPage({ name: 'shell', executablePath: findBrowser() }))
})
// Errors gathered along the way fail the file here, even if the tests themselves passed.
afterAll(async () => {
  await close()
  expect(errors).toEqual([])
})

const picker = () => page.getByRole('button', { name: 'Active canvas' })
/**
 * Commits a whole document, so the count is 1 afterwards, however many nodes there were.
 */
const addNode = () =>
  page.evaluate(() =>
    commitDoc({ nodes: [{ id: 'a', type: 'text', text: 'a', x: 0, y: 0, width: 9, height: 9 }], edges: [] }),
  )
const nodes = () => page.evaluate(() => state$.getState().doc.nodes.length)

test('a station without canvases starts with a new one and no gate', async () => {
  await expect.poll(() => picker().textContent()).toBe('factory')
  expect(await page.getByRole('dialog').count()).toBe(0)
})

test('undo and redo work everywhere but in text fields', async () => {
  await addNode()
  await page.keyboard.press('Control+z')
  expect(await nodes()).toBe(0)
  await page.keyboard.press('Control+Shift+Z')
  expect(await nodes()).toBe(1)

  // The dialog's text field takes this Control+z, so the node stays. The dialog is left open for
  // the next test, which needs it.
  await page.getByRole('button', { name: 'New canvas' }).click()
  await page.keyboard.press('Control+z')
  expect(await nodes()).toBe(1)
})

test('Escape closes a dialog first and clears the selection next', async () => {
  await page.evaluate(() => state$.setState({ selectedNodeId: 'a' }))
  await page.keyboard.press('Escape')
  expect(await page.getByRole('dialog').count()).toBe(0)
  expect(await page.evaluate(() => state$.getState().selectedNodeId)).toBe('a')
  await page.keyboard.press('Escape')
  expect(await page.evaluate(() => state$.getState().selectedNodeId)).toBe('')
})

test('canvases are made, switched and deleted with the keyboard', async () => {
  await page.getByRole('button', { name: 'New canvas' }).press('Enter')
  const name = page.getByRole('textbox', { name: 'Canvas name' })
  // Upper case makes no new name, so `Factory` meets the existing `factory`. A refusal keeps the
  // typed text, ready to be corrected.
  for (const [typed, refusal] of [
    ['my research', 'digits, hyphens and underscores'],
    ['Factory', 'There is a canvas of this name already.'],
  ] as const) {
    await name.fill(typed)
    await page.keyboard.press('Enter')
    await page.getByRole('alert').getByText(refusal).waitFor()
    expect(await name.inputValue()).toBe(typed)
  }
  await name.fill('Research')
  await page.keyboard.press('Enter')
  await expect.poll(() => picker().textContent()).toBe('research')
  await picker().press('Enter')
  // Typing a letter moves to the entry that begins with it, here from `research` to `factory`.
  await page.keyboard.type('f')
  await page.keyboard.press('Enter')
  await expect.poll(() => picker().textContent()).toBe('factory')

  // This leaves `research` as the open canvas, and the save test below looks it up by that name.
  await page.getByRole('button', { name: 'Delete canvas' }).press('Enter')
  await page.getByRole('dialog').getByRole('button', { name: 'delete' }).press('Enter')
  await expect.poll(() => picker().textContent()).toBe('research')
})

test('a failed save says what happened and can be tried again', async () => {
  await page.evaluate(() => station.failures.set('writeCanvas', 'database is busy'))
  await addNode()
  const banner = page.getByRole('alert')
  await expect.poll(() => banner.textContent()).toContain('Another program is using the database')
  expect(await banner.textContent()).toContain('not saved yet')
  await page.evaluate(() => station.failures.clear())
  await banner.getByRole('button', { name: 'retry save' }).click()
  await expect.poll(() => page.getByTitle('Canvas saved').or(page.getByText('saved')).count()).toBe(1)
  expect(await banner.count()).toBe(0)
  // The banner could go away without a write, so this looks at what reached the station.
  expect(await page.evaluate(() => station.canvases.get('research')?.doc.nodes.length)).toBe(1)
})

test('a double click that closes a warning leaves the canvas under it alone', async () => {
  const before = await nodes()
  await page.evaluate(() => state$.setState({ error: 'trouble' }))
  // The first click removes the banner, so the second lands on what was beneath it and must add no
  // node.
  await page.getByRole('button', { name: 'Dismiss warning' }).dblclick()
  expect(await page.getByRole('alert').count()).toBe(0)
  expect(await nodes()).toBe(before)
})

test('nothing counts as saved where no canvas could be opened', async () => {
  const { canvasName } = await page.evaluate(() => state$.getState())
  const saved = page.getByRole('status').getByText('saved', { exact: true })
  await saved.waitFor()
  await page.evaluate(() => state$.setState({ canvasName: '' }))
  await saved.waitFor({ state: 'detached' })
  await page.evaluate((name) => state$.setState({ canvasName: name }), canvasName)
})

test('a page that cannot read what an earlier one left opens all the same', async () => {
  await page.evaluate(() => sessionStorage.setItem('unsaved edits', '{}'))
  await page.reload()
  // `factory` was deleted above, but the fake station starts anew with the page and gets its first
  // canvas again.
  await expect.poll(() => picker().textContent()).toBe('factory')
})

test('a new installation chooses its role before anything else', async () => {
  // Going to the same address with another hash would not load the page again, so a blank one
  // comes between.
  await page.goto('about:blank')
  await page.goto('http://page.localhost/dev/shell.html#fresh')
  const gate = page.getByRole('dialog', { name: 'Set up this machine' })
  const choose = gate.getByRole('button', { name: 'Set up as Ruvoded Center' })
  await choose.waitFor()
  // Repeated Tab must not carry the focus to the page behind the gate. The check works because the
  // gate itself stands outside `root`.
  for (let i = 0; i < 5; i++) await page.keyboard.press('Tab')
  expect(await page.evaluate(() => document.getElementById('root')!.contains(document.activeElement))).toBe(
    false,
  )

  await gate.getByRole('button', { name: 'Look for a Ruvoded Center' }).click()
  await expect
    .poll(() => gate.getByRole('status').textContent())
    .toMatch(/^No Ruvoded Center found\. Set this/)

  // A refused role leaves the gate open with the reason, and the same button works once the
  // failure is cleared.
  await page.evaluate(() => station.failures.set('settingsSetStationTopology', 'already paired'))
  await choose.click()
  await expect.poll(() => gate.getByRole('alert').textContent()).toBe('already paired')
  await page.evaluate(() => station.failures.clear())
  await choose.click()
  await gate.waitFor({ state: 'detached' })
  expect(await page.evaluate(() => station.settings.station.role)).toBe('command-center')
  await expect.poll(() => picker().textContent()).toBe('factory')
  expect(await page.getByRole('alert').count()).toBe(0)
})
