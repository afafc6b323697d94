/*
 * Defines what a host entry looks like and which entries may stand together. `remoteHost` decodes
 * the shape of one entry, and `validateHosts` then checks the rules that span several fields or
 * hosts, throwing a `RemoteHostsError` at the first one broken. The entry for this machine is
 * built by `makeLocalHost` and counts as having each capability.
 */
import { isIPv6 } from 'node:net'
import { Data } from 'effect'
import { DEFAULT_STATION_HOST_ID, STATION_HOST_ID_PATTERN } from '../../shared/canvas/station-hosts.ts'
import type { HostCapability, HostsErrorCode, RemoteHost } from '../../shared/ipc/records/hosts.ts'
import {
  boundedText,
  list,
  matching,
  oneOf,
  optional,
  record,
  text,
} from '../../shared/work/strict-decoder.ts'

export class RemoteHostsError extends Data.TaggedError('RemoteHostsError')<{
  readonly code: HostsErrorCode
  readonly message: string
}> {}

/** This machine included. */
export const MAX_HOSTS = 32
/** In the order of their storage bits. */
export const CAPABILITIES_IN_STORAGE_ORDER: readonly HostCapability[] = [
  'terminal',
  'browser',
  'herdr',
  'hermes',
]

const hostId = matching(STATION_HOST_ID_PATTERN, 'letters, digits, “.”, “_” and “-”, at most 64')

/**
 * Checks fields one by one. The endpoint may not begin with a hyphen, which ssh would read as an
 * option. The pattern still lets `studio:2222` through; `validateHosts` refuses it later.
 */
export const remoteHost = record<RemoteHost>({
  id: hostId,
  label: boundedText(1, 64),
  kind: oneOf('local', 'remote'),
  sshEndpoint: optional(
    matching(/^(?!-)[A-Za-z0-9._:@%+[\]-]{1,255}$/, 'an SSH destination such as ada@studio'),
  ),
  sshIdentityFile: optional(
    matching(/^\/[^\0\r\n]{0,1023}$/, 'SSH identity file must be a bounded absolute path'),
  ),
  sshHostKeyPolicy: optional(oneOf('system', 'accept-new')),
  capabilities: list(oneOf(...CAPABILITIES_IN_STORAGE_ORDER)),
  hermesId: optional(hostId),
  appearance: optional(
    record<NonNullable<RemoteHost['appearance']>>({ color: optional(text), glyph: optional(text) }),
  ),
})

/**
 * Either sign is enough here. `validateHosts` is what makes the two agree.
 */
export const isLocalHost = ({ id, kind }: RemoteHost): boolean =>
  kind === 'local' || id === DEFAULT_STATION_HOST_ID

export const hostHasCapability = (host: RemoteHost, capability: HostCapability): boolean =>
  isLocalHost(host) || host.capabilities.includes(capability)

/** The name under which agents of the host are known. */
export const hermesKeyFor = ({ id, hermesId }: RemoteHost): string => hermesId ?? id

/** Of this machine only its name and look can be chosen. */
export function makeLocalHost({
  label = '',
  hermesId,
  appearance,
}: Partial<Pick<RemoteHost, 'label' | 'hermesId' | 'appearance'>> = {}): RemoteHost {
  // A blank label falls back to the id. An empty `hermesId` is left out as a key, so
  // `hermesKeyFor` uses the id. The capabilities are the shared constant and not a copy.
  return {
    id: DEFAULT_STATION_HOST_ID,
    label: label.trim() || DEFAULT_STATION_HOST_ID,
    kind: 'local',
    capabilities: CAPABILITIES_IN_STORAGE_ORDER,
    ...(hermesId && { hermesId }),
    ...(appearance && { appearance }),
  }
}

/** A port belongs in the operator's ssh settings. */
export function isSupportedSshDestination(endpoint: string): boolean {
  // `studio`, `ada@studio` and `::1` pass. `a@b@c` has three parts, `ada@` has no destination,
  // `ada:x@studio` has a colon in the user, and `studio:2222` has a colon without being IPv6.
  // Without an `@`, `user` is the destination itself, so it is checked just when there are two
  // parts.
  const parts = endpoint.split('@')
  const destination = parts.at(-1)!
  const [user] = parts
  if (parts.length > 2 || destination === '') return false
  if (parts.length === 2 && (user === '' || user!.includes(':'))) return false
  return !destination.includes(':') || isIPv6(destination)
}

export function validateHosts(hosts: readonly RemoteHost[]): void {
  if (hosts.length > MAX_HOSTS) invalid(`host registry exceeds the ${MAX_HOSTS}-host ceiling`)
  const seen = { ids: new Set<string>(), endpoints: new Set<string>(), hermesKeys: new Set<string>() }
  // Also adds the value. The size is read before `add` runs: a new id gives 0 < 1, and the same id
  // again gives 1 < 1, which is false.
  const isNew = (known: Set<string>, value: string) => known.size < known.add(value).size
  for (const host of hosts) {
    const { id, kind, sshEndpoint, sshIdentityFile, sshHostKeyPolicy, capabilities } = host
    const hasRoutePolicy = Boolean(sshIdentityFile || sshHostKeyPolicy)
    if (!isNew(seen.ids, id)) invalid(`duplicate host id: ${id}`)
    // `['herdr', 'herdr']` makes a set of one from a list of two.
    if (new Set(capabilities).size < capabilities.length) invalid(`duplicate capability on host: ${id}`)
    if (kind === 'local') {
      if (id !== DEFAULT_STATION_HOST_ID) invalid(`only id "local" may use kind local (got ${id})`)
      if (sshEndpoint) invalid(`local host ${id} must not set sshEndpoint`)
      if (hasRoutePolicy) invalid(`local host ${id} must not set SSH route policy`)
    } else {
      if (id === DEFAULT_STATION_HOST_ID) invalid('host id "local" must use kind local')
      if (capabilities.length === 0) invalid(`remote host ${id} requires at least one capability`)
      // A remote may do without an endpoint, but then it may not carry an identity file or host
      // key policy. An empty string is not undefined, so it is checked and refused.
      if (sshEndpoint !== undefined) {
        if (!isSupportedSshDestination(sshEndpoint)) {
          invalid(
            `remote host ${id} sshEndpoint must be an SSH config alias, user@host, or IPv6 literal; configure custom ports in ~/.ssh/config`,
          )
        }
        // Compared as written, so `box` and `me@box` count as two endpoints.
        if (!isNew(seen.endpoints, sshEndpoint)) invalid('duplicate remote sshEndpoint')
      } else if (hasRoutePolicy) {
        invalid(`remote host ${id} cannot set SSH route policy without an endpoint`)
      }
    }
    // This machine takes part too, so a remote cannot claim its key. A host `a` with `hermesId`
    // `b` clashes with a host `b` if both have `hermes`; a host without that capability reserves
    // no key.
    const key = hermesKeyFor(host)
    if (hostHasCapability(host, 'hermes') && !isNew(seen.hermesKeys, key)) {
      invalid(`duplicate hermes id: ${key}`)
    }
  }
}

function invalid(message: string): never {
  throw new RemoteHostsError({ code: 'validation', message })
}
