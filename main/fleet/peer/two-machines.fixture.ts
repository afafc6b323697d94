/*
 * Builds a test setup in which a Center reaches the control server of a second station through the
 * ssh server of the test harness. That control server, the ssh server and the folder for ssh
 * control files share one temporary home. The second station is not configured as a Remote until
 * the test calls configure. Cleanup is registered with the running test, so the setup has to be
 * made inside one.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { startSshServer } from '../../../test/harness/ssh-server.ts'
import { createAppProcessPlane } from '../../process/app-process-plane.ts'
import { parseHostSshRoute } from '../../ssh/route.ts'
import { SshTransport } from '../../ssh/ssh-transport.ts'
import { factory } from '../../work/factory.fixture.ts'
import { becomeCenter, openStation } from '../api/stations.fixture.ts'
import { startStationControlServer } from '../control/control-server.ts'
import { CURRENT_STATION_PROTOCOL_SUPPORT } from '../../station/protocol/preface.ts'
import { configureRemoteHost } from './configure-remote.ts'

export const diagnostics = {
  appVersion: '1.0.0',
  stateSchemaVersion: 1,
  support: CURRENT_STATION_PROTOCOL_SUPPORT,
}
export const studio: RemoteHost = {
  id: 'studio',
  label: 'Studio',
  kind: 'remote',
  sshEndpoint: 'box',
  capabilities: ['hermes', 'terminal'],
}

/** A Ruvoded Center, and a station on a machine that it reaches over ssh. */
export async function twoMachines() {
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
  onTestFinished(async () => {
    // The control server and the processes end before the ssh server does, and the home goes last
    // because the others work in it. A failed expectation throws, which skips the steps after it
    // and leaves the folder behind.
    control.beginShutdown()
    expect(await control.close()).toMatchObject({ clean: true })
    expect(await processes.drainOnQuit()).toMatchObject({ clean: true })
    await server[Symbol.asyncDispose]()
    rmSync(home, { recursive: true, force: true })
  })
  const configure = (one = studio) =>
    configureRemoteHost(ssh, one, { commandCenterInstallationId: center.id, diagnostics })
  // Parsed from studio, so it stays the same when configure is given another host.
  const route = parseHostSshRoute(studio)
  return { center, remote, control, ssh, server, line: server.line, route, configure }
}
