/*
 * Plays both sides of the work lists: the operator clicks in the window, and the agent calls the
 * `orlend` tool from its own seat. `agent` leaves each command as a numbered script in a folder,
 * where a shell loop started in that seat runs it and stores the output. The setup runs once, ties
 * one agent to three lists and starts the loop. The tests then share home, application and page,
 * and meet what earlier ones left on the canvas.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { edge, note } from '../shared/canvas/fixtures.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { addAgent, HomeWithAgents, idle } from './harness/agents.ts'
import { type RunningApplication, startApplication, until } from './harness/application.ts'
import { becomeCenter, drag, showAll, spotOf, typeText, writeAside } from './harness/canvas.ts'
import { forAllTests } from './harness/for-all-tests.ts'

declare const orlend: OrlendRendererApi

// The operator in the window, and an agent at the other side of each list.
let home: HomeWithAgents
let app: RunningApplication
let page: Page

/** Runs in the seat of the agent and does what it finds in a folder, so that the window is free for the operator. */
const WORKER = `cd "$HOME/orders" && while sleep 0.1; do
  for order in *.sh; do
    [ -f "$order" ] && sh "$order" > "$order.out" 2>&1
    [ -f "$order" ] && mv "$order" "$order.done"
  done
done`

/**
 * Counts on through all tests, so no order can find the `.done` file of an earlier one.
 */
let orders = 0
/** The agent calls its tool. */
const agent = async (line: string): Promise<any> => {
  const file = join(home.path, 'orders', `${++orders}.sh`)
  // Written first under a name that the loop's `*.sh` does not match. The rename then shows the
  // finished script at once, so a half-written one is never run.
  writeFileSync(`${file}.new`, `orlend ${line}\n`)
  renameSync(`${file}.new`, file)
  // The loop renames an order only after its script has ended, so once `1.sh.done` exists,
  // `1.sh.out` is complete.
  await until(
    () => existsSync(`${file}.done`),
    () => `"${line}" never ended`,
  )
  // Errors go to the same file as the output, so anything that is not pure JSON makes the call
  // throw here.
  return JSON.parse(readFileSync(`${file}.out`, 'utf8'))
}

forAllTests(async (things) => {
  home = things.use(new HomeWithAgents())
  app = things.use(await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } }))
  page = app.page
  await page.setViewportSize({ width: 1320, height: 900 })
  await becomeCenter(page)
  await addAgent(page, 'Claude Code', 'opus', 'high')
  await idle(page)
  // Has to exist before the loop starts, because its `cd` would fail otherwise and the `while`
  // after it would never run.
  mkdirSync(join(home.path, 'orders'))
  writeFileSync(join(home.path, 'worker.sh'), WORKER)
  await typeText(page, '/run sh ~/worker.sh')
  await page.keyboard.press('Enter')
  // Closes the view of the terminal only. The loop goes on in the seat and serves all tests.
  await page.getByRole('button', { name: 'Close', exact: true }).click()
  // The stored canvas must hold the agent before its node is read below, or `nodes[0]` would be
  // undefined.
  await expect.poll(async () => (await app.canvas()).nodes).toHaveLength(1)

  const doc = await app.canvas()
  const { id } = doc.nodes[0]!
  // Pairs the id of each list's node with the kind of entity that it stands for.
  const sinks = Object.entries({ todo: 'task', ask: 'requests', results: 'artifacts' })
  // Keeps the agent's node and sets the lists in a row at x 0, 320 and 640, which leaves 40
  // between cards that are 280 wide. Each gets an edge from the agent.
  await writeAside(page, {
    nodes: [
      ...doc.nodes,
      ...sinks.map(([name, kind], index) =>
        note(name, { entity: { kind } }, { x: 320 * index, y: 300, width: 280, height: 120 }),
      ),
    ],
    edges: sinks.map(([name]) => edge(id, name)),
  })
  // Shows the canvas anew on every attempt, since the written nodes reach the page only after a
  // moment.
  await until(
    async () => {
      await showAll(page)
      return sinkCard('results').isVisible()
    },
    () => 'the canvas never came into view',
  )
})

/**
 * These are functions because `page` is still unset when the file loads and gets its value in the
 * setup.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
const lane = (name: string) => page.getByRole('region', { name, exact: true })
const card = (title: string) => page.getByRole('listitem', { name: `Open details for ${title}` })
const sinkCard = (id: string) => page.locator(`.react-flow__node[data-id="${id}"]`)
const open = async (sink: string) => {
  await sinkCard(sink).dblclick()
  await page.getByRole('dialog').waitFor()
}
/** Without it agents may do nothing. */
const play = () => page.evaluate(() => orlend.factoryPauseSet('factory', { kind: 'canvas' }, false))

beforeEach(async () => {
  // The page is shared, and a test may end with dialogs open, also one above another. Escape is
  // pressed until none is left.
  while ((await page.getByRole('dialog').count()) > 0) await page.keyboard.press('Escape')
})

test('a task goes from the operator to an agent, back with a question, and to its end', async () => {
  await open('todo')
  await button('Create the first task').click()
  // Typed without choosing a field, so this also needs the title to have the focus when the form
  // opens.
  await typeText(page, 'Port the totals')
  await field('Description').fill('To integer cents.')
  await button('Create task').click()
  await page.getByRole('complementary', { name: 'Details for Port the totals' }).waitFor()

  // Only an agent can take a task.
  await drag(page, await spotOf(card('Port the totals'), 0.5, 0.2), await spotOf(lane('Working')))
  // The refusal names both states, the one the task is in and the one it was dragged to. The count
  // after it shows that the task has stayed in the queue.
  await expect.poll(() => page.getByRole('alert').textContent()).toMatch(/submitted.*working/)
  expect(await lane('Queue').getByRole('listitem').count()).toBe(1)
  await button('Dismiss').click()

  // Only now, because with a playing factory the agent might have taken the task before the
  // operator tried to drag it.
  await play()
  const { items } = await agent('tasks list --target todo')
  const task = `--target todo --task ${items[0].id}`
  // The factory may have been quicker, and given it to the only agent that there is.
  await agent(`tasks claim ${task}`)
  await lane('Working').getByText('Claude Code').waitFor()
  await agent(`tasks update ${task} --state input-required --note "Which cents?"`)
  await lane('Needs input').getByText('Which cents?').waitFor()

  await card('Port the totals').press('Enter')
  await typeText(page, 'Euro cents.')
  await page.keyboard.press('Control+Enter')
  await lane('Working').getByRole('listitem').waitFor()
  // Closes the circle: what the operator answered in the window is read by the agent with its
  // tool.
  expect(JSON.stringify(await agent(`msg list ${task}`))).toContain('Euro cents.')

  await agent(`tasks update ${task} --state completed --note "Merged."`)
  await lane('Closed').getByText('Completed', { exact: true }).waitFor()
  await page.getByRole('complementary').getByText('Merged.').waitFor()
  // The task is closed by now, so the new title is refused with an alert that names the state
  // `completed`.
  await field('Title').fill('Port all totals')
  await button('Save title').click()
  await expect.poll(() => page.getByRole('alert').textContent()).toContain('completed')
})

test('a request that stops an agent is answered, another one is refused', async () => {
  // Repeated here so that this test does not rely on the one before it.
  await play()
  const { request } = await agent('escalate --target ask --brief "How long?" --reason "It matters."')
  // While the escalation is open, even reading the tasks is refused. After the answer below, the
  // same agent can use its tool again.
  expect(await agent('tasks list --target todo')).toMatchObject({ error: 'Blocked' })
  // Keeps only the match that is on screen, as Playwright would fail if the text were found more
  // than once.
  await sinkCard('ask').getByText('1 pending').filter({ visible: true }).waitFor()
  await open('ask')
  await page.getByRole('region', { name: 'Context' }).getByText('It matters.').waitFor()
  await typeText(page, 'A page.')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('region', { name: 'Resolved' }).getByText('How long?').waitFor()
  expect(JSON.stringify(await agent(`msg list --target ask --task ${request.id}`))).toContain('A page.')

  // The dialog is still open from the answer before, so the new request has to appear in it
  // without a reload.
  await agent('request create --target ask --brief "May I have root?"')
  await page.getByRole('dialog').getByRole('button', { name: 'May I have root?' }).click()
  await field('Your response').fill('No.')
  await button('Reject').click()
  await page.getByRole('region', { name: 'Resolved' }).getByText('rejected').waitFor()
})

test('a result is listed as soon as it is handed in, and can be saved', async () => {
  await open('results')
  await page.getByText('No artifacts published yet').waitFor()
  writeFileSync(join(home.path, 'report.bin'), 'bytes')
  // The shell in the seat resolves `~` to the home folder, where the test has just put the file.
  await agent('artifact publish --target results --name Report --text Done --file ~/report.bin')
  await page.getByRole('dialog').getByRole('button', { name: 'Report' }).click()
  await page.getByRole('complementary').getByText('Done', { exact: true }).waitFor()
  // The content of the file is the word `bytes` as well, so the digit in the pattern makes sure
  // that the size was found, which is 5 here.
  expect(await page.getByRole('complementary').getByText('bytes').textContent()).toMatch(/\d bytes/)
  expect(app.complaints()).toBe('')
})
