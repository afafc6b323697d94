import { hostname } from 'node:os'
import type { HostCapability, RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { Subscribers } from '../base/subscribers.ts'
import { hermesKeyFor, hostHasCapability, isLocalHost, makeLocalHost } from './host-record.ts'

type SnapshotListener = (hosts: readonly RemoteHost[], previous: readonly RemoteHost[]) => void

let snapshot: readonly RemoteHost[] = [makeLocalHost()]
const subscribers = new Subscribers<Parameters<SnapshotListener>>(
  '[orlend:hosts] routing snapshot listener failed',
)

/** The machines that work can be sent to, known without waiting. This one is always the first. */
export const hostsSnapshot = (): readonly RemoteHost[] => snapshot

export const findHostById = (id: string): RemoteHost | undefined => snapshot.find((host) => host.id === id)

export const hostsWithCapability = (capability: HostCapability): readonly RemoteHost[] =>
  snapshot.filter((host) => hostHasCapability(host, capability))

export const findHostByHermesId = (key: string): RemoteHost | undefined =>
  hostsWithCapability('hermes').find((host) => hermesKeyFor(host) === key)

/** Called whenever the machines, or the ways to them, have changed. Colours are no reason to cut a connection. */
export function subscribeHostsSnapshot(listener: SnapshotListener): () => void {
  return subscribers.add((change) => listener(...change))
}

/** Called with the id of each machine that came or went, or is reached in another way from now on. */
export function subscribeRouteChanges(listener: (hostId: string) => void): () => void {
  return subscribeHostsSnapshot((hosts, previous) => {
    const ids = new Set([...previous, ...hosts].map(({ id }) => id))
    for (const id of ids) if (wayTo(hosts, id) !== wayTo(previous, id)) listener(id)
  })
}

function wayTo(hosts: readonly RemoteHost[], hostId: string): string {
  const { sshEndpoint, sshIdentityFile, sshHostKeyPolicy } = hosts.find(({ id }) => id === hostId) ?? {}
  return JSON.stringify([sshEndpoint, sshIdentityFile, sshHostKeyPolicy])
}

export function setHostsSnapshot(hosts: readonly RemoteHost[]): void {
  const previous = snapshot
  snapshot = projectHostsWithCodeDefaultLocal(hosts)
  if (routes(snapshot) === routes(previous)) return
  subscribers.tell([snapshot, previous])
}

const routes = (hosts: readonly RemoteHost[]) =>
  JSON.stringify(hosts.map((host) => ({ ...host, appearance: undefined })))

/** Until the operator gives this machine a name, it has its own. */
export function projectHostsWithCodeDefaultLocal(
  hosts: readonly RemoteHost[],
  machineName = '',
): readonly RemoteHost[] {
  const stored = hosts.find(isLocalHost)
  const given = stored?.label.trim() ?? ''
  const label = given !== '' && given !== 'local' ? given : machineName.trim()
  return [makeLocalHost({ ...stored, label }), ...hosts.filter((host) => !isLocalHost(host))]
}

export function machineName(): string {
  try {
    return hostname()
  } catch {
    return ''
  }
}
