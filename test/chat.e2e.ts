import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { descendants, HomeWithAgents } from './harness/agents.ts'
import { type RunningApplication, startApplication } from './harness/application.ts'
import { becomeCenter, writeAside } from './harness/canvas.ts'

const home = new HomeWithAgents()
let app: RunningApplication
let page: Page

beforeAll(async () => {
  app = await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } })
  page = app.page
  await becomeCenter(page)
})
afterAll(async () => {
  await app.stop()
  home[Symbol.dispose]()
})

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = () => page.getByRole('textbox', { name: 'Message' })
const transcript = () => page.getByRole('log')
const agents = () => descendants(app).filter((line) => line.endsWith(' acp'))
const say = async (text: string) => {
  await field().fill(text)
  await page.keyboard.press('Control+Enter')
}

test('an operator talks to an agent, answers it, changes its model, loses it and goes on', async () => {
  const scout = {
    id: 'scout',
    type: 'text' as const,
    text: 'Scout',
    x: 0,
    y: 0,
    width: 220,
    height: 120,
    devev: { entity: { kind: 'agent' as const, name: 'local:default' } },
  }
  await writeAside(page, { nodes: [scout], edges: [] })
  const card = page.getByRole('group', { name: 'Scout' })
  await card.click()
  await button('Open chat').click()
  await button('attach').click()

  await say('hello')
  await transcript().getByText('model-x heard: hello').waitFor()
  await say('/ask deploy the shop')
  await button('Allow once').click()
  await transcript().getByText('Allowed: deploy the shop').waitFor()
  await say('/ask drop the database')
  await page.locator('button:enabled', { hasText: 'Deny' }).click()
  await transcript().getByText('Denied: drop the database').waitFor()

  await button('Model').click()
  await page.getByRole('option', { name: 'Model Y, the quick one' }).click()
  await button('Model').getByText('Model Y').waitFor()
  await say('and now?')
  await transcript().getByText('model-y heard: and now?').waitFor()

  // The agent is busy: what it cannot take now stays with the operator.
  await say('/late 1000')
  await say('not yet')
  await transcript().getByText('turn in flight').waitFor()
  expect(await field().inputValue()).toBe('not yet')
  await transcript().getByText('Sorry, that took a while.').waitFor()

  await say('/die 3')
  await page.getByText('ACP session closed.').waitFor()
  expect(agents()).toEqual([])
  await button('reconnect').click()
  await transcript().getByText('I was about to say').waitFor()
  await transcript().getByText('agent process exited (code 3)').waitFor()
  await say('go on')
  await transcript().getByText('heard: go on').waitFor()

  // Closing the view leaves the agent alone; deleting its card ends it.
  await button('Close ACP chat').click()
  expect(agents()).toHaveLength(1)
  home.answerDialogs(1)
  await card.click()
  await page.keyboard.press('Delete')
  await card.waitFor({ state: 'detached' })
  expect(agents()).toEqual([])
  expect(app.complaints()).toBe('')
})
