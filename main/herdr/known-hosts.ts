/*
 * Decides which hosts herdr can be used on and how each one is reached. Hosts come from the shared
 * host records and count only if they have the herdr capability. Nothing is kept here, so each
 * call sees the records as they are then.
 */
import type { HerdrHost } from '../../shared/ipc/records/herdr.ts'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { findHostById, hostHasCapability, hostsSnapshot } from '../hosts/index.ts'
import type { HerdrServerRoute } from './types.ts'

export function listHerdrHosts(): readonly HerdrHost[] {
  return hostsSnapshot()
    .filter(hasHerdr)
    .map(({ id, label }) => ({ id, label }))
}

/** An id that begins with "-" would reach a command line as an option. */
export function isKnownHerdrHost(id: string): boolean {
  const host = id.startsWith('-') ? undefined : findHostById(id)
  return host !== undefined && hasHerdr(host)
}

export function hasHerdr(host: RemoteHost): boolean {
  return hostHasCapability(host, 'herdr')
}

export const unknownHerdrHost = (id: string) => `unknown herdr host: ${id}`

export class UnknownHerdrHostError extends Error {
  override readonly name = 'UnknownHerdrHostError'
  readonly code = 'invalid'

  constructor(id: string) {
    // The message lists the ids that would have worked, as in "unknown herdr host: x (known: local
    // | box)". With no known hosts the bracket is left out.
    const known = listHerdrHosts().map((host) => host.id)
    super(unknownHerdrHost(id) + (known.length > 0 ? ` (known: ${known.join(' | ')})` : ''))
  }
}

/** The way to a host as it is now. Nothing when the host is gone. */
export function captureServerRoute(hostId: string): HerdrServerRoute | undefined {
  const host = findHostById(hostId)
  if (!host) return undefined
  if (host.kind === 'local') return { hostId, kind: 'local', endpoint: null }
  // A remote host without an endpoint still gets a route, with null in its place. The capability
  // is not checked here, so callers do that first.
  const { sshEndpoint = null, sshIdentityFile: identityFile, sshHostKeyPolicy: hostKeyPolicy } = host
  return { hostId, kind: 'remote', endpoint: sshEndpoint, identityFile, hostKeyPolicy }
}
