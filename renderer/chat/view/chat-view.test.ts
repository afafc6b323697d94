/*
 * Tests the chat in a real browser, since scrolling, selection, focus and pointer need a real
 * layout. One page serves all the tests: before each it is loaded anew, the chat is opened and
 * attached, and a long talk is played into it. The tests then feed in events through functions of
 * the page and look at what the operator would see. After each test the list of page errors has to
 * be empty.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { findBrowser } from '../../../platform/browser/find-browser.ts'
import { openDevPage } from '../../dev/open-page.ts'

/**
 * These exist in the browser's page, so they can be called only inside page.evaluate. Its
 * callbacks run over there and see no variables of the test; whatever they need is passed as an
 * argument.
 */
declare const openChat: () => void
declare const closeChat: () => void
declare const talkOn: (count: number) => void
declare const chunk: (text: string) => void
declare const say: (kind: string, payload: unknown) => void

let page: Page
let errors: string[]
let close: () => Promise<void>

beforeAll(async () => {
  ;({ page, errors, close } = await openDevPage({ name: 'chat', executablePath: findBrowser() }))
})
afterAll(() => close())
beforeEach(async () => {
  await page.reload()
  await page.getByText('saved').waitFor()
  await page.evaluate(() => openChat())
  await page.getByRole('button', { name: 'attach' }).click()
  await field().waitFor()
  await page.evaluate(() => talkOn(400))
  // Waits for a step near the end, since the list opens there.
  await transcript().getByText('step 396 done').waitFor()
  // Vitest runs a function returned from beforeEach after the test, so an error in the page fails
  // the test during which it came up.
  return () => expect(errors).toEqual([])
})

/**
 * Functions, because page is set only once beforeAll has run.
 */
const field = () => page.getByRole('textbox', { name: 'Message' })
const transcript = () => page.getByRole('log')
const markLatest = () =>
  transcript()
    .locator('article')
    .last()
    .evaluate((item) => getSelection()!.selectAllChildren(item.lastElementChild!))
/**
 * The pixels left below the visible part: 0 means that the list stands at its end. Rounded, as
 * scrollTop may be a fraction.
 */
const belowView = () =>
  transcript().evaluate((list) => Math.round(list.scrollHeight - list.scrollTop - list.clientHeight))

test('text stays marked while more of it arrives, and is copied as it came', async () => {
  const text = Array.from({ length: 300 }, (_, at) => `line ${at}${at % 9 === 0 ? '\n' : ''}`).join('\n')
  await page.evaluate((first) => chunk(first), text.slice(0, 1000))
  await transcript().getByText('line 20').waitFor()
  await markLatest()
  const marked = () => page.evaluate(() => String(getSelection()))
  expect(await marked()).toBe(text.slice(0, 1000))
  // Pieces of one to seven characters; [^] matches line breaks as well, which a dot would leave
  // out.
  await page.evaluate(
    (pieces) => pieces.forEach((piece) => chunk(piece)),
    text.slice(1000).match(/[^]{1,7}/g)!,
  )
  await transcript().getByText('line 299').waitFor()
  // The selection may grow with the text, but it has to begin at the same place and lose nothing
  // of the first 1000 characters.
  expect(text.startsWith(await marked())).toBe(true)
  expect((await marked()).length).toBeGreaterThanOrEqual(1000)
  await markLatest()
  expect(await marked()).toBe(text)
})

test('the list follows the agent until the operator reads further up', async () => {
  await expect.poll(belowView).toBe(0)
  await page.evaluate(() => chunk('more\n'.repeat(50)))
  await transcript().getByText('more').waitFor()
  await expect.poll(belowView).toBe(0)

  // The wheel acts on whatever is under the pointer, so the pointer goes there first.
  await transcript().hover()
  await page.mouse.wheel(0, -2000)
  await expect.poll(belowView).toBeGreaterThan(1000)
  // The wheel goes on for a moment.
  await page.waitForTimeout(500)
  const top = await transcript().evaluate((list) => list.scrollTop)
  await page.evaluate(() => say('status', { text: 'unseen' }))
  // A row below the view may not be drawn at all, so there is nothing to wait for but time.
  await page.waitForTimeout(300)
  expect(await transcript().evaluate((list) => list.scrollTop)).toBe(top)

  // Far more than there is to scroll; the browser stops at the end.
  await page.mouse.wheel(0, 100_000)
  await expect.poll(belowView).toBe(0)
  await page.evaluate(() => say('status', { text: 'seen again' }))
  await transcript().getByText('seen again').waitFor()
  await expect.poll(belowView).toBe(0)
})

test.each([
  ['the End key', () => page.keyboard.press('End')],
  ['the scroll bar', () => transcript().evaluate((list) => void (list.scrollTop = list.scrollHeight))],
])('%s leads from the beginning of a long conversation to its end, where the list follows', async (_, go) => {
  await transcript().evaluate((list) => void (list.scrollTop = 0))
  await transcript().getByText('Answer 0').waitFor()
  // The End key goes to the element that has the focus.
  await transcript().focus()
  await go()
  // A fixed wait and not a poll: the list has to rest at its end, not merely pass it.
  await page.waitForTimeout(500)
  expect(await belowView()).toBe(0)
})

test('the list follows an agent that talks without end, and says that there was more', async () => {
  // Looked for in all that the agent says, it would take half a minute to find.
  const more = transcript().locator('p', { hasText: 'There was more before this.' })
  expect(await more.count()).toBe(0)
  // 30 rounds of 6000 lines with 10 characters each make 1.8 million characters, enough for the
  // beginning to be dropped.
  for (let part = 0; part < 30; part++) {
    await page.evaluate((text) => chunk(text), 'on and on\n'.repeat(6000))
    await page.waitForTimeout(20)
  }
  await page.evaluate(() => chunk('the end'))
  // The note stands at the top while the view is at the bottom, so it is only expected to exist,
  // not to be in view.
  await more.waitFor({ state: 'attached' })
  await expect.poll(belowView).toBeLessThan(2)
  expect(await transcript().evaluate((list) => list.textContent.slice(-7))).toBe('the end')
})

test('a tool and a question may have the same id', async () => {
  // The reducer uses both ids as item ids, so the transcript now holds two items with the id '5'.
  // Told apart by id alone they would clash.
  await page.evaluate(() => {
    say('tool_call', { toolCallId: '5', title: 'Look' })
    say('permission_request', { requestId: '5', title: 'May I?', options: [{ optionId: 'deny' }] })
  })
  // The option has no name, so its button can only be labelled from its id; Playwright ignores
  // case here.
  await page.getByRole('button', { name: 'Deny' }).last().click()
  await page.evaluate(() => say('status', { text: 'went on' }))
  const latest = page.getByLabel('ACP session context').getByRole('listitem')
  await latest.first().getByText('went on').waitFor()
  // React may double or drop children that share a key, hence the count.
  expect(await latest.count()).toBe(4)
})

test('a long question is answered where it ends, and the Tab key stays with it', async () => {
  // 80 lines of title and 300 of changes, so that the question does not fit into the view as a
  // whole.
  await page.evaluate(() => {
    const newText = Array.from({ length: 300 }, (_, at) => `line ${at}`).join('\n')
    const title = Array.from({ length: 80 }, (_, at) => `echo ${at}`).join('\n')
    const toolCall = { title, content: [{ type: 'diff', path: '/a.ts', oldText: '', newText }] }
    say('permission_request', {
      requestId: 'long',
      toolCall,
      options: [{ optionId: 'allow', name: 'Allow' }],
    })
  })
  const allow = page.getByRole('button', { name: 'Allow' }).last()
  await allow.waitFor()
  await expect.poll(belowView).toBe(0)
  const [button, list] = await Promise.all([allow.boundingBox(), transcript().boundingBox()])
  // The lower edge of the button has to lie above the lower edge of the list.
  expect(button!.y + button!.height).toBeLessThan(list!.y + list!.height)

  const isInChat = () => page.evaluate(`document.activeElement.closest('[role=dialog]') !== null`)
  await page.getByRole('button', { name: 'Model' }).focus()
  // Two steps back and three forward make one forward, from the model menu to the pin button. The
  // focus has to be inside the dialog after each of them.
  for (const key of ['Shift+Tab', 'Shift+Tab', 'Tab', 'Tab', 'Tab']) {
    await page.keyboard.press(key)
    expect(await isInChat()).toBe(true)
  }
  expect(await page.evaluate('document.activeElement.ariaLabel')).toBe('Pin ACP chat')
})

test.each([
  ['long names', 960, 680, ['Go on. '.repeat(50), 'Go on. '.repeat(50)]],
  [
    'a window at 200 %',
    660,
    450,
    ['Yes', 'No, and say what to do', `Yes, and for ${'all '.repeat(15)}of them`],
  ],
])('what is asked stands beside its answers, with many changes and %s', async (_, width, height, names) => {
  // The page is shared and a reload keeps the window's size, so it is put back even when the test
  // fails.
  onTestFinished(() => page.setViewportSize({ width: 1320, height: 900 }))
  await page.evaluate((names) => {
    const newText = 'const a = 1\n'.repeat(20)
    const changes = Array.from({ length: 30 }, (__, at) => ({ type: 'diff', path: `/${at}.ts`, newText }))
    const description = 'Build it anew'
    const content = [...changes, { type: 'content', content: { type: 'text', text: description } }]
    // 300 times 11 characters: the command is more than 3300 characters long, and thirty changes
    // come with it.
    const rawInput = { command: `rm -rf build; ${'echo done; '.repeat(300)}`, description }
    const kinds = ['allow_once', 'reject_once', 'allow_always']
    const options = names.map((name, at) => ({ optionId: name, name, kind: kinds[at] }))
    say('permission_request', {
      requestId: 'much',
      toolCall: { title: 'Terminal', rawInput, content },
      options,
    })
  }, names)
  const card = page.getByRole('region', { name: 'Permission' }).last()
  const areSeen = () =>
    card.evaluate((element) => {
      const view = element.closest('[role=log]')!.getBoundingClientRect()
      const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
      // The loop needs no body: it stops at the first text with 'rm -rf', which is then the
      // walker's current node.
      while (texts.nextNode() && !texts.currentNode.nodeValue!.includes('rm -rf'));
      const command = document.createRange()
      // A new range sits at the start of the document, so moving its start further on takes its
      // end along. It is left collapsed where the command begins, and only that place has to be in
      // view, along with all the buttons.
      command.setStart(texts.currentNode, texts.currentNode.nodeValue!.indexOf('rm -rf'))
      const boxes = [...element.querySelectorAll('button')].map((button) => button.getBoundingClientRect())
      return [command.getClientRects()[0]!, ...boxes].every(
        ({ top, bottom }) => top >= view.top && bottom <= view.bottom,
      )
    })
  await expect.poll(areSeen).toBe(true)
  await page.setViewportSize({ width, height })
  await expect.poll(areSeen).toBe(true)
})

test('before a yes the whole of what will run can be read, as it is', async () => {
  await page.evaluate(() => {
    const lines = Array.from({ length: 50 }, (_, at) => `echo ${at}`)
    // U+202E makes the characters after it run from right to left, so a command or a path could
    // read differently from what it is. It has to be spelled out in both.
    const title = lines.with(30, 'touch evil #\u202e').join('\n')
    const newText = `${'x'.repeat(70_000)}end`
    const content = [{ type: 'diff', path: '/txt.\u202ehs', newText }]
    say('permission_request', { requestId: 'long', toolCall: { title, content } })
  })
  const card = page.getByRole('region', { name: 'Permission' }).last()
  await card.getByText('/txt.‹U+202E›hs').waitFor()
  expect(await card.getByText('touch evil').isVisible()).toBe(false)
  // 50 lines less 38 leave 12 in view at first; the changed line is among the hidden ones.
  await card.getByText('38 more lines').click()
  await card.getByText('touch evil #‹U+202E›').waitFor()
  await card.getByText('more characters').click()
  // 'xend' is where the 70,000 characters stop, so finding it proves that nothing is cut off any
  // more.
  expect((await card.textContent())!.includes('xend')).toBe(true)
  const scrolled = await card
    .locator('*')
    .evaluateAll((parts) => parts.filter((part) => getComputedStyle(part).overflowY === 'auto'))
  // No part of the card may scroll by itself; all of it moves with the transcript.
  expect(scrolled).toEqual([])
})

test('a click that meets a question which has just come under the pointer does not answer it', async () => {
  const ask = (requestId: string) =>
    page.evaluate((id) => {
      const options = [{ optionId: 'allow', name: 'Allow' }]
      say('permission_request', { requestId: id, toolCall: { title: `Question ${id}` }, options })
    }, requestId)
  const allow = page.getByRole('button', { name: 'Allow' }).last()
  await ask('1')
  await expect.poll(belowView).toBe(0)
  await allow.hover()
  // The second question pushes the first one up, and its button comes to lie under the resting
  // pointer.
  await ask('2')
  await page.getByText('Question 2').waitFor()
  // Raw presses, because a locator's click would first move the pointer and so not stand for a
  // hand that was already on its way.
  await page.mouse.down()
  await page.mouse.up()
  // Still enabled means not answered.
  expect(await allow.isEnabled()).toBe(true)
  // After half a second the same press, at the same place, does count.
  await page.waitForTimeout(500)
  await page.mouse.down()
  await page.mouse.up()
  await expect.poll(() => allow.isEnabled()).toBe(false)
})

test('what was typed outlasts the view, the session and the page', async () => {
  await field().fill('half a thought')
  await page.evaluate(() => closeChat())
  await field().waitFor({ state: 'detached' })
  await page.evaluate(() => openChat())
  expect(await field().inputValue()).toBe('half a thought')
  // Puts the caret at the end, where the rest of the sentence belongs.
  await field().press('End')
  await page.evaluate(() => say('status', { status: 'closed' }))
  // From here on the test types without touching the field, so the text arrives only if the field
  // has kept the focus.
  await page.getByRole('button', { name: 'reconnect' }).waitFor()
  // Whoever is writing notices nothing, and the canvas takes none of it for its keys.
  await page.keyboard.type(' and 2 more')
  await page.getByRole('button', { name: 'reconnect' }).click()
  // The transcript is drawn only while the agent is live, so its return shows that the chat is
  // attached again.
  await transcript().waitFor()
  expect(await field().inputValue()).toBe('half a thought and 2 more')
  await page.reload()
  await page.evaluate(() => openChat())
  await page.getByRole('button', { name: 'attach' }).click()
  expect(await field().inputValue()).toBe('half a thought and 2 more')
})
