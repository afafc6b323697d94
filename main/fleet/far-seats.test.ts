/*
 * Runs a Ruvoded Center and a Remote against each other and watches what `farSeats` tells about
 * the Remote's agents. States forced in the Remote's `SeatStateRuntime` go through the report
 * pump, the control server, a forwarded socket and the fleet. Since all of that is asynchronous,
 * the tests poll for what they expect. `connectPair` has to set the hosts snapshot before the
 * fleet starts, and undoes its set-up once a test is over.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { connect } from 'node:net'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { Effect, Layer } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import { agent, canvas } from '../../shared/canvas/fixtures.ts'
import { startSshServer } from '../../test/harness/ssh-server.ts'
import { farSeats } from '../harness/far-seats.ts'
import { SeatStateRuntime } from '../harness/seat-state-runtime.ts'
import { setHostsSnapshot } from '../hosts/routing-snapshot.ts'
import { Ssh } from '../ssh/ssh-service.ts'
import type { SshTransport } from '../ssh/ssh-transport.ts'
import { SettingsLive } from '../state/settings-service.ts'
import { StateEngine } from '../state/state-engine.ts'
import { factory } from '../work/factory.fixture.ts'
import { openPair } from './api/stations.fixture.ts'
import { startStationControlServer, streamsOf } from './control/control-server.ts'
import { startStationRemoteReportPump } from './control/report-pump.ts'
import { diagnostics, studio } from './peer/two-machines.fixture.ts'
import { startFleet } from './start-fleet.ts'

/** A Ruvoded Center and a Remote with everything between them but the relay. */
async function connectPair(seats: SeatStateRuntime) {
  const { center, remote } = await openPair()
  const home = mkdtempSync('/tmp/of-')
  const machine = await startSshServer({ home })
  // The way in from the Ruvoded Center's side: connections to it are forwarded to the control
  // socket in the Remote's home.
  const door = await machine.forward(join(home, '.orlend/station/control.sock'))
  const readiness = () => ({ database: true, workControl: true, simulation: true })
  const control = await startStationControlServer({ home, diagnostics, run: remote.run, readiness })
  const reports: object[] = []
  // Notes each report before passing it on, so that a test can count them and look at their
  // contents without changing the exchange.
  const report: typeof control.report = (request) => {
    reports.push(request)
    return control.report(request)
  }
  // A short interval, so that the signs of life without news arrive within the time for which a
  // test polls.
  const pump = await startStationRemoteReportPump({
    run: remote.run,
    control: { ...control, report },
    seats,
    proofOfLifeMs: 300,
  })
  // Replaced at each connection, so `cut` hits the line in use even after the fleet has connected
  // again.
  let line: Socket | undefined
  const ssh = {
    run: async () => ({ stdout: 'Linux\n', stderr: '' }),
    connectWithExitObservation: async (_program, use) => {
      line = connect(door)
      await once(line, 'connect')
      return use(streamsOf(line) as never)
    },
  } as Pick<SshTransport, 'run' | 'connectWithExitObservation'> as SshTransport
  setHostsSnapshot([studio])
  const others = Layer.merge(
    Layer.succeed(Ssh)(ssh),
    Layer.provide(SettingsLive, Layer.succeed(StateEngine)(center.state)),
  )
  const fleet = await startFleet({
    run: (operation) => center.run(Effect.provide(operation, others)),
    diagnostics,
  })
  // Stops the caller before the parts that it calls, and deletes the home last, because the socket
  // of the control server lies in it.
  onTestFinished(async () => {
    await fleet.stop()
    await pump.close()
    await control.close()
    await machine[Symbol.asyncDispose]()
    rmSync(home, { recursive: true, force: true })
  })
  return { center, remote, reports, cut: () => line!.destroy() }
}

test('a Ruvoded Center knows what the agents of a Remote do, for as long as it is in reach', async () => {
  const seats = new SeatStateRuntime()
  const heard: string[] = []
  onTestFinished(farSeats.subscribe(({ bindingId, state }) => heard.push(`${bindingId} ${state}`)))
  seats.machine.force('b-away', 'attention', 'asks')
  // This one is an agent of the Ruvoded Center itself.
  seats.machine.force('b-w1', 'attention', 'forged')
  // The states are forced before the pair is connected, so the first one heard shows that a Remote
  // also tells what was so before the line was up.
  const { reports, cut } = await connectPair(seats)
  // The exact list matters: `b-w1` must not appear, for a Remote has no say about agents that are
  // not its own.
  await expect.poll(() => heard).toEqual(['b-away attention'])

  const before = reports.length
  // Waits for at least two further reports. They must carry no `seats`, because no state has
  // changed since the last one.
  await expect.poll(() => reports.length).toBeGreaterThan(before + 1)
  expect(reports.slice(before).filter((report) => 'seats' in report)).toEqual([])

  seats.machine.force('b-away', 'working', 'types')
  await expect.poll(() => heard).toEqual(['b-away attention', 'b-away working'])
  heard.length = 0
  cut()
  // With the line gone the state is `unknown`, not the last one heard. After the fleet has
  // connected again, the Remote repeats `working` although nothing changed there.
  await expect.poll(() => heard).toEqual(['b-away unknown', 'b-away working'])
  seats.machine.unbind('b-away')
  await expect.poll(() => heard.at(-1)).toBe('b-away gone')
  // An agent that is gone keeps its entry, so somebody who asks later learns of it too.
  expect(farSeats.latest()).toMatchObject([{ bindingId: 'b-away', state: 'gone' }])
})

test('an agent that a Remote has never named does not run there, also when it was placed there only now', async () => {
  const { center, remote } = await connectPair(new SeatStateRuntime())
  const heard: string[] = []
  onTestFinished(farSeats.subscribe(({ bindingId, state }) => heard.push(`${bindingId} ${state}`)))
  await expect.poll(() => farSeats.stateOf(remote.id, 'b-away')).toBe('gone')
  const later = agent('later', { host: 'studio', terminal: { bindingId: 'b-later', harness: 'claude' } })
  await center.run(center.canvases.write('factory', canvas([...factory.nodes, later])))
  // Asked right after the write, without polling: the answer must not depend on another report
  // from the Remote.
  expect(farSeats.stateOf(remote.id, 'b-later')).toBe('gone')
  await expect.poll(() => heard).toContain('b-later gone')
  // The Remote's word counts for its present installation. About another installation id nothing
  // is known, which is `undefined` and not `gone`.
  expect(farSeats.stateOf('an older one', 'b-later')).toBeUndefined()
})
