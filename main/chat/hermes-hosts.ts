import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import {
  findHostByHermesId,
  hermesKeyFor,
  hostHasCapability,
  hostsWithCapability,
  subscribeHostsSnapshot,
} from '../hosts/index.ts'
import type { StationHermesIdentity } from './agent-keys.ts'

/** A machine whose agents can be chatted with. */
export interface HermesHostEntry {
  /** The host part of the keys of its agents. */
  readonly agentHostId: string
  /** In the list of hosts. */
  readonly hostId: string
  readonly label: string
  readonly isLocal: boolean
}

export const listHermesHosts = (identity: StationHermesIdentity): readonly HermesHostEntry[] =>
  hostsWithCapability('hermes').map((host) => {
    const { id, label, kind } = host
    return kind === 'local'
      ? { ...identity, label, isLocal: true }
      : { agentHostId: hermesKeyFor(host), hostId: id, label, isLocal: false }
  })

type ReachableHost = RemoteHost & { readonly sshEndpoint: string }

/** Nothing for this machine, and for one that nobody has said how to reach. */
export function remoteHermesHost(key: string): ReachableHost | undefined {
  const host = findHostByHermesId(key)
  return host && isReachable(host) ? host : undefined
}

const isReachable = (host: RemoteHost): host is ReachableHost =>
  host.kind === 'remote' && Boolean(host.sshEndpoint) && hostHasCapability(host, 'hermes')

/**
 * Stands for the machine behind a host key and the way there: what was learned under another authority says nothing
 * of the agents there now.
 */
export function currentHostAuthority(key: string, selfHost: string): string | undefined {
  if (key === selfHost) return 'station-self'
  const host = remoteHermesHost(key)
  return host && authorityOf(host)
}

const authorityOf = (host: ReachableHost): string =>
  JSON.stringify({ id: host.id, hermesId: hermesKeyFor(host), endpoint: host.sshEndpoint })

/** Called with each host key behind which there is another machine from now on, or none. */
export function subscribeAuthorities(listener: (key: string) => void): () => void {
  const byKey = (hosts: readonly RemoteHost[]) =>
    new Map(hosts.filter(isReachable).map((host) => [hermesKeyFor(host), authorityOf(host)]))
  return subscribeHostsSnapshot((hosts, previous) => {
    const [now, before] = [byKey(hosts), byKey(previous)]
    for (const key of new Set([...before.keys(), ...now.keys()])) {
      if (now.get(key) !== before.get(key)) listener(key)
    }
  })
}
