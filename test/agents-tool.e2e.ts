/*
 * Takes one agent through a whole piece of work with the `orlend` commands: it finds and claims a
 * task, writes to a colleague, asks the operator, publishes a result and completes the task. The
 * test plays the operator through the page's `orlend` interface, while the agent's screen and the
 * colleague's log show what reached them. The canvas with its sinks is written first, since the
 * task is filed in one of them.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { edge, note } from '../shared/canvas/fixtures.ts'
import type { CanvasDoc } from '../shared/canvas/types.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { addAgent, commandsOf, HomeWithAgents, screen } from './harness/agents.ts'
import { startApplication, until } from './harness/application.ts'
import { becomeCenter, writeAside } from './harness/canvas.ts'

declare const orlend: OrlendRendererApi

test('an agent finds its work, writes to a colleague, asks the operator and hands in a result', async () => {
  using home = new HomeWithAgents()
  const log = join(home.path, 'agents.log')
  const env = { ORLEND_DIALOGS: home.dialogs, STAND_IN_LOG: log }
  await using app = await startApplication({ home: home.path, env })
  const { page } = app
  await becomeCenter(page)
  const colleague = await addAgent(page, 'Codex', 'gpt-small')
  await expect.poll(() => screen(page)).toContain('›')
  await page.getByRole('button', { name: 'Close', exact: true }).click()
  await addAgent(page, 'Claude Code', 'opus', 'high')
  await expect.poll(() => screen(page)).toContain('❯')
  await colleague.waitFor()
  await expect.poll(async () => (await app.canvas()).nodes).toHaveLength(2)

  const doc = await app.canvas()
  // Relies on the order in which the agents were added: the colleague comes first. Both have to be
  // stored by now, or `me` would be undefined.
  const [other, me] = doc.nodes.map(({ id }) => id) as [string, string]
  await writeAside(page, withSinks(doc, me, other))
  const task = await page.evaluate(async () => {
    await orlend.factoryPauseSet('factory', { kind: 'canvas' }, false)
    const result = await orlend.workTaskCreate('factory', 'todo', 'Write a report', {})
    // On failure the message takes the place of the id, so the comparison with the listed task
    // fails and shows the reason.
    return result.ok ? result.data.id : result.message
  })

  const run = commandsOf(app)
  expect(await run('orlend onboard')).toMatchObject({ node: { id: me } })
  expect(await run('orlend tasks list --target todo')).toMatchObject({ items: [{ id: task }] })
  expect(await run(`orlend tasks claim --target todo --task ${task}`)).toMatchObject({ state: 'working' })
  // The factory tells every agent of the task that it has, also one that took it by itself.
  await expect.poll(() => screen(page)).toMatch(/Done: \[factory claim\][^●]*❯ *\n[^●]*$/)
  const letter = `orlend msg send --target ${other} --text "Are you there?"`
  expect(await run(letter)).toMatchObject({ disposition: 'applied' })
  // The colleague's terminal is closed, so its log is read instead of the screen.
  await until(
    () => readFileSync(log, 'utf8').includes(`[factory mail from ${me}] Are you there?"`),
    () => 'The colleague never got the message',
  )

  const { request } = await run('orlend escalate --target ask --brief "How long?"')
  // While the question is open, even a look at the task list is refused. The agent gets on with
  // its task only after the operator's answer below.
  expect(await run('orlend tasks list --target todo')).toMatchObject({ error: 'Blocked' })
  await page.evaluate(
    (id) => orlend.workRequestResolve('factory', 'ask', id, 'A page.', 'completed'),
    request.id,
  )
  // It is typed to the agent, and must not come between the keys of the next command.
  await expect.poll(() => screen(page)).toMatch(/Done: \[operator answer\][^●]*❯ *\n[^●]*$/)
  expect(JSON.stringify(await run(`orlend msg list --target ask --task ${request.id}`))).toContain('A page.')

  await run(`orlend artifact publish --target results --text Done --task ${task} --queue todo`)
  expect(await run(`orlend tasks update --target todo --task ${task} --state completed`)).toMatchObject({
    state: 'completed',
  })
  expect(app.complaints()).toBe('')
})

/**
 * A queue, a place for questions and one for results, all joined to the agent, and its colleague. The roles keep the
 * factory from giving the task away before the agent asks for it.
 */
function withSinks(doc: CanvasDoc, me: string, other: string): CanvasDoc {
  const sinks = Object.entries({ todo: 'task', ask: 'requests', results: 'artifacts' })
  return {
    ...doc,
    nodes: [
      ...doc.nodes.map((node) => ({ ...node, devev: { ...node.devev, workRole: 'writer' } })),
      ...sinks.map(([id, kind], index) =>
        note(id, { entity: { kind }, workRole: 'reader' }, { x: 200 * index, y: 900 }),
      ),
    ],
    edges: [...sinks.map(([id]) => edge(me, id)), edge(me, other, { ports: ['msg.send'] })],
  }
}
