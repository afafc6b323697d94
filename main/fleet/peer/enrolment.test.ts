/*
 * Runs enrolment end to end between two stations of a fixture, with the real SSH-side modules in
 * between. The first test follows a machine from configuration through a projection to its
 * reports, and then configures it again. The others pin the messages and the suggested next step
 * for machines that are misconfigured, taken, stopped, not installed or out of reach. Within a
 * test the steps build on each other, so their order matters.
 */
import { expect, it, vi } from 'vitest'
import { resolveRemotePackagedPlatform } from '../../ssh/packaged-platform.ts'
import { factory } from '../../work/factory.fixture.ts'
import { pairing, projecting } from '../api/stations.fixture.ts'
import { startStationRemoteReportPump } from '../control/report-pump.ts'
import type { StationApiRequest } from '../../station/protocol/api-records.ts'
import { stationControlOk } from '../../station/protocol/session-frames.ts'
import { testUnenrolledHost } from '../unenrolled-host.ts'
import { configureRemoteHost } from './configure-remote.ts'
import { StationPeerExchange } from './peer-exchange.ts'
import { diagnostics, studio, twoMachines } from './two-machines.fixture.ts'

it('makes the station of another machine a Remote, shares the canvases with it and hears of its work', async () => {
  const { center, remote, control, ssh, route, configure } = await twoMachines()
  expect(await configure()).toMatchObject({
    ok: true,
    detail:
      'Studio (box): configured through Station API (role=remote · hostId=studio · agentHostId=studio · supervisedPreferred=true)',
    stationInstallationId: remote.id,
  })
  expect(await remote.run(remote.station.configuration)).toMatchObject({
    configuration: { role: 'remote', commandCenterInstallationId: center.id },
  })
  await center.run(center.targets.bind({ hostId: 'studio', stationInstallationId: remote.id }))

  const reports: StationApiRequest[] = []
  const exchange = new StationPeerExchange(ssh, center.id, diagnostics)
  const platform = await resolveRemotePackagedPlatform(ssh, route)
  // The handler plays the part of the Center: it records each report and passes it to the API in
  // the name of the enrolled Remote, so that the Remote gets real answers.
  const session = await exchange.open({ peerInstallationId: remote.id, route, platform }, async (report) => {
    reports.push(report)
    const peer = { kind: 'enrolled-remote', installationId: remote.id } as const
    const ready = { database: true, workControl: true, simulation: true, session: true }
    return stationControlOk(await center.run(center.api.handle(report, ready, peer)))
  })
  expect(session.protocol).toMatchObject({ compatibility: 'compatible', peer: diagnostics })
  // The decision "install" says that the projection was new to the Remote. The canvas read from
  // its own database then shows that it has arrived.
  expect(await session.request(await projecting(center, remote))).toMatchObject({ decision: 'install' })
  const { doc } = await remote.run(remote.canvases.read('factory'))
  expect(doc.nodes.map(({ id }) => id)).toEqual(factory.nodes.map(({ id }) => id))

  const pump = await startStationRemoteReportPump({ run: remote.run, control, proofOfLifeMs: 200 })
  // More than one report has to come, which shows that the pump goes on after its first. The short
  // proof of life of 200 ms keeps the wait small.
  await vi.waitFor(() => expect(reports.length).toBeGreaterThan(1), 20_000)
  expect(pump.lastFailure()).toBeUndefined()

  // A station that was a Remote before begins to report as soon as somebody connects.
  await session.close()
  // The Remote has to notice that the old session is gone, since it serves one at a time. The pump
  // still runs, so the next connection meets reports during enrolment.
  await vi.waitFor(() => expect(control.sessionReady()).toBe(false), 20_000)
  expect(await configure()).toMatchObject({ ok: true })
  await pump.close()
})

it('says what is wrong with a machine', async () => {
  const { control, configure } = await twoMachines()
  // These two cases fail on the host record alone, before a connection is made, so the station can
  // go on running for them.
  await expect(configure({ ...studio, sshEndpoint: undefined })).rejects.toThrow(
    'remote host studio missing endpoint',
  )
  await expect(configure({ ...studio, id: 'local', kind: 'local' })).rejects.toThrow('host local is local')
  // With the control socket closed, the station program still starts but finds no station behind
  // it.
  control.beginShutdown()
  await control.close()
  await expect(configure()).rejects.toThrow('Studio: Start Orlend there first.')
})

it('tells of a machine that answers what it takes to make it a Remote', async () => {
  const { center, remote, control, ssh, server, configure } = await twoMachines()
  // Asks as the Center of the fixture unless another installation id is given, which lets the same
  // machine be seen by its owner and by a stranger.
  const told = (host = studio, installationId = center.id) =>
    testUnenrolledHost(ssh, host, { installationId, appVersion: '1' })
  const answers = { ok: false, reachability: 'reachable' }
  const isFree = { ...answers, detail: 'Studio: not set up yet', next: 'configure' }
  const detail = expect.stringMatching(
    /^Studio: it belongs to another Ruvoded Center\. If .* move the folder/,
  )
  expect(await told()).toEqual(isFree)
  // Its first Ruvoded Center may have ended before it was done.
  await remote.answer(pairing(center, remote))
  // Paired but not configured still counts as free for the Center that paired it, so an
  // interrupted enrolment can be resumed. A stranger is told that the machine is taken.
  expect(await told()).toEqual(isFree)
  expect(await told(studio, 'somebody')).toEqual({ ...answers, detail, next: 'release' })
  // The attempt is refused at the pair step, and its message has to match the same pattern as the
  // detail of the test before it.
  const another = configureRemoteHost(ssh, studio, { commandCenterInstallationId: 'somebody', diagnostics })
  await expect(another).rejects.toMatchObject({ code: 'conflict', message: detail })
  await configure()
  // The answer to a stranger is the same after full configuration as it was after mere pairing.
  expect(await told(studio, 'somebody')).toEqual({ ...answers, detail, next: 'release' })
  control.beginShutdown()
  await control.close()
  expect(await told()).toEqual({ ...answers, detail: 'Studio: Start Orlend there first.', next: 'start' })
  // Comes after the stop, so that the change from "start" to "install" is due to the absent
  // program alone.
  server.uninstall()
  expect(await told()).toEqual({ ...answers, detail: 'Studio: Install Orlend there first.', next: 'install' })
  expect(await told({ ...studio, sshEndpoint: 'nowhere.invalid' })).toMatchObject({
    reachability: 'unreachable',
    detail: expect.stringContaining('Unknown host'),
  })
})
