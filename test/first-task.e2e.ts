import { expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { addAgent, commandsOf, HomeWithAgents, screen } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter, drag, rest, spotOf, typeText } from './harness/canvas.ts'

declare const orlend: OrlendRendererApi

test('whoever does what the canvas says has a task done by an agent', async () => {
  using home = new HomeWithAgents()
  await using app = await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } })
  const { page } = app
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const next = (step: RegExp) => page.getByRole('status').filter({ hasText: step }).waitFor()

  await becomeCenter(page)
  await next(/Add an agent, and tasks for it/)
  const agent = await addAgent(page, 'Claude Code', 'opus')
  await expect.poll(() => screen(page)).toContain('❯')
  await button('Close').click()

  await next(/Add tasks/)
  await button('Add canvas item').click()
  await button('Add tasks').click()
  const queue = page.getByRole('group', { name: 'tasks', exact: true })

  await next(/Connect agent and tasks/)
  await rest(page)
  await queue.hover()
  await drag(page, await spotOf(queue, 0), await spotOf(agent))

  await next(/Double-click the tasks card/)
  await queue.dblclick()
  await button('Create the first task').click()
  await typeText(page, 'Write a haiku')
  await page.keyboard.press('Enter')
  await page.getByText('The factory is paused').waitFor()
  await button('Close task flow').click()

  await next(/1 task waits: press “paused”/)
  await button('Play factory').click()
  await page.getByRole('dialog').getByRole('button', { name: 'play' }).click()
  await page.getByText('1 in flight').waitFor()

  await agent.dblclick()
  await expect.poll(() => screen(page)).toMatch(/● Done: \[factory claim\]/)
  const { id, devev } = (await app.canvas()).nodes.find((node) => node.devev?.tasks)!
  const [task] = devev!.tasks!.items
  await commandsOf(app)(`orlend tasks update --target ${id} --task ${task!.id} --state completed`)
  await button('Close').click()
  await page.getByText('1 of 1 completed').waitFor()
})

test('a factory is set up and a question answered by keyboard alone', async () => {
  using home = new HomeWithAgents()
  await using app = await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } })
  const { page } = app
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  // `and` narrows the match to the element that has the focus, so waiting for it proves where the
  // next key will land and not merely that the element exists.
  const focused = (name: string | RegExp, role: 'button' | 'group' | 'menuitem' = 'button') =>
    page.getByRole(role, { name }).and(page.locator(':focus'))
  const add = async (kind: string) => {
    await tabTo(page, 'Add canvas item')
    await press('Enter')
    await typeText(page, kind)
    await press('Enter')
  }
  const leaveTerminal = async () => {
    // Waits for the prompt first, so that the keys do not reach a terminal that is still starting.
    await expect.poll(() => screen(page)).toContain('❯')
    await press('Control+F6', 'Enter')
    // While the terminal input exists it could swallow the keys of the next step, so its removal
    // is awaited.
    await page.getByRole('textbox', { name: 'Terminal input' }).waitFor({ state: 'detached' })
  }
  const search = async (name: string, title: RegExp) => {
    await press('/')
    await typeText(page, name)
    await press('Enter')
    await focused(title, 'group').waitFor()
  }
  const connectWith = async (name: string) => {
    await tabTo(page, 'Use default accent')
    await press('Tab')
    // Tab enters the row of controls and the arrow keys move within it. The loop steps right until
    // Connect has the focus, however many controls come before it.
    while ((await focused('Connect').count()) === 0) await press('ArrowRight')
    await press('Enter')
    await typeText(page, name)
    await press('Enter')
    // The focus has to come back to the agent's card when the connection is made.
    await focused(/^Claude Code/, 'group').waitFor()
  }

  await focused('Set up as Ruvoded Center').waitFor()
  await press('Enter')
  await page.getByRole('button', { name: 'Set up as Ruvoded Center' }).waitFor({ state: 'detached' })
  await add('claude')
  await focused(/^Choose Claude Code/).waitFor()
  await page.getByRole('menuitem', { name: 'opus', exact: true }).waitFor()
  // Into the choices: the host, then the model.
  await press('Enter')
  await focused(/./, 'menuitem').waitFor()
  await press('Enter', 'Enter')
  await leaveTerminal()
  await add('tasks')
  await focused('tasks', 'group').waitFor()
  await add('requests')
  await focused('requests', 'group').waitFor()
  // A card that was just added has the focus, so the agent is searched for before connecting. Two
  // rounds give the two edges awaited below.
  for (const kind of ['tasks', 'requests']) {
    await search('claude', /^Claude Code/)
    await connectWith(kind)
  }
  await expect.poll(async () => (await app.canvas()).edges).toHaveLength(2)

  await search('claude', /^Claude Code/)
  await press('Enter')
  const inbox = (await app.canvas()).nodes.find(({ devev }) => devev?.entity?.kind === 'requests')!
  await page.evaluate(() => orlend.factoryPauseSet('factory', { kind: 'canvas' }, false))
  // Puts the question by command, as an agent would, and names the requests card by its id from
  // the stored canvas.
  await commandsOf(app)(`orlend escalate --target ${inbox.id} --brief "Red or blue?"`)
  await press('Control+F6', 'Enter')
  await page.getByText('1 needs you').waitFor()
  // Space leads to the card that waits for the operator, as the focus on `requests` then shows.
  await press('Space')
  await focused('requests', 'group').waitFor()
  await press('Enter')
  await typeText(page, 'Red.')
  await press('Control+Enter')
  await page.getByText('0 need you · 1 resolved').waitFor()
})

/**
 * Presses Tab until the labelled element has the focus. It looks before each press, so an element
 * that already has the focus costs none. After sixty presses it throws with the name of the goal,
 * which tells more than a test that runs out of time.
 */
async function tabTo(page: Page, name: string): Promise<void> {
  const goal = page.getByLabel(name, { exact: true }).and(page.locator(':focus'))
  for (let stops = 0; stops < 60; stops++) {
    if ((await goal.count()) > 0) return
    await page.keyboard.press('Tab')
  }
  throw new Error(`Tab never reaches "${name}"`)
}
