/*
 * Runs two real applications, a center and a second machine enrolled as the host "box", and
 * follows work between them while the test cuts and mends the line. Both tests first make one page
 * the center, then enrol the other machine, then write a canvas on which the agent "far" has that
 * host. From then on the center is driven through its page, while the truth on the other side is
 * read from the remote's own canvas, its processes and the log in its home. The factory must be
 * released from its pause before the agents do anything.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { agent, canvas, edge, inbox, note, queue } from '../shared/canvas/fixtures.ts'
import type { CanvasDoc } from '../shared/canvas/types.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { descendants, HomeWithAgents, idle, screen } from './harness/agents.ts'
import { becomeCenter, showAll, typeText, writeAside } from './harness/canvas.ts'
import { startTwoStations } from './harness/second-station.ts'

/**
 * Types only: the object lives in the page, so it can be used just inside functions handed to
 * page.evaluate. These cannot see the test's variables either, which is why ids and flags are
 * passed to them as arguments.
 */
declare const orlend: OrlendRendererApi

test('an agent of another machine works for the canvas, also when the line is cut', async () => {
  // Both homes are declared before the stations, since disposal goes in reverse: the applications
  // must have ended before the folders they run in are removed.
  using here = new HomeWithAgents()
  using there = new HomeWithAgents()
  const machine = ({ path }: HomeWithAgents) => ({
    home: path,
    env: { STAND_IN_LOG: join(path, 'log'), STAND_IN_FACTORY: '1', STAND_IN_WORK_MS: '5000' },
  })
  await using stations = await startTwoStations({ center: machine(here), remote: machine(there) })
  const { page } = stations.center
  await becomeCenter(page)
  await stations.enrol()
  await writeAside(page, plant(here.path, there.path))
  // One snapshot that a poll can compare as a whole. The canvas gives the ids and states; the
  // history of a task and the parts of an artifact take a further call for each item.
  const board = async () => {
    const { doc } = await page.evaluate(() => orlend.readCanvas('factory'))
    const tasks = tasksOf(doc)
    const whole = await Promise.all(
      tasks.map(({ id }) => page.evaluate((id) => orlend.workTask('factory', 'q', id), id)),
    )
    const shelf = doc.nodes.flatMap(({ devev }) => devev?.artifacts?.items ?? [])
    const results = await Promise.all(
      shelf.map(({ artifactId: id }) =>
        page.evaluate((id) => orlend.workArtifact('factory', 'shelf', id), id),
      ),
    )
    // The first entry of each history is left out, so that messages holds only what was added
    // after it.
    return {
      tasks: tasks.map(({ id, state }) => [id, state]),
      messages: whole.flatMap((task) => task!.history.slice(1).flatMap(({ parts }) => parts)),
      results: results.flatMap((result) => result!.parts),
    }
  }
  // The log has one JSON object per line and is matched as plain text, so the event must be
  // written without spaces, exactly as here. The count of lines tells how often an agent was
  // prompted.
  const promptsOf = ({ path }: HomeWithAgents, start: string) =>
    readFileSync(join(path, 'log'), 'utf8')
      .split('\n')
      .filter((line) => line.includes('"event":"prompt"') && line.includes(start))

  const pause = (paused: boolean) =>
    page.evaluate((paused) => orlend.factoryPauseSet('factory', { kind: 'canvas' }, paused), paused)
  // Types into the terminal in front, which must be that of "far" by then. The text is put between
  // double quotes in a command line, so it must contain none itself.
  const write = async (text: string) => {
    await idle(page)
    await typeText(page, `/run orlend msg send --target near --text "${text}"`)
    await page.keyboard.press('Enter')
  }

  // A refusal comes back as its message in place of the id, so the comparison below fails with the
  // reason in sight.
  const task = await page.evaluate(async () => {
    const created = await orlend.workTaskCreate('factory', 'q', 'make a chair')
    return created.ok ? created.data.id : created.message
  })
  await pause(false)
  await expect.poll(async () => (await board()).tasks).toEqual([[task, 'working']])
  await expect.poll(() => promptsOf(there, '[factory claim')).toHaveLength(1)
  const atWork = page.getByRole('group', { name: 'far' }).locator('[data-occupancy=working]')
  await atWork.waitFor()
  stations.server.line.cut()
  // The card stops showing the agent as working once the center cannot know it any more, although
  // the agent goes on.
  await atWork.waitFor({ state: 'detached' })
  // This asks the remote through the control socket in its own home, which does not go over the
  // cut line. The task is completed there while the center, checked next, still has it as working.
  await expect
    .poll(async () => tasksOf(await stations.remote.canvas()))
    .toMatchObject([{ state: 'completed' }])
  expect((await board()).tasks).toEqual([[task, 'working']])
  stations.server.line.mend()
  // It is looked for every half a minute, and takes up to a minute more to answer when it is busy.
  await expect.poll(board, { timeout: 120_000 }).toEqual({
    tasks: [[task, 'completed']],
    messages: [{ kind: 'text', text: '[factory mail from far] Nearly done.' }],
    results: [{ kind: 'text', text: 'make a chair' }],
  })
  // Still one claim: coming back into reach did not hand the same task to the agent a second time.
  expect(promptsOf(there, '[factory claim')).toHaveLength(1)

  // Its terminal is on the canvas like that of any other agent.
  await page.getByRole('group', { name: 'far' }).dblclick()
  await expect.poll(() => screen(page)).toContain('make a chair')
  const notice = page.getByText('This terminal cannot be reached')
  stations.server.line.cut()
  await notice.waitFor()
  // These keys must not turn up later. The idle() at the start of write() matches an empty prompt
  // only, so a "lost" that had reached the input line would make the test fail there.
  await page.keyboard.type('lost')
  await stations.mendLine()
  await notice.waitFor({ state: 'detached' })
  await write('It is done.')
  await expect.poll(() => promptsOf(here, '[factory mail from far] It is done.')).toHaveLength(1)

  // An answer reaches it, too.
  await page.evaluate(() => orlend.workTaskCreate('factory', 'q', 'need advice'))
  // The newest task stands last, as a pair of id and state; hence [0] and [1] below.
  const last = async () => (await board()).tasks.at(-1)!
  await expect.poll(async () => (await last())[1]).toBe('input-required')
  await page.evaluate(
    (id) => orlend.workTaskRespond('factory', 'q', id!, 'As you like.', 'working'),
    (await last())[0],
  )
  await expect.poll(async () => (await last())[1]).toBe('completed')
  // No poll is needed: the task could complete only after the answer had reached the agent, so its
  // prompt is in the log by now.
  expect(promptsOf(there, '[operator answer]')).toHaveLength(1)

  // A queue goes only when the other machine has canceled the task that its agent has.
  await page.evaluate(() => orlend.workTaskCreate('factory', 'q', 'ask whom nobody knows'))
  await expect.poll(async () => (await last())[1]).toBe('working')
  const end = () => page.evaluate(() => orlend.workEndTasks({ canvas: 'factory', nodeIds: ['q'] }))
  stations.server.line.cut()
  // Out of reach, the whole request is refused and the task stays as it was. That also makes it
  // harmless to call end() again and again in the poll after the line is mended.
  expect(await end()).toMatchObject({
    ok: false,
    message: expect.stringMatching(/^“box”.*Nothing was deleted/),
  })
  expect((await last())[1]).toBe('working')
  await stations.mendLine()
  await expect.poll(end).toEqual({ ok: true })
  // Checked once, without a poll: when the center says ok, the remote must have canceled already.
  expect(tasksOf(await stations.remote.canvas()).at(-1)).toMatchObject({ state: 'canceled' })

  // A pause is one for all machines.
  await pause(true)
  await page.evaluate(() => orlend.hostsTest('box'))
  await write('One more thing.')
  // The pause was set on the center's page, but the refusal is printed in the terminal of an agent
  // that runs on the other machine.
  await expect.poll(() => screen(page)).toContain('"error": "Paused"')
})

test('what is meant for a machine out of reach waits in sight, and arrives', async () => {
  using here = new HomeWithAgents()
  using there = new HomeWithAgents()
  await using stations = await startTwoStations({
    center: { home: here.path },
    remote: { home: there.path, env: { STAND_IN_LOG: join(there.path, 'log') } },
  })
  const { page } = stations.center
  await becomeCenter(page)
  await stations.enrol()
  const { nodes, edges } = plant(here.path, there.path)
  const box = { width: 260, height: 110 }
  const gates = queue('gates', [], { x: 800, ...box })
  // This is the queue "gates" with a host added, so it is kept on the other machine. The agent is
  // the card with the id "far", which comes from plant().
  const far = { ...gates, devev: { ...gates.devev, host: 'box' } }
  const asks = inbox('asks', [], { x: 800, y: 200, ...box })
  await writeAside(page, canvas([...nodes, far, asks], [...edges, edge('far', 'asks')]))
  await showAll(page)
  const card = (id: string) => page.locator(`[data-id=${id}]`)

  // It needs no second try: the view fills as soon as the agent runs.
  await card('far').dblclick()
  await page.getByText('This agent starts on Box by itself, as soon as its canvas plays.').waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)
  await page.evaluate(() => orlend.factoryPauseSet('factory', { kind: 'canvas' }, false))
  await idle(page)
  await typeText(page, '/run orlend escalate --target asks --brief "Which wood?"')
  await page.keyboard.press('Enter')
  // The exit code has to appear before the next empty prompt; without it, the prompt from before
  // the command could be taken for the end of it.
  await idle(page, 'Exit code 0')
  await page.getByRole('button', { name: 'Close', exact: true }).click()
  await card('asks').getByText('far on Box: Which wood?').waitFor()

  stations.server.line.cut()
  await card('far').getByText('out of reach').waitFor()
  // The queue lives on the machine that is now out of reach, so the center can only show the task
  // as waiting.
  await page.evaluate(() => orlend.workTaskCreate('factory', 'gates', 'Mend the gate'))
  await card('gates').getByText('waits for Box: Mend the gate').waitFor()
  await card('gates').dblclick()
  await page.getByText('0 in flight · kept on Box, out of reach').waitFor()
  await page.keyboard.press('Escape')
  await card('asks').dblclick()
  const answer = page.getByRole('textbox', { name: 'Your response' })
  await answer.fill('Oak.')
  await page.getByRole('button', { name: 'Send response' }).click()
  await page.getByText('Your answer is on its way to Box.').waitFor()
  // The answer stays readable but locked while it is on its way, so it cannot be changed after it
  // was sent.
  expect(await answer.inputValue()).toBe('Oak.')
  expect(await answer.isEditable()).toBe(false)
  // Nothing is left for the operator to do.
  await page.getByRole('list', { name: 'Held up' }).getByText('Which wood?').waitFor({ state: 'detached' })

  await stations.mendLine()
  await page.getByText('0 need you · 1 resolved').waitFor()
  await page.keyboard.press('Escape')
  await card('gates').getByText('waits for Box').waitFor({ state: 'detached' })
  await card('gates').getByText('Mend the gate').waitFor()
  // Proof from the far end: the answer stands in the log of the agent's own machine, not just as
  // resolved on the center.
  await expect.poll(() => readFileSync(join(there.path, 'log'), 'utf8')).toContain('Oak.')

  // Nobody could end the agent of a card that was deleted meanwhile.
  const programs = () => descendants(stations.remote).filter((line) => line.includes('agent.mjs claude'))
  // Without this the empty list at the end would prove nothing, as it would also be empty if the
  // filter matched no program at all.
  expect(programs()).toHaveLength(1)
  stations.server.line.cut()
  await card('far').getByText('out of reach').waitFor()
  // The new canvas has the inbox alone, so the agent's card goes while its machine cannot hear of
  // it. Its program has to end after the line is mended.
  await writeAside(page, canvas([asks]))
  await stations.mendLine()
  await expect.poll(programs).toEqual([])
})

/**
 * Goes through the nodes in canvas order; those without tasks add nothing. An empty canvas gives
 * an empty list.
 */
const tasksOf = ({ nodes }: CanvasDoc) => nodes.flatMap(({ devev }) => devev?.tasks?.items ?? [])

/** An agent on the other machine, with a queue, a shelf and a colleague on this one. */
function plant(here: string, there: string) {
  // The folder is the home on the machine that runs the agent: "here" for near, "there" for far.
  // The label equals the id, so a card can be found by either.
  const seat = (id: string, cwd: string) => {
    const launch = { kind: 'harness', argv: ['claude'], cwd } as const
    return { bindingId: `b-${id}`, harness: 'claude', label: id, launch } as const
  }
  // Only "far" is joined to the queue and the shelf, so the work cannot go to "near", which is
  // there to receive messages.
  return canvas(
    [
      queue('q'),
      note('shelf', { entity: { kind: 'artifacts' } }, { y: 150 }),
      agent('near', { terminal: seat('near', here) }, { x: 400, y: 200, width: 260, height: 110 }),
      agent('far', { host: 'box', terminal: seat('far', there) }, { x: 400, width: 260, height: 110 }),
    ],
    [edge('far', 'q'), edge('far', 'shelf'), edge('far', 'near', { ports: ['msg.send'] })],
  )
}
