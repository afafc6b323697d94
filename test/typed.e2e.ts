/*
 * Types into each kind of editor in turn, kills the application without saving, and expects the
 * text to be there after a new start. All rounds share one home folder and one canvas, which is
 * written once at the beginning. Each round opens its editor twice by the same steps, before the
 * kill and after the restart, so those steps must work from the bare canvas both times. A further
 * editor needs only an entry in `EDITORS`, and a node if none of the present ones fits.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { agent, edge, note } from '../shared/canvas/fixtures.ts'
import type { GroupNode } from '../shared/canvas/types.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { HomeWithAgents } from './harness/agents.ts'
import { kill, startApplication, until } from './harness/application.ts'
import { becomeCenter, pause, showAll, writeAside } from './harness/canvas.ts'

declare const orlend: OrlendRendererApi

const size = { width: 260, height: 120 }
const YARD: GroupNode = { id: 'yard', type: 'group', label: 'Yard', x: 0, y: 300, width: 560, height: 200 }
const worker = {
  host: 'local',
  terminal: { bindingId: 'seat', harness: 'claude', launch: { kind: 'harness', argv: ['claude'] } },
} as const
/**
 * The two note editors have a note each, and the agent that holds the task is not the one in the
 * chat, so those drafts cannot be mistaken for each other.
 */
const CANVAS = {
  nodes: [
    YARD,
    note('small', undefined, size),
    note('large', undefined, { x: 300, ...size }),
    note('todo', { entity: { kind: 'task' } }, { x: 600, ...size }),
    agent('worker', worker, { x: 900, ...size }),
    agent('default', {}, { x: 900, y: 300, ...size, text: 'Scout' }),
  ],
  edges: [edge('worker', 'todo')],
}

/** The agent has a question. */
async function ask(page: Page): Promise<void> {
  // The steps build on each other: creating the task yields the id, `worker` claims it, and only
  // then is it moved to `input-required` with the question. The `answer` editor depends on this
  // state.
  const answers = await page.evaluate(async () => {
    const made = await orlend.workTaskCreate('factory', 'todo', 'Tidy up', { title: 'Tidy up' })
    const id = (made as unknown as { data: { id: string } }).data.id
    const claimed = await orlend.workTaskClaim('factory', 'todo', id, 'worker')
    return [claimed, await orlend.workTaskTransition('factory', 'todo', id, 'input-required', 'Which room?')]
  })
  expect(answers).toMatchObject([{ ok: true }, { ok: true }])
}

const card = (page: Page, id: string) => page.locator(`.react-flow__node[data-id="${id}"]`)
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const fieldOf = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
/**
 * Clicks near the upper left corner, 60 to the right and 8 down, instead of in the middle, where
 * Playwright would click by itself.
 */
const select = (page: Page, id: string) => card(page, id).click({ position: { x: 60, y: 8 } })
/** The canvas comes a moment after the page. */
const comeIntoView = async (page: Page) => {
  // `showAll` is repeated with every attempt, because a call made before the nodes are there
  // cannot bring them into view.
  await until(
    async () => {
      await showAll(page)
      return card(page, 'worker').isVisible()
    },
    () => 'the canvas never came into view',
  )
}
const openRegion = async (page: Page) => {
  await select(page, 'yard')
  await button(page, 'Open fields').click()
}

interface Editor {
  /**
   * Leads from the bare canvas to the open editor.
   */
  readonly open: (page: Page) => Promise<void>
  /**
   * The accessible name of the text box, which has to match in full.
   */
  readonly field: string
}

/**
 * The keys become part of what is typed, such as `typed in card`, so a draft that turned up in the
 * wrong editor would be noticed.
 */
const EDITORS: Record<string, Editor> = {
  card: {
    open: async (page) => {
      await select(page, 'small')
      await card(page, 'small').getByRole('button').last().press('Enter')
    },
    field: 'Edit note',
  },
  'large editor': {
    open: async (page) => {
      await select(page, 'large')
      await button(page, 'Expand note editor').click()
    },
    field: 'Note markdown',
  },
  region: {
    open: async (page) => {
      await select(page, 'yard')
      await button(page, 'Edit region').click()
    },
    field: 'Edit region label',
  },
  field: { open: openRegion, field: 'Region pulse briefing' },
  label: {
    open: async (page) => {
      // `force` skips Playwright's checks, among them whether something else would receive the
      // click at that point.
      await page.locator('g.react-flow__edge').click({ force: true })
      await button(page, 'Open fields').click()
    },
    field: 'Edit edge label',
  },
  task: {
    open: async (page) => {
      await card(page, 'todo').dblclick()
      await button(page, 'New task').click()
    },
    field: 'Description',
  },
  answer: {
    open: async (page) => {
      await card(page, 'todo').dblclick()
      // Opens the task that `ask` has left waiting for an answer.
      await page.getByRole('listitem', { name: 'Open details for Tidy up' }).press('Enter')
    },
    field: 'Your response',
  },
  chat: {
    open: async (page) => {
      await select(page, 'default')
      await button(page, 'Open chat').click()
      await button(page, 'attach').click()
    },
    field: 'Message',
  },
}

test('what stood in an editor for a second is there again when everything was killed', async () => {
  using home = new HomeWithAgents()
  const start = async () => {
    const app = await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } })
    await app.page.setViewportSize({ width: 1320, height: 900 })
    return app
  }
  let app = await start()
  await using stack = new AsyncDisposableStack()
  // The function reads `app` only when the test ends, so it disposes of the latest application. A
  // plain `await using` would stay tied to the first one and forbid the new assignment in the
  // loop.
  stack.defer(() => app[Symbol.asyncDispose]())
  await becomeCenter(app.page)
  await writeAside(app.page, CANVAS)
  await comeIntoView(app.page)
  await ask(app.page)

  for (const [name, { open, field }] of Object.entries(EDITORS)) {
    const text = `typed in ${name}`
    await open(app.page)
    await fieldOf(app.page, field).fill(text)
    // The draft has this second to be stored; after it nothing gets another chance.
    await pause(app.page, 1000)
    // `parseInt` reads the leading digits of a line and stops at the first other character, so
    // `4321 name` gives the process id 4321.
    for (const line of app.processes()) kill(Number.parseInt(line))
    // The old application has to be gone before the next one opens the same home folder.
    await app.exited

    app = await start()
    await comeIntoView(app.page)
    await open(app.page)
    // Polled, because the stored text may appear a moment after the editor does.
    await expect.poll(() => fieldOf(app.page, field).inputValue()).toBe(text)
    // Field, panel and dialog.
    for (const _ of [1, 2, 3]) await app.page.keyboard.press('Escape')
  }
})
