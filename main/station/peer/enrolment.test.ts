/*
 * Takes two stations through enrolment over the ssh server of the test harness: one becomes the
 * Ruvoded Center, the other learns from it that it is a Remote, and a session then carries
 * canvases one way and reports the other. twoMachines builds the whole arrangement and registers
 * its dismantling, so a test has nothing to clean up itself. In the first test the steps build on
 * each other: configure, bind, open the session, project, and then start the pump.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { startSshServer } from '../../../test/harness/ssh-server.ts'
import { createAppProcessPlane } from '../../process/app-process-plane.ts'
import { resolveRemotePackagedPlatform } from '../../ssh/packaged-platform.ts'
import { parseHostSshRoute } from '../../ssh/route.ts'
import { SshTransport } from '../../ssh/ssh-transport.ts'
import { becomeCenter, openStation, projecting } from '../api/stations.fixture.ts'
import { startStationControlServer } from '../control/control-server.ts'
import { startStationRemoteReportPump } from '../control/report-pump.ts'
import type { StationApiRequest } from '../protocol/api-records.ts'
import { CURRENT_STATION_PROTOCOL_SUPPORT } from '../protocol/preface.ts'
import { stationControlOk } from '../protocol/session-frames.ts'
import { factory } from '../../work/factory.fixture.ts'
import { configureRemoteHost } from './configure-remote.ts'
import { StationPeerExchange } from './peer-exchange.ts'

const diagnostics = { appVersion: '1.0.0', stateSchemaVersion: 1, support: CURRENT_STATION_PROTOCOL_SUPPORT }
const host: RemoteHost = {
  id: 'studio',
  label: 'Studio',
  kind: 'remote',
  sshEndpoint: 'box',
  capabilities: ['hermes', 'terminal'],
}

/** A Ruvoded Center, and a station on a machine that it reaches over ssh. */
async function twoMachines() {
  // The ssh server, the control server and the control directory of ssh all get this directory, so
  // it may be removed only after they have ended.
  const home = mkdtempSync('/tmp/om-')
  const processes = createAppProcessPlane({ termGraceMs: 300 })
  const server = await startSshServer({ home })
  const [center, remote] = [await openStation(), await openStation()]
  await becomeCenter(center)
  await center.run(center.canvases.write('factory', factory))
  const control = await startStationControlServer({
    home,
    diagnostics,
    run: remote.run,
    readiness: () => ({ database: true, workControl: true, simulation: true }),
  })
  const ssh = new SshTransport({
    controlDir: join(home, 'ssh'),
    sshExecutable: server.program,
    environment: () => Promise.resolve(process.env),
    processes,
  })
  // Goes from the inside out: control server, child processes, ssh server, directory. The second
  // test has closed the control server itself by then, so closing it again must also come out
  // clean.
  onTestFinished(async () => {
    control.beginShutdown()
    expect(await control.close()).toMatchObject({ clean: true })
    expect(await processes.drainOnQuit()).toMatchObject({ clean: true })
    await server[Symbol.asyncDispose]()
    rmSync(home, { recursive: true, force: true })
  })
  // Without an argument it configures the studio host; a test passes a changed copy to see it
  // refused.
  const configure = (one = host) =>
    configureRemoteHost(ssh, one, { commandCenterInstallationId: center.id, diagnostics })
  const route = parseHostSshRoute(host)
  return { center, remote, control, ssh, route, configure }
}

it('makes the station of another machine a Remote, shares the canvases with it and hears of its work', async () => {
  const { center, remote, control, ssh, route, configure } = await twoMachines()
  expect(await configure()).toMatchObject({
    ok: true,
    detail:
      'Studio (box): configured through Station API (role=remote · hostId=studio · agentHostId=studio · supervisedPreferred=true)',
    stationInstallationId: remote.id,
  })
  // Asks the Remote's own state, as the answer to configure alone would not show that the role was
  // stored there.
  expect(await remote.run(remote.station.configuration)).toMatchObject({
    configuration: { role: 'remote', commandCenterInstallationId: center.id },
  })
  await center.run(center.targets.bind({ hostId: 'studio', stationInstallationId: remote.id }))

  const reports: StationApiRequest[] = []
  const exchange = new StationPeerExchange(ssh, center.id, diagnostics)
  const platform = await resolveRemotePackagedPlatform(ssh, route)
  // This callback stands in for the center's side of the session: it keeps each report for the
  // assertions below, lets the center's API handle it as coming from an enrolled Remote, and sends
  // the result back as the answer.
  const session = await exchange.open({ peerInstallationId: remote.id, route, platform }, async (report) => {
    reports.push(report)
    const peer = { kind: 'enrolled-remote', installationId: remote.id } as const
    const ready = { database: true, workControl: true, simulation: true, session: true }
    return stationControlOk(await center.run(center.api.handle(report, ready, peer)))
  })
  expect(session.protocol).toMatchObject({ compatibility: 'compatible', peer: diagnostics })
  // The Remote has had no projection yet, so the first one has to be installed, neither stale nor
  // idempotent.
  expect(await session.request(await projecting(center, remote))).toMatchObject({ decision: 'install' })
  const { doc } = await remote.run(remote.canvases.read('factory'))
  expect(doc.nodes.map(({ id }) => id)).toEqual(factory.nodes.map(({ id }) => id))

  const pump = await startStationRemoteReportPump({ run: remote.run, control, proofOfLifeMs: 200 })
  // One report is not enough: a second has to follow, which shows that the pump goes on after its
  // first answer.
  await vi.waitFor(() => expect(reports.length).toBeGreaterThan(1), 20_000)
  expect(pump.lastFailure()).toBeUndefined()

  // A station that was a Remote before begins to report as soon as somebody connects.
  await session.close()
  // Closing reaches the other end with a delay. Configuring again before the control server has
  // noticed would still meet the old session.
  await vi.waitFor(() => expect(control.sessionReady()).toBe(false), 20_000)
  expect(await configure()).toMatchObject({ ok: true })
  await pump.close()
})

it('says what is wrong with a machine', async () => {
  const { control, configure } = await twoMachines()
  await expect(configure({ ...host, sshEndpoint: undefined })).rejects.toThrow(
    'remote host studio missing endpoint',
  )
  await expect(configure({ ...host, id: 'local', kind: 'local' })).rejects.toThrow('host local is local')
  // Ssh still works here and just the station behind it is gone, so the message has to name the
  // station and not the connection.
  control.beginShutdown()
  await control.close()
  await expect(configure()).rejects.toThrow(/^Studio: .*The station of this machine cannot be reached/)
})
