import { expect, test } from 'vitest'
import { addAgent, commandsOf, HomeWithAgents, screen } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter, drag, rest, spotOf, typeText } from './harness/canvas.ts'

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
