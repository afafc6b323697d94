/*
 * Drives the request inbox in a real browser through roles, labels and keys, as an operator would.
 * One page is opened for the whole run and shared, so the tests build on a fresh start before
 * each: storage cleared, page reloaded, inbox open. From inside the page, `agentDoes` rewrites the
 * requests and `station.failures` makes calls fail. What the page collects in `errors` must be
 * empty after each test.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { findBrowser } from '../../../platform/browser/find-browser.ts'
import type { Task } from '../../../shared/work/types.ts'
import { openDevPage } from '../../dev/open-page.ts'

/**
 * These are globals of the page, not of the test process, so they can only be called inside a
 * function given to `page.evaluate`.
 */
declare const openWorkDetail: (nodeId: string) => void
declare const station: { readonly failures: Map<string, string> }
declare const agentDoes: (edit: (requests: readonly Task[]) => readonly Task[], lane: 'requests') => void

let page: Page
let errors: string[]
let close: () => Promise<void>

beforeAll(async () => {
  ;({ page, errors, close } = await openDevPage({ name: 'work', executablePath: findBrowser() }))
})
afterAll(() => close())
// The storage is cleared before the reload, so the page that comes up finds nothing an earlier
// test typed. Vitest runs the returned function after the test.
beforeEach(async () => {
  await page.evaluate(() => localStorage.clear())
  await openInbox()
  return () => expect(errors).toEqual([])
})

/**
 * Leaves the storage as it is, so a test can call this halfway to see what survives a reload.
 */
const openInbox = async () => {
  await page.reload()
  await page.locator('[data-id=requests]').waitFor()
  await page.evaluate(() => openWorkDetail('requests'))
  await page.getByRole('dialog', { name: 'Input requests' }).waitFor()
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Matches a part of the name, because the button of a row also holds the asker, the details and
 * the chip.
 */
const row = (title: string) => page.getByRole('dialog').getByRole('button', { name: title })
/**
 * Reads what is there at this moment without waiting, and gives an empty list for a missing
 * region. After an action it therefore belongs inside `expect.poll`.
 */
const titlesIn = (name: string) =>
  page.getByRole('region', { name }).locator('button strong').allTextContents()
const response = () => page.getByRole('textbox', { name: 'Your response' })

const SCHEMAS = 'Which of the two schemas is right?'
const TIMEOUT = 'Is a shorter session timeout fine for admins?'

test('the first request that waits is open: a sentence and two keys answer it', async () => {
  expect(await titlesIn('Needs your input')).toEqual([SCHEMAS, TIMEOUT])
  // Nothing is clicked first: the field must have the keyboard as soon as the inbox opens.
  await page.keyboard.type('The one with integers.')
  await page.evaluate(() => station.failures.set('work', 'the database is locked'))
  await page.keyboard.press('Control+Enter')
  await expect
    .poll(() => page.getByRole('alert').locator('p').textContent())
    .toMatch(/^Another program is using the database/)
  // The second attempt types nothing again, so it passes only if the refused answer is still in
  // the field.
  await page.evaluate(() => station.failures.clear())
  await page.keyboard.press('Control+Enter')
  await expect.poll(() => titlesIn('Needs your input')).toEqual([TIMEOUT])
  await response().waitFor({ state: 'detached' })
  const panel = page.getByRole('complementary', { name: `Request details for ${SCHEMAS}` })
  // `textContent` joins the author and the answer without a space.
  expect(await panel.getByRole('listitem').last().textContent()).toBe('OperatorThe one with integers.')
  expect(await page.getByRole('alert').count()).toBe(0)

  // The next one has the keyboard, and after the last one its panel.
  await page.keyboard.press('Enter')
  await page.keyboard.type('Yes.')
  await page.keyboard.press('Control+Enter')
  await expect.poll(() => titlesIn('Needs your input')).toEqual([])
  await response().waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')
  expect(await page.getByRole('complementary').count()).toBe(0)
  expect(await row(TIMEOUT).evaluate((one) => one === document.activeElement)).toBe(true)
})

test('what is typed outlasts the page and an answer from elsewhere', async () => {
  await page.keyboard.type('The one with')
  // The draft must come back after a reload in the middle of a sentence.
  await openInbox()
  expect(await response().inputValue()).toBe('The one with')
  await page.evaluate(() =>
    agentDoes(
      (all) => all.map((one) => ({ ...one, state: 'completed', reason: 'They differ.' })),
      'requests',
    ),
  )
  await expect.poll(() => titlesIn('Needs your input')).toEqual([])
  const panel = page.getByRole('complementary')
  await panel.getByText('This request was resolved without your answer').waitFor()
  expect(await panel.getByRole('region', { name: 'Context' }).textContent()).toContain('They differ.')
  // The field of a request that was resolved elsewhere stays, and keeps the keyboard, as long as
  // it holds a draft. Emptying it below makes it go.
  await page.keyboard.type(' integers')
  expect(await response().inputValue()).toMatch(/integers/)
  await response().fill('')
  await response().waitFor({ state: 'detached' })
})

test('a question says who asks: on the card, in the list and beside the answer', async () => {
  const card = page.locator('[data-id=requests]')
  expect(await card.getByRole('listitem').first().textContent()).toBe(`● Builder: ${SCHEMAS}`)
  expect(await row(SCHEMAS).textContent()).toContain('Builder')
  await page.getByRole('complementary').getByText('Builder', { exact: true }).first().waitFor()
})

test('what an agent wants a yes for is read as it is', async () => {
  // U+202E turns the direction of the text after it, so a command could look different from what
  // it is. The page has to show the character as a visible mark.
  await page.evaluate(() =>
    agentDoes((all) => all.map((one) => ({ ...one, reason: 'May I run "touch evil #\u202e"?' })), 'requests'),
  )
  await page.getByRole('region', { name: 'Context' }).getByText('"touch evil #‹U+202E›"').waitFor()
})

test('a refusal needs a reason, and each request keeps its own draft', async () => {
  await row(TIMEOUT).click()
  // Spaces alone do not count as a reason.
  await response().fill('   ')
  expect(await button('Reject').isDisabled()).toBe(true)
  await response().fill('No: they work long.')
  // The other request shows an empty field, and coming back finds the reason still there: the
  // rejection goes through without typing it again.
  await row(SCHEMAS).click()
  expect(await response().inputValue()).toBe('')
  await row(TIMEOUT).click()
  await button('Reject').click()
  await expect.poll(() => titlesIn('Resolved')).toContain(TIMEOUT)
  expect(await row(TIMEOUT).textContent()).toContain('rejected')
})

test('the search leaves the open request alone, and Escape leads back step by step', async () => {
  const search = page.getByRole('textbox', { name: 'Search input requests' })
  // Neither title contains "type of", so this hit comes from the details, and in spite of the
  // capitals.
  await search.fill('TYPE of')
  expect([...(await titlesIn('Needs your input')), ...(await titlesIn('Resolved'))]).toEqual([SCHEMAS])
  await search.fill('nothing')
  // One message for each of the two sections, while the open request keeps its field although its
  // row is filtered out.
  expect(await page.getByText('No matching requests').count()).toBe(2)
  expect(await response().count()).toBe(1)
  // The first Escape empties the search, the second closes the panel and gives the keyboard back
  // to its row, the third closes the dialog.
  await page.keyboard.press('Escape')
  expect(await titlesIn('Resolved')).toHaveLength(2)
  await row(TIMEOUT).click()
  await page.keyboard.press('Escape')
  expect(await response().count()).toBe(0)
  expect(await row(TIMEOUT).evaluate((one) => one === document.activeElement)).toBe(true)
  await page.keyboard.press('Escape')
  expect(await page.getByRole('dialog').count()).toBe(0)
})
