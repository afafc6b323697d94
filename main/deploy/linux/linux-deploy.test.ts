/*
 * Runs whole deployments from a Center to a played Ubuntu machine, with an ssh server, terminal
 * servers and stations that live in the test process and its child processes. A deploy call goes
 * from the host calls through deployRemote and the dispatcher to the Linux provider, whose remote
 * paths are moved under the Ubuntu fixture's folder. The checks then look at the result, at the
 * files left there, and at what the Center recorded. A deployment with a password takes two calls:
 * the first is answered with an authorization request, and the second returns that request with
 * the password. Every test gets new machines, so installed versions and terminal holds do not
 * carry over.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { Layer, ManagedRuntime } from 'effect'
import { beforeAll, beforeEach, expect, it, onTestFinished } from 'vitest'
import type { HostDeployInput, HostDeployResult, RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { startSshServer } from '../../../test/harness/ssh-server.ts'
import { RELEASE_CAPABILITIES } from '../../hosts/deploy-capabilities.ts'
import { hostCalls } from '../../fleet/hosts-calls.ts'
import { HostsService, HostsServiceLive } from '../../hosts/hosts-service.ts'
import { HostOperationGate } from '../../fleet/operation-gate.ts'
import { createAppProcessPlane } from '../../process/app-process-plane.ts'
import { makeReleaseBundle, RELEASED_AT } from '../../release/release-bundle.fixture.ts'
import { SshTransport } from '../../ssh/ssh-transport.ts'
import { CanvasesService } from '../../canvas/canvases-service.ts'
import { becomeCenter, openStation } from '../../fleet/api/stations.fixture.ts'
import { startStationControlServer } from '../../fleet/control/control-server.ts'
import { configureRemoteHost } from '../../fleet/peer/configure-remote.ts'
import { WorkRepository } from '../../records/work-repository.ts'
import { CURRENT_STATION_PROTOCOL_SUPPORT } from '../../station/protocol/preface.ts'
import { SettingsLive, SettingsService } from '../../state/settings-service.ts'
import { StateEngine } from '../../state/state-engine.ts'
import { StationFleetTargetRepository } from '../../station/state/fleet-targets.ts'
import { StationRepository } from '../../station/state/station-repository.ts'
import { StationStatusLive, StationStatusService } from '../../station/state/station-status.ts'
import { startTermControlServer } from '../../terminal/control-server.ts'
import { LocalSessionHost } from '../../terminal/session-host.ts'
import { connectTerminals } from '../../terminal/terminal-line.ts'
import { TerminalRouter } from '../../terminal/router.ts'
import { deployRemote } from '../deploy-remote.ts'
import { makeRemoteDeploymentDispatcher } from '../dispatcher.ts'
import { linuxRemoteArtifactBundleRoot, makeProductionLinuxArtifactAuthority } from './artifact.ts'
import { makeLinuxRemoteDeploymentProvider } from './provider.ts'
import { makeUbuntu } from './ubuntu.fixture.ts'

/**
 * The bundle is judged at a fixed time, 3,600,000 ms (one hour) after its release, so the result
 * does not depend on the clock of the machine that runs the tests.
 */
const now = RELEASED_AT + 60 * 60_000
/**
 * Both ends get this same object, the control server of the Remote and the Center's configure
 * call, so they agree on protocol and schema.
 */
const diagnostics = { appVersion: '1.0.0', stateSchemaVersion: 1, support: CURRENT_STATION_PROTOCOL_SUPPORT }
/**
 * The id names the host in calls and records, while `box` is what ssh connects to. The
 * authorization request carries both, as hostId and endpoint.
 */
const studio: RemoteHost = {
  id: 'studio',
  label: 'Studio',
  kind: 'remote',
  sshEndpoint: 'box',
  capabilities: ['terminal', 'browser'],
}

/** A Ruvoded Center with a signed release, and an Ubuntu machine that it reaches over ssh. */
async function centerAndUbuntu() {
  // The ssh server, the Remote's control server, the ssh control directory and the Center's bundle
  // share this one folder, so a single removal at the end clears them.
  const home = mkdtempSync('/tmp/od-')
  const processes = createAppProcessPlane({ termGraceMs: 300 })
  const server = await startSshServer({ home })
  const ubuntu = makeUbuntu()
  // Two stations with their own state. The first alone becomes a Center; the second plays the
  // machine to be deployed to and gets its role through configureRemoteHost.
  const [center, remote] = [await openStation(), await openStation()]
  await becomeCenter(center)
  // Answers for the Remote over its own station state and reports full readiness from the start,
  // so no test has to wait for a service to come up.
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
  const router = new TerminalRouter(new LocalSessionHost({ processes }))
  // Terminals for a host other than this one go over the same ssh transport that the deployment
  // uses.
  router.reachOthers((hostId) => connectTerminals(ssh, hostId))
  onTestFinished(async () => {
    // The order matters: the router and the control server stop taking work first, then the child
    // processes are drained, and the ssh server goes after them, since ssh clients may still hold
    // connections to it. The folder is removed last because sockets and control files lie in it.
    router.beginShutdown()
    control.beginShutdown()
    await control.close()
    expect(await processes.drainOnQuit()).toMatchObject({ clean: true })
    await server[Symbol.asyncDispose]()
    rmSync(home, { recursive: true, force: true })
  })

  // The bundle has to lie where the artifact authority will look, so both paths are derived from
  // the same `center` folder. The trust that comes back belongs to this bundle and is handed to
  // the authority below.
  const bundle = linuxRemoteArtifactBundleRoot(join(home, 'center'))
  mkdirSync(dirname(bundle), { recursive: true })
  const { trust } = makeReleaseBundle(bundle)
  const dispatcher = makeRemoteDeploymentDispatcher({
    commandCenterPlatform: 'darwin',
    // The provider is built from the test's own bundle, router and file root, in place of the
    // ready-made one that provider.ts exports for the real home folder.
    loadProvider: async () =>
      makeLinuxRemoteDeploymentProvider({
        artifacts: makeProductionLinuxArtifactAuthority(join(home, 'center'), { now, trust }),
        terminals: router,
        remoteFiles: ubuntu.files,
      }),
  })
  // The services are laid over the first station's state and repositories, so what a deployment
  // writes through them can be read back from `center`.
  const services = ManagedRuntime.make(
    Layer.mergeAll(
      HostsServiceLive,
      SettingsLive,
      StationStatusLive,
      Layer.succeed(StationFleetTargetRepository)(center.targets),
      Layer.succeed(StationRepository)(center.station),
      Layer.succeed(CanvasesService)(center.canvases),
      Layer.succeed(WorkRepository)(center.repository),
    ).pipe(Layer.provide(Layer.succeed(StateEngine)(center.state))),
  )
  const run = services.runPromise.bind(services)
  // Managed installs are switched on in the settings before the first deploy call is made.
  await run((await run(SettingsService)).patch({ fleet: { remoteManagedInstalls: true } }))
  const status = await run(StationStatusService)
  const calls = hostCalls({
    run,
    gate: new HostOperationGate(),
    networkPeers: async () => undefined,
    test: async () => ({ ok: true, detail: '' }),
    configure: (host, admit) =>
      configureRemoteHost(ssh, host, { commandCenterInstallationId: center.id, diagnostics, admit }),
    dismiss: async () => {},
    keep: async () => {},
    settleLostCards: async () => {},
    isConnected: () => false,
    isRented: async () => false,
    // The receipt is written through the status service, which is where `receipt` below reads it.
    deploy: (request, ways) =>
      deployRemote(request, {
        ...ways,
        ssh,
        dispatcher,
        recordDeployment: (receipt) => run(status.recordDeployment(receipt)),
      }),
  })
  // Kept as a function because a later test has to put the host record back after a deployment.
  const knowStudio = async () => run((await run(HostsService)).upsert(studio))
  await knowStudio()
  // The calls take the requesting page first. These tests have none, so the deploy call must not
  // read it.
  const page = undefined as never
  const deploy = async (request: Omit<HostDeployInput, 'id'> = {}): Promise<HostDeployResult> =>
    calls.hostsDeployRemote(page, { id: 'studio', ...request })
  // Takes two deployments. The first has no credential and must end in auth_required; the provider
  // checks the credential before it holds the terminals, so this works even while sessions are
  // open. The second sends the same request back with the password.
  const deployWith = async (password: string): Promise<HostDeployResult> => {
    const { authorizationRequest } = await deploy()
    return deploy({ authorization: { request: authorizationRequest!, password } })
  }
  const receipt = async () => (await run(status.read)).deployments?.studio
  const targets = () => run(center.targets.list)
  return { home, bundle, ubuntu, remote, router, processes, knowStudio, deploy, deployWith, receipt, targets }
}

/** The day on which a release opens this road. */
beforeAll(() => void Object.assign(RELEASE_CAPABILITIES, { managedRemoteDeploy: true }))

/**
 * Filled again before each test; a test must take its parts from here inside its own body.
 */
let machines: Awaited<ReturnType<typeof centerAndUbuntu>>
beforeEach(async () => {
  machines = await centerAndUbuntu()
})

/** The installer, played by this machine, needs its tools. */
const onLinux = it.runIf(process.platform === 'linux')

onLinux(
  'installs a signed release with the password for it alone, and makes the machine a Remote',
  async () => {
    const { ubuntu, remote, deploy, deployWith, receipt, targets } = machines
    const asked = await deploy()
    expect(asked).toMatchObject({
      ok: false,
      code: 'auth_required',
      outcome: 'failed',
      packageState: 'previous',
      authorizationRequest: { hostId: 'studio', endpoint: 'box', version: '1.2.9' },
    })
    const request = asked.authorizationRequest!
    // The right password with a request for another manifest counts as no authorization. The
    // answer repeats the first request exactly, which shows that the request depends on target and
    // release and not on the random transaction id of each attempt.
    const forOther = { ...request, manifestSha256: 'a'.repeat(64) }
    expect(await deploy({ authorization: { request: forOther, password: 'correct horse' } })).toMatchObject({
      code: 'auth_required',
      authorizationRequest: request,
    })
    // Here the request matches, so the password does reach the other machine and is turned down
    // there. The staged files must be gone afterwards and no package may be recorded.
    expect(await deployWith('wrong horse')).toMatchObject({
      ok: false,
      message:
        'the one-shot Linux administrator password was not accepted; the exact staged payload was removed',
      outcome: 'failed',
    })
    expect(existsSync(join(ubuntu.files, 'package'))).toBe(false)

    // A new attempt after the failed one needs no cleaning up by hand.
    const done = await deployWith('correct horse')
    expect(done).toMatchObject({
      ok: true,
      outcome: 'ready',
      packageState: 'present',
      role: 'remote',
      version: '1.2.9',
      statusRecorded: true,
    })
    // The first three lines are there before the Linux provider begins; the five after them are
    // its own. With nothing installed the hold is named `bootstrap-studio`. The transaction and
    // the generation are new in each run, so only their form of 32 hex digits is checked.
    expect(done.stages).toEqual([
      'endpoint ok',
      'ssh warm ok',
      'remote uname Linux',
      'signed artifact admitted version=1.2.9',
      'preflight ok current=none helper=exact bridge=exact',
      'terminal route cut held observation=bootstrap-studio',
      expect.stringMatching(/^root-owned transaction [0-9a-f]{32} committed operation=install$/),
      expect.stringMatching(/^systemd generation [0-9a-f]{32} work control ready$/),
    ])
    expect(readFileSync(join(ubuntu.files, 'package'), 'utf8')).toBe('install ok installed\t1.2.9')
    // The install alone does not make a Remote. The configure step must have reached the second
    // station, and the Center must have stored that station's id as the target for `studio`.
    expect(await remote.run(remote.station.configuration)).toMatchObject({
      configuration: { role: 'remote' },
    })
    expect(await receipt()).toMatchObject({ ok: true, packageState: 'present', version: '1.2.9' })
    expect(await targets()).toMatchObject([{ hostId: 'studio', stationInstallationId: remote.id }])
  },
)

onLinux(
  'leaves a machine alone while terminals are open there, and lets nobody open one while it works',
  async () => {
    const { home, ubuntu, router, processes, knowStudio, deployWith } = machines
    // An installed version makes the provider count live terminals instead of proving that no
    // package is there. The unit is written too, because the preflight decoder rejects a version
    // without a unit.
    ubuntu.write('package', 'install ok installed\t1.2.8')
    ubuntu.write('unit', '')
    // This host plays the terminals of the other machine. It is separate from the router's local
    // host, so session `b` is reached through ssh and counts as work on the Remote.
    const host = new LocalSessionHost({ processes, killGraceMs: 100 })
    const terminals = await startTermControlServer(host, { home })
    onTestFinished(async () => {
      await terminals.drainOnQuit()
      await host.shutdownAll()
    })
    const launch = { kind: 'command', argv: ['/bin/sleep', '600'] } as const
    await router.create({ bindingId: 'b', hostId: 'studio', launch })
    expect(await deployWith('correct horse')).toMatchObject({
      ok: false,
      code: 'conflict',
      message: 'package activation refused because 1 Orlend terminal sessions are active',
      recoveryAction: { kind: 'close-active-orlend-terminals', activeTerminalSessions: 1 },
      packageState: 'previous',
    })
    // The refusal must leave the session running and the route usable.
    expect(await router.list('studio')).toHaveLength(1)

    await router.kill('b', 'studio')
    // The host itself must count no running session before the hold is taken, otherwise the hold
    // could still find one.
    await expect.poll(() => host.runningCount()).toBe(0)
    // The test takes the hold that a deployment would take. While it lasts, a list is empty,
    // attach answers with a failure, create rejects, and a deployment cannot get a hold of its
    // own.
    const hold = await router.acquireRemoteHostMaintenance('studio')
    expect(hold).toMatchObject({ acquired: true, evidence: { activeTerminalSessions: 0 } })
    expect(await router.list('studio')).toEqual([])
    expect(await router.attach({ bindingId: 'b', hostId: 'studio', mode: 'control' })).toMatchObject({
      ok: false,
      message: 'terminal route admission closed for maintenance',
    })
    await expect(router.create({ bindingId: 'c', hostId: 'studio', launch })).rejects.toThrow(
      'terminal route admission closed for maintenance',
    )
    expect(await deployWith('correct horse')).toMatchObject({
      message: 'the Ruvoded Center could not hold the Remote terminal route closed for package activation',
      recoveryAction: { kind: 'restore-terminal-live-work-observation' },
    })
    // The first release gives the hold back and says true; a second one changes nothing and says
    // false. The condition is there for the type, as the hold was already seen to be acquired.
    if (hold.acquired) expect([hold.lease.release(), hold.lease.release()]).toEqual([true, false])

    expect(await deployWith('correct horse')).toMatchObject({ ok: true, version: '1.2.9' })
    // The other station of this test has just said in this process what it knows itself.
    await knowStudio()
    // A new session can be opened again, so the successful deployment has let go of its hold.
    await router.create({ bindingId: 'd', hostId: 'studio', launch })
  },
)

// The first three faults leave the session without an outcome that can be relied on, so the
// package state is unknown and a repair is asked for. `busy` is a clear refusal: nothing was
// changed, the old state stands, and a retry is enough.
onLinux.each([
  ['dies', 'indeterminate', 'repair-linux-release-transaction'],
  ['complains', 'indeterminate', 'repair-linux-release-transaction'],
  ['other fence', 'indeterminate', 'repair-linux-release-transaction'],
  ['busy', 'failed', 'retry-linux-release-install'],
])('knows what has become of the machine when its installer %s', async (fault, outcome, kind) => {
  // The played installer reads its fault from this file, so it must be written before the
  // deployment starts.
  machines.ubuntu.write('installer', fault)
  expect(await machines.deployWith('correct horse')).toMatchObject({
    ok: false,
    outcome,
    packageState: outcome === 'failed' ? 'previous' : 'unknown',
    recoveryAction: { kind },
  })
})

onLinux('sends nothing of a bundle that was changed, nor an older release', async () => {
  const { bundle, ubuntu, deploy } = machines
  // The bundle holds 1.2.9. As text `1.2.10` would sort before it, so this pair also shows that
  // the parts are compared as numbers: 10 is more than 9.
  ubuntu.write('package', 'install ok installed\t1.2.10')
  expect(await deploy()).toMatchObject({
    code: 'validation',
    message: 'Linux deployment refuses a downgrade; forward repair requires a newer signed release',
  })
  // The bundle is resolved anew for each deployment, so a change between two calls is noticed. It
  // fails before the preflight, which is why the answer is now not_found and no longer the
  // downgrade.
  writeFileSync(join(bundle, 'CHANGELOG.md'), '# 1.2.9\n\nSlower.\n')
  expect(await deploy()).toMatchObject({
    code: 'not_found',
    message: expect.stringMatching(/^exact signed Linux release bundle unavailable — ./),
  })
  expect(existsSync(join(ubuntu.files, 'stage'))).toBe(false)
})
