/*
 * Checks which words and which next step the operator gets when a machine cannot be worked with.
 * Each row puts one fault at one place on the way to a Remote: the ssh command, its output, the
 * opening of the session or the synchronization. A real supervisor and worker carry that fault up
 * to the host check, while the connection itself is faked. The last test covers the doctor when
 * the ssh client is missing.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { setHostsSnapshot } from '../hosts/routing-snapshot.ts'
import { SshExitError, SshTimeoutError } from '../ssh/failures.ts'
import type { SshTransport } from '../ssh/ssh-transport.ts'
import { STATION_NOT_RUNNING } from '../../shared/station/control-socket.ts'
import { ownDiagnostics } from '../station/own-diagnostics.ts'
import type { StationPeerSession } from './peer/peer-session.ts'
import { invariant } from './failures.ts'
import { FleetSupervisor } from './fleet-supervisor.ts'
import { runRemoteHostsDoctorSnapshot, testHostConnection } from './host-check.ts'
import { resolvePeerRoute } from './peer-route.ts'
import { silence } from './peer/bootstrap-status.ts'
import { StationPeerExchangeError, StationPeerRejectedError } from './session/failures.ts'

const at = { endpoint: 'box', operation: 'one-shot' } as const
/**
 * ssh exits with 255 for its own failures, while other codes come from the remote command.
 */
const refusal = (stderr: string) => new SshExitError({ ...at, code: 255, stderr })
const box: RemoteHost = {
  id: 'box',
  label: 'Box',
  kind: 'remote',
  sshEndpoint: 'box',
  capabilities: ['terminal'],
}

/**
 * The worker keeps this error as the cause of its failure, where the code decides between a full
 * disk and two versions that do not understand each other.
 */
const rejected = (code: StationPeerRejectedError['code']) =>
  new StationPeerRejectedError({
    peerInstallationId: 'box-1',
    operation: 'project',
    code,
    message: 'as its code says',
    retryable: false,
  })

/**
 * With this reason the worker reports a failed connection and keeps the error as cause. The step
 * is then found one level deeper, in what the door said.
 */
const notOpened = {
  peerInstallationId: 'box-1',
  reason: 'connect-failed',
  message: 'not opened',
  localProtocol: ownDiagnostics('1'),
} as const

/**
 * Needed only for a machine that the fleet does not know. The box is enrolled in every row, so no
 * row gets that far.
 */
const own = { installationId: 'center-1', appVersion: '1' }

// A row is the expected part of the text, the fault and, if the operator can do something about
// it, the step. The longer ssh outputs make sure that a trailing or leading line does not hide the
// real reason.
test.each([
  ['Permission denied — check SSH keys', { ssh: refusal('ada@box: Permission denied (publickey).\r\n') }],
  [
    'check SSH keys',
    { ssh: refusal('port 22:2: Too many authentication failures\r\nDisconnected from box') },
  ],
  ['must print nothing', { greeting: 'Hello!\n' }],
  ['Unknown host key — log in once', { ssh: refusal('Host key verification failed.\r\n') }],
  [
    'Unknown host key — log in once',
    { ssh: refusal('Host key verification failed.\r\nConnection closed by UNKNOWN port 65535\r\n') },
  ],
  ['Host key rejected', { ssh: refusal('It HAS CHANGED!\r\nHost key verification failed.\r\n') }],
  ['Timeout — host unreachable', { ssh: new SshTimeoutError({ ...at, timeoutMs: 6000 }) }],
  ['255: Connection reset by peer', { ssh: refusal('Welcome!\nConnection reset by peer') }],
  [
    'Remote is paired to a different Ruvoded Center',
    { station: invariant('command-center-mismatch') },
    'release',
  ],
  ['a configured Remote', { station: invariant('remote-configuration-required') }, 'configure'],
  ['needs an identity of its own', { station: invariant('remote-restored') }, 'renew'],
  ['its disk is full', { station: rejected('unavailable') }, 'make-room'],
  ['it runs Orlend 1 and this machine 2', { station: rejected('request_rejected') }],
  ['Start Orlend there', { door: silence(1, STATION_NOT_RUNNING) }, 'start'],
  ['database is not ready', { station: invariant('database-unavailable') }],
])('who tests a machine reads why it cannot be worked with: %s', async (reason, fault, step?) => {
  setHostsSnapshot([box])
  const ssh = {
    run: async () => {
      if ('ssh' in fault) throw fault.ssh
      return { stdout: `${'greeting' in fault ? fault.greeting : ''}Linux\n`, stderr: '' }
    },
  } as unknown as SshTransport
  // Nobody calls start, since synchronize does so itself. If the first attempt has failed before
  // anyone waits for it, the worker is hurried into another one, which meets the same fault.
  const fleet = new FleetSupervisor({
    targets: async () => [{ hostId: 'box', stationInstallationId: 'box-1', boundAt: 'now' }],
    connect: async (target) => {
      await resolvePeerRoute(ssh, target)
      if ('door' in fault) throw new StationPeerExchangeError({ ...notOpened, cause: fault.door })
      // The two versions must differ, or a rejected request would be reported as a plain
      // synchronization failure.
      const [local, peer] = [{ appVersion: '2' }, { appVersion: '1' }]
      const protocol = { compatibility: 'compatible', negotiatedProtocol: 2, local, peer }
      // The session never closes by itself, so the error from synchronize is the only thing that
      // ends it.
      return {
        protocol,
        closed: new Promise(() => {}),
        close: async () => {},
      } as unknown as StationPeerSession
    },
    synchronize: async () => {
      throw 'station' in fault ? fault.station : new Error('not reached')
    },
    onRemoteReport: () => Promise.reject(new Error('not asked for')),
    onLive: () => () => {},
  })
  // Without the stop the worker would go on retrying after its row is over, and the snapshot is
  // shared by all rows.
  onTestFinished(async () => {
    await fleet.stop()
    setHostsSnapshot([])
  })
  const { ok, detail, next, reachability } = await testHostConnection(ssh, fleet, box, own)
  expect(ok).toBe(false)
  expect(detail).toContain(reason)
  // A step is offered only for a machine that answers, so it alone decides the reachability here.
  // The database row has none and therefore counts as unreachable.
  expect({ next, reachability }).toEqual({ next: step, reachability: step ? 'reachable' : 'unreachable' })
})

test('the doctor says that the program is missing through which all other machines are reached', async () => {
  const ssh = { client: '/nowhere/ssh' } as SshTransport
  // Were the fleet asked after all, the rejection would turn into an unreachable machine and the
  // expected unknown would not match.
  const fleet = { synchronize: () => Promise.reject(new Error('not asked for')) }
  const detail = 'OpenSSH client not executable at /nowhere/ssh — install the client'
  expect(await runRemoteHostsDoctorSnapshot(ssh, fleet, [box])).toMatchObject({
    check: { status: 'error', detail },
    observations: [{ hostId: 'box', reachability: 'unknown', failure: detail }],
  })
})
