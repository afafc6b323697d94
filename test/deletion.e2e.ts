/*
 * Checks that programs end together with their cards, and only after the operator has agreed.
 * Cards are deleted directly, by undoing their creation and along with their canvas; a card marked
 * `detach` lets its program run on. Answers to the dialogs are laid ready beforehand, and the
 * questions are read back from a file. One application serves all tests in order, so a later test
 * starts with the cards and programs that an earlier one left.
 */
import { existsSync, readFileSync } from 'node:fs'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { addAgent, descendants, HomeWithAgents, screen } from './harness/agents.ts'
import { type RunningApplication, startApplication } from './harness/application.ts'
import { becomeCenter, showAll, takesInput, typeText, writeAside } from './harness/canvas.ts'
import { forAllTests } from './harness/for-all-tests.ts'

let home: HomeWithAgents
let app: RunningApplication
let page: Page

const CANCEL = 0
const OK = 1

forAllTests(async (things) => {
  home = things.use(new HomeWithAgents())
  app = things.use(await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } }))
  page = app.page
  await becomeCenter(page)
})

const button = (name: string) => page.getByRole('button', { name, exact: true })
/** Not the short calls with which the application asks a tool what it has. */
const agents = () =>
  descendants(app).filter((line) => /agent\.mjs(?! codex debug| hermes (profile|version))/.test(line))
/**
 * The file holds one question to a line, as JSON. Before the first question there is no file,
 * which counts as none asked.
 */
const questions = () => {
  const asked = `${home.dialogs}.asked`
  return existsSync(asked) ? readFileSync(asked, 'utf8').trim().split('\n') : []
}
/** What the operator is asked before his answer counts. */
async function asked(answer: number, act: () => Promise<unknown>): Promise<string> {
  // The answer must lie ready before `act`, which may raise the dialog at once.
  home.answerDialogs(answer)
  // Earlier questions stay in the file, so a new one shows as one line more: with 2 lines before,
  // the poll waits for 3 and the last line is read.
  const before = questions().length
  await act()
  await expect.poll(() => questions().length).toBe(before + 1)
  await takesInput(page)
  const { message, detail } = JSON.parse(questions().at(-1)!).options
  return `${message} ${detail}`
}
/** Leaves the terminal beside the canvas. */
const addRunning = async (...names: [string, ...string[]]) => {
  // Counted relative to what runs already, since an earlier test may have left a program behind.
  const count = agents().length
  const card = await addAgent(page, ...names)
  await expect.poll(() => agents().length).toBe(count + 1)
  await button('Pin').click()
  return card
}
/**
 * Returns the action instead of carrying it out, so that `asked` can prepare the answer and count
 * the questions first.
 */
const remove = (card: Locator) => async () => {
  await showAll(page)
  await card.click()
  await page.keyboard.press('Delete')
}
const panes = () => page.locator('[data-pane]').count()
const stored = async (name?: string) => (await app.canvas(name)).nodes.length

test('a program ends with its card, and not before the operator agrees', async () => {
  const card = await addRunning('Claude Code', 'opus', 'high')
  const question = 'Delete this node? “Claude Code · opus · high”.\n1 running program will be stopped.'
  // The second question, equal to the first, shows that the refusal changed nothing: the card is
  // still there and still has 1 running program.
  expect(await asked(CANCEL, remove(card))).toBe(question)
  expect(await asked(OK, remove(card))).toBe(question)
  await card.waitFor({ state: 'detached' })
  await expect.poll(agents).toEqual([])
  await expect.poll(panes).toBe(0)

  // The card comes back without its program, which can be started again.
  await page.keyboard.press('Control+z')
  await card.dblclick()
  await expect.poll(() => screen(page)).toContain('❯')
  expect(agents()).toHaveLength(1)
  await button('Close').click()
  // Taking back that it was made deletes it as well.
  expect(await asked(CANCEL, () => page.keyboard.press('Control+z'))).toBe(question)
  expect(await asked(OK, () => page.keyboard.press('Control+z'))).toBe(question)
  await card.waitFor({ state: 'detached' })
  await expect.poll(agents).toEqual([])
})

test('a program runs on when its card says so', async () => {
  const grok = await addRunning('Grok', 'grok-4', 'low')
  const codex = await addRunning('Codex', 'gpt-small')
  // Both cards must be stored before the document is read, because it is written back as a whole
  // and a card not yet in it would be missing.
  await expect.poll(() => stored()).toBe(2)
  const doc = await app.canvas()
  const nodes = doc.nodes.map((node) => {
    const { terminal } = node.devev!
    if (terminal?.harness !== 'grok') return node
    // Only the Grok card is told to let its program go on. The new text beside it gives the page
    // something visible to wait for.
    const staying = { ...terminal, onDelete: 'detach' as const }
    return { ...node, text: 'Grok stays', devev: { ...node.devev, terminal: staying } }
  })
  await writeAside(page, { ...doc, nodes })
  await page.getByRole('group', { name: 'Grok stays' }).waitFor()

  const both = async () => {
    await showAll(page)
    await grok.click()
    // Control adds this card to the selection, so that one Delete covers both and raises a single
    // question.
    await codex.click({ modifiers: ['Control'] })
    await page.keyboard.press('Delete')
  }
  expect(await asked(OK, both)).toBe(
    'Delete 2 nodes? “Grok stays”, “Codex · gpt-small”.\n1 running program will be stopped.\n1 program keeps running.',
  )
  await expect.poll(() => stored()).toBe(0)
  // Codex has ended with its card, while Grok runs on although no card is left.
  await expect.poll(() => agents().length).toBe(1)
  // It belongs to its card again.
  await page.keyboard.press('Control+z')
  expect(await asked(OK, remove(grok))).toBe('Delete this node? “Grok stays”. 1 program keeps running.')
})

test('the programs of a canvas end with it', async () => {
  await button('New canvas').click()
  await typeText(page, 'night-shift')
  await page.keyboard.press('Enter')
  await page.getByText('empty canvas').waitFor()

  // The Grok program from the test before may still run, so the count has to come back to this
  // number and not to zero.
  const before = agents().length
  await addRunning('Claude Code', 'opus', 'high')
  await addRunning('Codex', 'gpt-small')
  await button('Delete canvas').click()
  await page.getByText('2 running programs will be stopped.').waitFor()
  // This question appears in the page itself and needs no answer laid ready. The exact match keeps
  // the button apart from “Delete canvas”.
  await button('delete').click()
  await expect.poll(() => agents().length).toBe(before)
  await expect.poll(panes).toBe(0)
})

test('a page that dies right after the yes leaves no program without its card', async () => {
  // Cards and programs are compared as a pair. Starting from [1, 1], the new agent makes it [2,
  // 2]; a result of [1, 2] would be a program that lost its card.
  const before = [await stored(), agents().length]
  const card = await addRunning('Claude Code', 'opus', 'high')
  // The card has to be stored first. Otherwise its absence at the end could just mean that it had
  // never been written.
  await expect.poll(() => stored()).toBe(before[0]! + 1)
  await asked(OK, remove(card))
  await card.waitFor({ state: 'detached' })
  await app.killPage()
  // The helpers read `page` when they are called, so this one assignment points them all to the
  // new page.
  page = await app.connect()
  await expect.poll(async () => [await stored(), agents().length]).toEqual(before)
})
