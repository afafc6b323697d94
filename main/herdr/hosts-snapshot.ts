import type { HostCapability, RemoteHost } from '../../shared/ipc/records/hosts.ts'

type SnapshotListener = (hosts: readonly RemoteHost[], previous: readonly RemoteHost[]) => void

const LOCAL_HOST: RemoteHost = {
  id: 'local',
  label: 'local',
  kind: 'local',
  capabilities: ['terminal', 'browser', 'herdr', 'hermes'],
}

let snapshot: readonly RemoteHost[] = [LOCAL_HOST]
const listeners = new Set<SnapshotListener>()

/** The machines that work can be sent to. This one is always the first. */
export function hostsSnapshot(): readonly RemoteHost[] {
  return snapshot
}

export function findHostById(id: string): RemoteHost | undefined {
  return snapshot.find((host) => host.id === id)
}

export function hostHasCapability(host: RemoteHost, capability: HostCapability): boolean {
  return (host.kind === 'local' ? LOCAL_HOST : host).capabilities.includes(capability)
}

export function setHostsSnapshot(hosts: readonly RemoteHost[]): void {
  const previous = snapshot
  if (JSON.stringify(hosts) === JSON.stringify(previous)) return
  snapshot = hosts
  for (const listener of Array.from(listeners)) {
    try {
      listener(hosts, previous)
    } catch (error) {
      console.warn('[orlend:hosts] routing snapshot listener failed', error)
    }
  }
}

export function subscribeHostsSnapshot(listener: SnapshotListener): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
