/*
 * Drives the task board in a real browser by mouse and keyboard, and checks what an operator would
 * see or hear announced. The tests share one page, opened once; before each of them its storage is
 * cleared, it is reloaded and the board is opened again. Functions given to `evaluate` run inside
 * the page, where they can play an agent or make the work service fail. Changes arrive later than
 * the action that causes them, so many results are polled for.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { findBrowser } from '../../../platform/browser/find-browser.ts'
import type { Task } from '../../../shared/work/types.ts'
import { openDevPage } from '../../dev/open-page.ts'

/**
 * These names exist only inside the page and can be used only in functions passed to `evaluate`.
 */
declare const openWorkDetail: (nodeId: string) => void
declare const agentDoes: (edit: (tasks: readonly Task[]) => readonly Task[]) => void
declare const said: (role: 'agent', text: string) => Task['history'][number]
declare const state$: typeof import('../../app/state.ts').state$
/**
 * An entry under `work` makes the calls to the work service fail with its text until it is
 * cleared.
 */
declare const station: { readonly failures: Map<string, string> }

let page: Page
let errors: string[]
let close: () => Promise<void>

beforeAll(async () => {
  ;({ page, errors, close } = await openDevPage({ name: 'work', executablePath: findBrowser() }))
})
afterAll(() => close())
beforeEach(async () => {
  // The storage is cleared before the reload, so the page starts without what an earlier test left
  // in it.
  await page.evaluate(() => localStorage.clear())
  await page.reload()
  await page.locator('[data-id=tasks]').waitFor()
  await page.evaluate(() => openWorkDetail('tasks'))
  const dialog = page.getByRole('dialog', { name: 'Task flow' })
  // A panel that is still sliding in would give positions that are wrong a moment later, and the
  // mouse would miss its card.
  await dialog.evaluate((panel) => Promise.all(panel.getAnimations().map(({ finished }) => finished)))
  // Vitest runs a function returned from `beforeEach` after the test, so an error in the page
  // fails a test whose own checks all hold.
  return () => expect(errors).toEqual([])
})

/**
 * The exact name keeps "Create task" apart from "Create task in Queue".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
const item = (name: string) => page.getByRole('menuitem', { name, exact: true })
const lane = (name: string) => page.getByRole('region', { name, exact: true })
/**
 * Here the name may be a part: "Run the migration" finds "Run the migration on staging".
 */
const card = (title: string) => page.getByRole('listitem', { name: `Open details for ${title}` })
/**
 * The title is the `strong` text of a card, and the order of the result is the order in the lane.
 */
const cardsIn = (name: string) => lane(name).getByRole('listitem').locator('strong').allTextContents()
const alert = () => page.getByRole('alert').locator('p')
const announced = () => page.locator('[aria-live=polite]').textContent()

const CARTS = 'Port the cart totals to integer cents'
const REFUNDS = 'Choose the rounding rule for refunds'
const NOTES = 'Write the migration notes'

/**
 * The pointer has to travel after the press, or it would be a click. It goes 10 pixels right and 6
 * down in three steps.
 */
const pickUp = async (title: string) => {
  const { x, y } = (await card(title).boundingBox())!
  await page.mouse.move(x + 60, y + 14)
  await page.mouse.down()
  await page.mouse.move(x + 70, y + 20, { steps: 3 })
}
/**
 * Aims at the middle of the lane in several moves, as a hand would, and leaves the button pressed.
 */
const over = async (name: string) => {
  const { x, y, width, height } = (await lane(name).boundingBox())!
  await page.mouse.move(x + width / 2, y + height / 2, { steps: 5 })
}
/** An agent gives a task another state. */
const agentMoves = (id: string, state: Task['state']) =>
  page.evaluate(
    ([id, state]) => agentDoes((tasks) => tasks.map((task) => (task.id === id ? { ...task, state } : task))),
    [id, state] as const,
  )

// Covers the four ends of a drag: taken, refused by the service, stopped by the closed lane, and
// called off with Escape.
test('a dropped card goes to the lane, unless the work service refuses it', async () => {
  await pickUp(CARTS)
  await over('Needs input')
  expect(await announced()).toBe(`Picked up ${CARTS} from Working.`)
  await page.mouse.up()
  // The moved card stands above the one that was there already.
  await expect.poll(() => cardsIn('Needs input')).toEqual([CARTS, REFUNDS])
  expect(await announced()).toBe(`Moved ${CARTS} to Input needed.`)

  await pickUp(NOTES)
  await over('Working')
  await page.mouse.up()
  // The service's own words reach the operator, and the card is still in its old lane afterwards.
  await expect.poll(() => alert().textContent()).toBe('task "01K5A3" cannot go from submitted to working')
  expect(await announced()).toContain(`Could not move ${NOTES}. task "01K5A3"`)
  expect(await cardsIn('Queue')).toContain(NOTES)

  // A drop on the closed lane does not say which ending is meant, so the lane points to the menu
  // instead of moving the card.
  await pickUp(CARTS)
  await over('Closed')
  await lane('Closed').getByText('Use the task actions menu').waitFor()
  await page.mouse.up()
  await expect.poll(announced).toBe('Use the task actions menu to choose how this task should close.')

  await pickUp(CARTS)
  await over('Needs authorization')
  // This Escape belongs to the drag. The release after it must not drop the card, and the board
  // itself must still be open at the end.
  await page.keyboard.press('Escape')
  await page.mouse.up()
  await expect.poll(() => cardsIn('Needs input')).toContain(CARTS)
  expect(await page.getByRole('dialog').count()).toBe(1)
})

// One single move without steps, followed at once by the release, must still count as a drop.
test('a card can be thrown', async () => {
  const [from, to] = [(await card(CARTS).boundingBox())!, (await lane('Needs input').boundingBox())!]
  await page.mouse.move(from.x + 60, from.y + 14)
  await page.mouse.down()
  await page.mouse.move(to.x + 90, to.y + 400)
  await page.mouse.up()
  await expect.poll(() => cardsIn('Needs input')).toEqual([CARTS, REFUNDS])
  // No details panel is open, so the throw was not also taken as a click on the card.
  expect(await page.getByRole('complementary').count()).toBe(0)
})

test('an answer takes two keys and a sentence', async () => {
  // The card that waits for the operator has the focus.
  await page.keyboard.press('Enter')
  // Nothing is clicked: opening the card has put the keyboard into the response field.
  await page.keyboard.type('Half up, as the bank does.')
  await page.keyboard.press('Control+Enter')
  await expect.poll(() => cardsIn('Working')).toContain(REFUNDS)
  expect(await announced()).toBe(`Responded to ${REFUNDS} and returned it to Working.`)
  await field('Your response').waitFor({ state: 'detached' })
  // The sentence is seen exactly once: in the thread, and not left over in a field as well.
  expect(await page.getByText('Half up, as the bank does.').count()).toBe(1)
  // The next card that waits has the keyboard.
  await page.keyboard.press('Enter')
  await page.keyboard.type('Go on.')
  // The text landing in a field of another name shows that the focus went on to the next waiting
  // task.
  expect(await field('Decision note').inputValue()).toBe('Go on.')
})

test('a decision is refused or taken, and its note stays until then', async () => {
  await card('Run the migration').click()
  // The outer blanks are there on purpose: a refusal has to leave the text exactly as it was
  // typed.
  await field('Decision note').fill(' Not on a Friday. ')
  await page.evaluate(() => station.failures.set('work', 'the database is locked'))
  await button('Deny request').click()
  // The bare message of the database is shown as a sentence that tells the operator what is going
  // on.
  await expect.poll(() => alert().textContent()).toMatch(/^Another program is using the database/)
  expect(await field('Decision note').inputValue()).toBe(' Not on a Friday. ')

  // Looking something up elsewhere loses nothing.
  await card(CARTS).click()
  await field('Decision note').waitFor({ state: 'detached' })
  await card('Run the migration').click()
  await page.evaluate(() => station.failures.clear())
  await button('Deny request').click()
  await expect.poll(() => cardsIn('Closed')).toContain('Run the migration on staging')
  // A success also removes the alert of the attempt before.
  expect(await alert().count()).toBe(0)
})

// Follows one draft through a closed dialog and a refused call, up to the task that comes of it.
test('a task is made: what was typed outlasts a slip and a refusal', async () => {
  await button('New task').click()
  // Without a title there is nothing to create.
  expect(await button('Create task').isDisabled()).toBe(true)
  // Typed without a click, so the title field has to have the focus; the outer blanks are gone in
  // the announcement further down.
  await page.keyboard.type(' Translate the receipts ')
  await field('Description').fill('Into French.\n\nThen into Dutch.')
  await page.keyboard.press('Escape')
  // The dialog is opened by another button this time and still holds the title and description
  // from before the Escape.
  await button('Create task in Queue').click()
  await page.getByLabel('Task role').fill('writer')
  await page.evaluate(() => station.failures.set('work', 'only on the Ruvoded Center'))
  await button('Create task').click()
  const dialog = page.getByRole('dialog', { name: 'Create task' })
  // The refusal is looked for inside the dialog, where the operator is working.
  await expect.poll(() => dialog.getByRole('alert').locator('p').textContent()).toContain('Ruvoded Center')
  await page.evaluate(() => station.failures.clear())
  await button('Create task').click()
  await dialog.waitFor({ state: 'detached' })
  expect(await announced()).toBe('Created Translate the receipts in Queue.')
  expect((await cardsIn('Queue')).at(-1)).toBe('Translate the receipts')
  const panel = page.getByRole('complementary', { name: 'Details for Translate the receipts' })
  // The empty line between the paragraphs has survived as well.
  expect(await panel.textContent()).toContain('Into French.\n\nThen into Dutch.')

  // Also at the end of a long lane the new card is in sight.
  await page.evaluate(() =>
    agentDoes((all) => [
      ...all,
      ...Array.from({ length: 300 }, (_, index) => ({ ...all[2]!, id: `more-${index}` })),
    ]),
  )
  await button('New task').click()
  // Once a task has been created its draft is gone, so the next one starts empty.
  expect(await field('Title').last().inputValue()).toBe('')
  await page.keyboard.type('The last')
  await page.keyboard.press('Enter')
  // A card without a box counts as infinitely far down, so the poll goes on until it can be seen
  // near enough to the top.
  await expect
    .poll(async () => ((await card('The last').boundingBox()) ?? { y: Infinity }).y)
    .toBeLessThan(800)
})

test('the menu has everything that a drag can do, and is all keys', async () => {
  // Opens the menu, reads it and closes it again by keys alone, so the next call finds the board
  // as it was.
  const offers = async (title: string) => {
    await card(title).getByRole('button').press('Enter')
    const items = await page.getByRole('menuitem').allTextContents()
    await page.keyboard.press('Escape')
    return items
  }
  const ends = ['Complete task', 'Mark as failed', 'Reject task', 'Cancel task']
  // A queued task can be ended from here, but is offered no move to another lane.
  expect(await offers(NOTES)).toEqual(['Edit title', ...ends])
  expect(await offers(CARTS)).toEqual([
    'Edit title',
    'Move to Needs input',
    'Move to Needs authorization',
    ...ends,
  ])
  // A task that is closed already has no moves left, only its title.
  expect(await offers('Reproduce both')).toEqual(['Edit title'])
  // Each Escape so far has closed a menu and not the board.
  expect(await page.getByRole('dialog').count()).toBe(1)

  await card(CARTS).getByRole('button').press('Enter')
  // The focus starts on "Edit title", so one step down reaches "Move to Needs input".
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => cardsIn('Needs input')).toContain(CARTS)
  // The focus goes along with the card, and on to the one below.
  await page.keyboard.press('ArrowDown')
  // The moved card stands above the refunds card, so the arrow reaches that one and the space bar
  // opens it.
  await page.keyboard.press(' ')
  await page.getByRole('complementary', { name: `Details for ${REFUNDS}` }).waitFor()
})

test('a new title shows, and a closed task refuses it', async () => {
  // Uses the mouse to get to the field and the Enter key to save.
  const rename = async (title: string, text: string) => {
    await card(title).getByRole('button').click()
    await item('Edit title').click()
    await field('Task title').fill(text)
    await page.keyboard.press('Enter')
  }
  await rename(NOTES, 'Write the notes')
  await expect.poll(() => cardsIn('Queue')).toContain('Write the notes')
  await card('Write the notes').click()
  // The title in the panel is unchanged, so there is nothing to save.
  expect(await button('Save title').isDisabled()).toBe(true)

  await page.evaluate(() => station.failures.set('work', 'cannot re-describe'))
  // The refusal comes from the failure set just before. The field stays open with the new text, so
  // it can be tried again or copied.
  await rename('Reproduce both', 'Again')
  await expect.poll(() => alert().textContent()).toBe('cannot re-describe')
  expect(await field('Task title').inputValue()).toBe('Again')
})

// Walks through the moments in which a change by an agent could disturb the operator: a pointer
// over a lane, a title being edited, an answer being written and a card in the hand.
test('agents change nothing under a hand or in an open field', async () => {
  const place = async (title: string) => (await card(title).boundingBox())!
  // While the pointer moves over a lane its cards stay; all others follow at once.
  const before = await place('Update the currency')
  let steps = 0
  // Swings between two neighbouring pixels, 50 and 51 from the card's left edge, so the pointer
  // keeps moving without leaving the card.
  const moveOn = () => page.mouse.move(before.x + 50 + (steps++ % 2), before.y + 20)
  await moveOn()
  await moveOn()
  await agentMoves('01K5A1', 'completed')
  await moveOn()
  await agentMoves('01K5A3', 'canceled')
  // Each look also moves the pointer, which keeps the lane under it held while the change in
  // another lane comes through.
  await expect.poll(() => moveOn().then(() => cardsIn('Closed'))).toContain(NOTES)
  // A card has left this lane in the data, yet the one under the pointer has not shifted.
  expect(await place('Update the currency')).toEqual(before)
  // The pointer rests now, and the held lane catches up by itself.
  await expect.poll(() => cardsIn('Closed')).toContain(CARTS)

  // A card that is being renamed stays where it is written on.
  await card('Update the currency').getByRole('button').click()
  await item('Edit title').click()
  await field('Task title').fill('Update all ')
  await agentMoves('01K5A6', 'input-required')
  // The typing goes on after the agent's change, which shows that the field was not rebuilt and
  // kept its focus and caret.
  await page.keyboard.type('tables')
  expect(await field('Task title').inputValue()).toBe('Update all tables')
  // The task waits for input by now, but its card is still in the lane where it is being renamed.
  expect(await lane('Working').getByRole('listitem').count()).toBe(1)
  // Giving up the edit frees the card to go where its state belongs.
  await button('Keep current').click()
  await expect.poll(() => cardsIn('Needs input')).toContain('Update the currency table')
  await card('Update the currency').getByRole('button').click()
  await item('Edit title').click()
  // The field starts from the title of the task and not from the text that was given up.
  expect(await field('Task title').inputValue()).toBe('Update the currency table')
  await page.keyboard.press('Escape')

  // An answer can be written to its end, although the agent went on without it, and then reaches nobody.
  await card(REFUNDS).click()
  await page.keyboard.type('Half ')
  await agentMoves('01K5A2', 'completed')
  await page.keyboard.type('up')
  // Both halves are there although the task was completed between them.
  expect(await field('Your response').inputValue()).toBe('Half up')
  await page.getByText('The task has gone on without an answer').waitFor()
  expect(await button('Send input & resume').isDisabled()).toBe(true)

  // What was written for one question does not answer the next.
  await card('Run the migration').click()
  await page.keyboard.type('Yes, go on.')
  await page.evaluate(() => {
    // A second question joins the thread while the answer to the first is still in the field.
    const next = said('agent', 'Drop the orders table?')
    agentDoes((all) =>
      all.map((task) => (task.id === '01K5A5' ? { ...task, history: [...task.history, next] } : task)),
    )
  })
  await page.getByText('This has changed since you began to write.').waitFor()
  // The shortcut is held back just like the button, or the old answer would go to the new
  // question.
  await page.keyboard.press('Control+Enter')
  expect(await button('Authorize & resume').isDisabled()).toBe(true)
  // The operator confirms that the text is meant for the new question. The typing after it lands
  // at the end of the note, so the focus has gone back there.
  await button('Answer this').press('Enter')
  await page.keyboard.type(' Not that!')
  expect(await field('Decision note').inputValue()).toBe('Yes, go on. Not that!')
  expect(await button('Deny request').isEnabled()).toBe(true)

  // A card in the hand is dropped where the operator lets it go.
  await pickUp('Run the migration')
  // Another task changes while the card is in the air, which must not move the target or end the
  // drag.
  await agentMoves('01K5A4', 'canceled')
  await over('Working')
  await page.mouse.up()
  await expect.poll(() => cardsIn('Working')).toEqual(['Run the migration on staging'])
})

// The same rule holds across closing the board: the note is kept, but so is the knowledge of which
// question it was written for.
test('an answer that was not sent does not answer the next question', async () => {
  await card('Run the migration').click()
  await field('Decision note').fill('Yes, go ahead.')
  await button('Close task flow').click()
  await page.evaluate(() => {
    const next = said('agent', 'Drop the orders table?')
    agentDoes((all) =>
      all.map((task) => (task.id === '01K5A5' ? { ...task, history: [...task.history, next] } : task)),
    )
  })
  await page.evaluate(() => openWorkDetail('tasks'))
  await card('Run the migration').click()
  // The note is back, yet it cannot be sent until the operator confirms it.
  expect(await field('Decision note').inputValue()).toBe('Yes, go ahead.')
  await page.keyboard.press('Control+Enter')
  expect(await button('Authorize & resume').isDisabled()).toBe(true)
  await button('Answer this').click()
  expect(await button('Authorize & resume').isEnabled()).toBe(true)
})

test('what was said about a finished task is there when it is opened, and while it ends', async () => {
  const activity = page.getByRole('complementary').getByRole('listitem')
  // The card tells of an update before the task has been opened.
  expect(await card('Upgrade the payment client').textContent()).toContain('1 update')
  await card('Upgrade the payment client').click()
  await activity.getByText('The sandbox refuses the new key.').waitFor()

  await card(CARTS).click()
  // The task ends while its panel is open, and the messages shown in it have to stay, in their
  // order.
  await agentMoves('01K5A1', 'completed')
  await page.getByRole('complementary').getByText('Completed', { exact: true }).waitFor()
  expect(await activity.allTextContents()).toEqual([
    expect.stringContaining('Half of the tests pass.'),
    expect.stringContaining('All but the two failing orders add up.'),
  ])
})

test('no text of an agent holds up the board or runs', async () => {
  // One letter under 100,000 accents, a line of 200,000 signs without a place to break, and markup
  // that would change the page's title if it ran.
  const hostile = [
    'a' + '\u0301'.repeat(100_000),
    '='.repeat(200_000),
    '<img src=x onerror="document.title = 1">',
  ]
  // Each task gets these texts, so the cards in the lanes have to cope with them as well as the
  // panel.
  await page.evaluate((texts) => {
    const thread = texts.map((text) => said('agent', text))
    agentDoes((tasks) => tasks.map((task) => ({ ...task, history: [...task.history, ...thread] })))
  }, hostile)
  const start = Date.now()
  await card(REFUNDS).click()
  await field('Your response').waitFor()
  await page.getByRole('button', { name: 'Show more of it' }).first().waitFor()
  // The markup is readable as text, and the unchanged title below shows that its handler did not
  // run.
  expect(await page.getByRole('complementary').textContent()).toContain('<img src=x')
  expect(Date.now() - start).toBeLessThan(15_000)
  expect(await page.title()).toBe('work')
  const panel = page.getByRole('complementary')
  // Content wider than the panel would make its scroll width exceed its own width.
  expect(await panel.evaluate((one) => one.scrollWidth <= one.clientWidth)).toBe(true)
})

test('the search finds titles, words of the description, roles and workers', async () => {
  await button('Search tasks').click()
  // Gives the titles of the cards left across all lanes.
  const finds = async (query: string) => {
    await field('Search task titles and workers').fill(query)
    return page.getByRole('listitem').locator('strong').allTextContents()
  }
  // Capitals make no difference, and the first task is found although the word is not in its
  // title.
  expect(await finds('ROUNDING')).toEqual([CARTS, REFUNDS])
  expect(await finds('writer')).toEqual([NOTES])
  expect(await finds('reviewer')).toHaveLength(3)
  expect(await finds('nowhere')).toEqual([])
  expect(await lane('Queue').textContent()).toContain('No matching tasks')
  // Blanks alone do not filter, so all nine tasks are back.
  expect(await finds('  ')).toHaveLength(9)
  // With the focus in the search field Escape closes only the search; the one pressed after the
  // last click closes the whole board.
  await page.keyboard.press('Escape')
  expect(await field('Search task titles and workers').count()).toBe(0)
  await button('Hide closed tasks').click()
  expect(await lane('Closed').count()).toBe(0)
  await page.keyboard.press('Escape')
  expect(await page.getByRole('dialog').count()).toBe(0)
})

test('a board whose machine has left the fleet offers no new task', async () => {
  await page.evaluate(() => {
    const { doc, docVersion } = state$.getState()
    // Assigns every node to a machine that the fleet does not have.
    const nodes = doc.nodes.map((node) => ({ ...node, devev: { ...node.devev, host: 'attic' } }))
    state$.setState({ doc: { ...doc, nodes }, docVersion: docVersion + 1 })
  })
  const why = 'New tasks cannot be written here: attic, which keeps them, is not in your fleet.'
  await page.getByText(why).waitFor()
  // The pattern looks for any way to create a task, in the header as well as in a lane.
  expect(await page.getByRole('button', { name: /new task|create/i }).count()).toBe(0)
  // What it has left open can still be settled.
  expect(await page.getByRole('button', { name: /actions for/i }).count()).toBeGreaterThan(0)
})

// Turns the station into a Remote while the board is open, so the board has to follow without
// being opened again.
test('the board of a Remote offers nothing that is refused there, and says where it can be done', async () => {
  await page.evaluate(() => {
    const { settings } = state$.getState()
    state$.setState({
      settings: { ...settings, station: { ...settings.station, role: 'remote', hostId: 'box' } },
    })
  })
  const board = page.getByRole('dialog', { name: 'Task flow' })
  await board.getByText('Tasks are written, moved and answered on the Ruvoded Center.').waitFor()
  // Only what its own agents do there is known to it.
  await board.getByText('all of it is seen on the Ruvoded Center').waitFor()
  // A count would mislead where only a part of the work is known, so the header shows none.
  expect(await board.textContent()).not.toContain('in flight')
  await card(REFUNDS).click()
  await board.getByText('Answer on the Ruvoded Center.').waitFor()
  await board.getByText('Which one do refunds follow?').last().waitFor()
  const offers = board.getByRole('button', { name: /new task|create|actions for|send|save/i })
  expect(await offers.count()).toBe(0)
  // Fields that can only be read may stay; any field that takes text would promise something that
  // is refused.
  expect(await board.locator('textarea, input:not([readonly])').count()).toBe(0)
})
