/*
 * Lets agents work through queues and checks that no task is left open, shared or repeated. The
 * first test runs a small day through the same harness as the benchmark. The second takes a queue
 * away from an agent at work and expects it to turn to the other one.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { edge, queue } from '../shared/canvas/fixtures.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { HomeWithAgents } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter, showAll, writeAside } from './harness/canvas.ts'
import { liveThrough, plant } from './harness/factory-day.ts'

declare const orlend: OrlendRendererApi

test('a day in small ends with every task done, by one agent, who was told once', async () => {
  const seed = Date.now() % 1_000_000
  // The seed comes from the clock, so this line is the only place to learn which day has failed.
  console.log(`seed ${seed}`)
  const day = { agents: 4, tasks: 20, pageKills: 1, kills: 1, patienceMs: 240_000 }
  expect(await liveThrough({ seed, ...day })).toMatchObject({ open: [], shared: [], repeated: [] })
})

test('an agent that loses its queue in the middle of a task gets other work', async () => {
  using home = new HomeWithAgents()
  const env = { ORLEND_DIALOGS: home.dialogs, STAND_IN_FACTORY: '1', STAND_IN_WORK_MS: '200' }
  await using app = await startApplication({ home: home.path, env })
  const { page } = app
  await becomeCenter(page)
  const { nodes, edges } = plant(1, home.path)
  const old = queue('old', [], { y: 400 })
  // Joins a second queue to the agent, beside the one that `plant` laid out.
  await writeAside(page, { nodes: [...nodes, old], edges: [...edges, edge('a0', 'old')] })
  const add = (queue: string, brief: string) =>
    page.evaluate(([queue, brief]) => orlend.workTaskCreate('factory', queue!, brief!), [queue, brief])
  const states = async (queue: string) =>
    (await app.canvas()).nodes.find(({ id }) => id === queue)?.devev?.tasks?.items.map(({ state }) => state)

  // Stand-ins report to their own queue only.
  await add('old', 'do what nobody ever hears of')
  // At this point `old` holds the only task, so the agent has to begin there. `q` gets its task
  // only when that one is in work.
  await page.evaluate(() => orlend.factoryPauseSet('factory', { kind: 'canvas' }, false))
  await expect.poll(() => states('old')).toEqual(['working'])
  await add('q', 'do something else')
  home.answerDialogs(1)
  await showAll(page)
  await page.locator('[data-id="old"]').click()
  await page.keyboard.press('Delete')
  // Completion here shows that the agent was set free; still bound to the canceled task, it could
  // not have taken this one.
  await expect.poll(() => states('q')).toEqual(['completed'])
  // With the card gone `find` gives undefined, and the optional chain carries that through.
  await expect.poll(() => states('old')).toBeUndefined()
  const [question] = readFileSync(`${home.dialogs}.asked`, 'utf8').split('\n')
  expect(JSON.parse(question!).options).toMatchObject({
    message: 'Delete this node?',
    detail:
      '“tasks”.\n1 task in work will be canceled: “do what nobody ever hears of”.\nConnected edges (1) will also be removed.',
  })
})
