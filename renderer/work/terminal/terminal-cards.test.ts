/*
 * Opens the cards in a real browser and checks what they show and which calls the page records
 * when they are used. One page serves all the tests, so calls that one test leaves unread are
 * still there for the next.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { findBrowser } from '../../../platform/browser/find-browser.ts'
import { openDevPage } from '../../dev/open-page.ts'
import { forAllTests } from '../../../test/harness/for-all-tests.ts'

/**
 * Exists in the page, not in this process, so it can be reached only inside page.evaluate.
 */
declare const calls: unknown[][]

let page: Page
let close: () => Promise<void>

forAllTests(async (things) => {
  ;({ page, close } = await openDevPage({ name: 'cards', executablePath: findBrowser() }))
  things.defer(close)
  await card('working').waitFor()
  // The field frames the canvas when it opens, and the page counts the time that this takes.
  await page.evaluate(() => new Promise((done) => setTimeout(done, 500)))
})

const card = (id: string) => page.locator(`.react-flow__node[data-id="${id}"]`)
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Reading empties the list, so each call turns up in one read only, also when expect.poll reads
 * repeatedly. Just the name and the first argument are kept.
 */
const did = () => page.evaluate(() => calls.splice(0).map(([name, about]) => [name, about]))

test('a terminal tells where it runs and what it waits for', async () => {
  expect(await card('shell').getByText('local ·').textContent()).toBe('local · needs input · attention')
  expect(await card('dev server').getByText('local ·').textContent()).toBe('local · running')
  expect(await card('dev server').getByText('npm').textContent()).toBe('npm run dev')
})

test('a double-click on an agent opens its terminal', async () => {
  await card('working').dblclick({ position: { x: 80, y: 50 } })
  await expect.poll(did).toMatchObject([['create', { bindingId: 'working', harness: 'claude' }]])
})

test('kills a session only on the second press, and forgets the first after a while', async () => {
  await card('dev server').click({ position: { x: 60, y: 8 } })
  await button('kill session').click()
  await button('confirm kill session').waitFor()
  // Outlasts the time for which the first press is remembered. The next press then counts as a
  // first one again, which is why no call has been made after it.
  await page.waitForTimeout(3100)
  await button('kill session').click()
  expect(await did()).toEqual([])
  await button('confirm kill session').click()
  await expect.poll(did).toEqual([['kill', 'dev server']])
})

test('a new terminal starts where its region says', async () => {
  await button('Add canvas item').click()
  await button('Add native terminal work surface').click()
  const dialog = page.getByRole('dialog', { name: 'New terminal' })
  await dialog.getByRole('button', { name: 'Host' }).click()
  expect(await page.getByRole('option').allTextContents()).toEqual(['studio', 'Box (remote)'])
  await page.getByRole('option', { name: 'Box (remote)' }).click()
  await dialog.getByRole('button', { name: 'Create terminal' }).click()
  await dialog.waitFor({ state: 'detached' })
  // The list shows 'Box (remote)', but the call must carry the host's id, `box`.
  const [[name, input]] = (await did()) as [[string, { hostId: string }]]
  expect([name, input.hostId]).toEqual(['create', 'box'])
})
