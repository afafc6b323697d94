/*
 * Runs a center and a remote machine against each other over a line that can be slowed and cut,
 * and checks that both end with the same tasks and canvas edit. A second, parameterised test puts
 * extra output into the server's run script and expects the connection to back off, then recover.
 * Both begin with one enrolment helper, which binds the remote as a target and hands back a
 * connect function; the fleet starts only when a test calls that.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Effect, Layer } from 'effect'
import { expect, it, onTestFinished, vi } from 'vitest'
import { note } from '../../shared/canvas/fixtures.ts'
import type { Run } from '../base/subsystem.ts'
import { setHostsSnapshot } from '../hosts/routing-snapshot.ts'
import { Ssh } from '../ssh/ssh-service.ts'
import { SettingsLive } from '../state/settings-service.ts'
import { StateEngine } from '../state/state-engine.ts'
import { done, factory } from '../work/factory.fixture.ts'
import { randomFrom } from '../records/replication-simulation.fixture.ts'
import type { OpenStation } from './api/stations.fixture.ts'
import { startStationRemoteReportPump } from './control/report-pump.ts'
import { diagnostics, studio, twoMachines } from './peer/two-machines.fixture.ts'
import { startFleet } from './start-fleet.ts'
import type { FleetServices } from './start-fleet.ts'

const DELAY_MS = 200
const CUTS = 3
const LONGEST_PEACE_MS = 10_000

/** A Ruvoded Center with a Remote, before it connects to it. */
async function enrolled() {
  const machines = await twoMachines()
  const { center, remote, ssh, configure } = machines
  await configure()
  setHostsSnapshot([studio])
  onTestFinished(() => setHostsSnapshot([]))
  await center.run(center.targets.bind({ hostId: studio.id, stationInstallationId: remote.id }))
  // The fleet's operations need Ssh and settings as well. The settings are built on the center's
  // own state engine, so both work on the same state.
  const others = Layer.merge(
    Layer.succeed(Ssh)(ssh),
    Layer.provide(SettingsLive, Layer.succeed(StateEngine)(center.state)),
  )
  const run: Run<FleetServices> = (operation) => center.run(Effect.provide(operation, others))
  const connect = async () => {
    const { supervisor, stop } = await startFleet({ run, diagnostics })
    // The status is a function because it changes while the test runs: each poll has to read it
    // anew.
    return { stop, status: () => supervisor.statuses()[0] }
  }
  return { ...machines, connect }
}

it('two machines hold the same in the end, however often a slow line between them was cut', async () => {
  const { center, remote, control, line, connect } = await enrolled()
  line.slowDown(DELAY_MS)
  const pump = await startStationRemoteReportPump({ run: remote.run, control })
  const { status, stop } = await connect()
  await expect.poll(() => status()?.phase, { timeout: 180_000 }).toBe('ready')

  // The fixed seed repeats the same sequence of choices, though the number of rounds still depends
  // on the clock.
  const random = randomFrom(5)
  let made = 0
  const work = async () => {
    const text = `task ${++made}`
    await done(center.work.workTaskCreate('factory', random() < 0.5 ? 'todo' : 'far', text))
    await done(remote.work.workTaskCreate('factory', 'far', `${text} of the Remote`))
    if (random() < 0.1) {
      // About one round in ten rewrites the canvas with a single extra node, so a later edit
      // replaces the earlier one.
      const nodes = [...factory.nodes, note('edited', undefined, { text })]
      await center.run(center.canvases.write('factory', { ...factory, nodes }))
    }
  }
  for (let cut = 0; cut < CUTS; cut++) {
    const end = performance.now() + random() * LONGEST_PEACE_MS
    while (performance.now() < end) {
      await work()
      await sleep(100)
    }
    line.cut()
    // One round is made while the line is down, which leaves something to catch up on after the
    // mend.
    await work()
    line.mend()
  }

  const held = async ({ run, state, canvases }: OpenStation) => {
    const { nodes } = (await run(canvases.read('factory'))).doc
    return {
      tasks: await run(state.read('tasks', (db) => db.all(SELECT_TASKS, [remote.id]))),
      edited: nodes.find(({ id }) => id === 'edited'),
    }
  }
  await vi.waitFor(async () => expect(await held(remote)).toEqual(await held(center)), 120_000)
  // Two empty lists would be equal too. The remote creates one task a round, so asking for more
  // than `made` takes in tasks created at the center as well.
  expect((await held(center)).tasks.length).toBeGreaterThan(made)
  await pump.close()
  await stop()
})

it.each([
  ['with a greeting before each answer', 'echo Welcome'],
  ['with a word in front of its answer', 'printf Hi'],
  ['with words before those of its station', 'case $command in *station*) echo Welcome ;; esac'],
])('a machine that answers %s is connected once that has ended', async (_what, startFile) => {
  const { server, connect } = await enrolled()
  const shell = join(server.program, '../run')
  const silent = readFileSync(shell, 'utf8')
  // Only the first `exec ` is replaced, so the extra line runs before the program that the script
  // hands over to.
  writeFileSync(shell, silent.replace('exec ', `${startFile}\nexec `))
  const { status, stop } = await connect()
  onTestFinished(stop)
  await expect.poll(status).toMatchObject({ phase: 'backoff', away: {} })
  writeFileSync(shell, silent)
  await expect.poll(() => status()?.phase, { timeout: 25_000 }).toBe('ready')
})

/**
 * The fixed order lets the rows of both machines be compared as lists.
 */
const SELECT_TASKS = `SELECT node_id, task_id, state, actor_seat_id, fact_seq FROM work_tasks
  WHERE entity_home = ? ORDER BY task_id`
