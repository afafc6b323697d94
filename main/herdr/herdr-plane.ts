/*
 * Builds the herdr side of the application around one SSH transport and returns the parts that the
 * rest of it uses. Commands go through the transport to the service, live state comes through a
 * mirror for each host, and streams share one observe pool. The parts refer to one another through
 * callbacks, so a host's loss can detach its streams and release its observers. A single shutdown
 * controller holds all that must end, and its quiescing state also keeps `start` and the server
 * starter from beginning anything new.
 */
import type { HerdrForegroundProcess, HerdrSession } from '../../shared/ipc/records/herdr.ts'
import { isDemoMode } from '../base/demo-mode.ts'
import { findHostById } from '../hosts/index.ts'
import { parseCliEnvelope } from './envelopes.ts'
import { HerdrService } from './herdr-service.ts'
import { isKnownHerdrHost, listHerdrHosts } from './known-hosts.ts'
import { parseProcessInfo } from './lists.ts'
import { LocalMirrorTransport } from './local-mirror-transport.ts'
import { createMachineShell } from './machine-shell.ts'
import { HerdrMirrorRegistry } from './mirror-registry.ts'
import { HerdrObservePool } from './observe-pool.ts'
import { makeBoundedRemoteClose } from './receipts.ts'
import { RemoteMirrorTransport } from './remote-mirror-transport.ts'
import { HostServeCatalog } from './serve-catalog.ts'
import { scriptedTransportFor } from './scripted-mirror-transport.ts'
import { createServerStarter } from './server-starter.ts'
import { HerdrServiceMap } from './service-map.ts'
import { createHerdrRemoteScopeShutdownTracker, createHerdrShutdownController } from './shutdown.ts'
import { createHerdrSpawner } from './spawner.ts'
import type { SshTransport } from './ssh.ts'
import { HerdrStreamManager } from './stream-manager.ts'
import { endpointHostToken, tailscalePeerCache } from './tailscale-peers.ts'
import { makeTerminalSessions } from './terminal-sessions.ts'
import { createHerdrTransport } from './transport.ts'
import type { MirrorForward } from './types.ts'

const PROCESS_INFO_TIMEOUT_MS = 6000
const MAX_PROCESSES = 8

export type HerdrPlane = ReturnType<typeof createHerdrPlane>

/** Everything that the application has to do with herdr. */
export function createHerdrPlane(ssh: SshTransport) {
  const transport = createHerdrTransport(ssh)
  const shell = createMachineShell(ssh)
  const spawn = createHerdrSpawner(transport)
  const forwards = createHerdrRemoteScopeShutdownTracker()

  const observePool = new HerdrObservePool(spawn)
  const streams = new HerdrStreamManager({
    pool: observePool,
    spawn,
    stageRemote: transport.stageImage,
  })
  // The first callback picks the transport for a host, with demo mode asked before the host id, so
  // in a demo even "local" is scripted. A remote transport gets a function and not a forward, so
  // that a tunnel is opened when the transport calls for it, and each opening is tracked for
  // shutdown.
  const mirrors = new HerdrMirrorRegistry(
    (hostId) => {
      if (isDemoMode()) return scriptedTransportFor(hostId)
      return hostId === 'local'
        ? new LocalMirrorTransport()
        : new RemoteMirrorTransport(() => forwards.trackOperation(openMirrorForward(hostId)))
    },
    {
      detachByHost: (hostId) => streams.detachByHost(hostId),
      releaseByHost: (hostId) => observePool.releaseByHost(hostId),
    },
  )
  // `isQuiescing` is wrapped in an arrow function because it is declared further down. Handing it
  // over directly would read the constant before it is initialised and throw.
  const service = new HerdrService({
    run: transport.run,
    startServer: createServerStarter(transport, () => isQuiescing()),
    mirrorFor: (hostId) => mirrors.mirrorFor(hostId),
  })
  const serveCatalog = new HostServeCatalog({
    runServeStatus: (hostId) => shell(hostId, ['tailscale', 'serve', 'status', '--json']),
    resolveHostBase,
  })
  const serviceMap = new HerdrServiceMap({
    shell,
    fetchProcesses,
    resolveHostBase,
    // Without a preferred entry the falsy value is passed on as it is, so the label is read only
    // where there is an entry.
    resolvePreferredServeUrl: (hostId, ports) => {
      const preferred = serveCatalog.preferredUrl(hostId, ports)
      return preferred && { url: preferred.url, label: preferred.entry.label }
    },
  })
  const { beginShutdown, drainOnQuit, isQuiescing } = createHerdrShutdownController({
    'mirror-forwards': forwards,
    service,
    streams,
    observers: observePool,
    mirrors,
    'service-map': serviceMap,
    'serve-catalog': serveCatalog,
  })

  return {
    service,
    mirrors,
    observePool,
    sessions: makeTerminalSessions(streams),
    serviceMap,
    serveCatalog,
    beginShutdown,
    drainOnQuit,
    start: () => {
      // Once shutdown has begun, a late start must not bring mirrors back. The refreshes are not
      // awaited, so a slow host does not delay the return.
      if (isQuiescing()) return
      mirrors.startAll()
      void tailscalePeerCache.refresh()
      for (const { id } of listHerdrHosts()) void serveCatalog.refresh(id)
    },
  }

  // The shutdown state is checked on both sides of the await, since shutdown can begin while the
  // tunnel is being set up.
  async function openMirrorForward(hostId: string): Promise<MirrorForward> {
    const refuseLate = () => {
      if (forwards.isQuiescing()) throw new Error('Herdr mirror forwards are shutting down')
    }
    refuseLate()
    const forward = await transport.forwardMirror(hostId)
    // The close is registered before the second check. If that check throws, the tracker already
    // holds the new forward's close, which would otherwise be lost with the local variable.
    const close = forwards.registerScope(makeBoundedRemoteClose(forward.close))
    refuseLate()
    // The caller gets the registered close in place of the raw one, so closing goes through the
    // tracker.
    return { ...forward, close }
  }

  async function fetchProcesses(
    hostId: string,
    session: HerdrSession | undefined,
    paneId: string,
  ): Promise<readonly HerdrForegroundProcess[]> {
    // Each failure here ends in an empty list: an unknown host, a failed run or a refused
    // envelope. A caller therefore can't tell a failure from a pane without processes. Of ten
    // processes the first eight are kept.
    if (!isKnownHerdrHost(hostId)) return []
    const args = ['pane', 'process-info', '--pane', paneId]
    const { ok, stdout } = await transport.run(hostId, args, session, PROCESS_INFO_TIMEOUT_MS)
    const envelope = ok ? parseCliEnvelope(stdout) : undefined
    return envelope?.ok ? parseProcessInfo(envelope.result).slice(0, MAX_PROCESSES) : []
  }
}

/** Under what name or address the operator's browser reaches the machine. */
function resolveHostBase(hostId: string): string {
  if (hostId === 'local') return '127.0.0.1'
  return (
    tailscalePeerCache.resolveHost(hostId) ?? endpointHostToken(findHostById(hostId)?.sshEndpoint) ?? hostId
  )
}
