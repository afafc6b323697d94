/*
 * Finds the machines of the private network that could still be added as hosts. The names of the
 * known hosts go into one lower-case set, and a peer drops out as soon as one of its own names is
 * in it; the rest are turned into records to show.
 */
import type { DiscoveredPeer, RemoteHost } from '../../shared/ipc/records/hosts.ts'

/** A machine of the operator's private network, as that network knows it. */
export interface NetworkPeer {
  readonly hostName?: string | undefined
  readonly dnsName?: string | undefined
  readonly ipv4?: string | undefined
  readonly online?: boolean | undefined
  readonly os?: string | undefined
}

/** Those that are not hosts yet. */
export function peersToAdd(
  peers: readonly NetworkPeer[],
  hosts: readonly RemoteHost[],
): readonly DiscoveredPeer[] {
  const known = new Set(hosts.flatMap(namesOf))
  return peers
    .filter(({ hostName = '', dnsName = '', ipv4 = '' }) => {
      const names = [hostName.trim(), withoutDots(dnsName), firstLabel(dnsName), ipv4]
      return !names.some((name) => name !== '' && known.has(name.toLowerCase()))
    })
    .flatMap(({ hostName = '', dnsName = '', ipv4 = '', online, os }) => {
      // The first name that is not empty wins: host name, then first DNS label, then IPv4. A peer
      // with none of them is dropped below.
      const name = hostName.trim() || firstLabel(dnsName) || ipv4
      const addresses = [withoutDots(dnsName), ipv4].filter((address) => address !== '')
      return name === '' ? [] : [{ name, addresses, online: online === true, ...(os && { os }) }]
    })
}

function namesOf({ id, hermesId = '', sshEndpoint = '' }: RemoteHost): readonly string[] {
  const address = sshEndpoint
    .split('@')
    .at(-1)!
    .replace(/^\[|\]$/g, '')
  // An endpoint at box.lan is known both as box.lan and as box, so a peer matches by its full or
  // its short name.
  return [id, hermesId, address, firstLabel(address)]
    .map((name) => name.toLowerCase())
    .filter((name) => name !== '')
}

const withoutDots = (name: string) => name.trim().replace(/\.+$/, '')
const firstLabel = (name: string) => withoutDots(name).split('.', 1)[0]!.toLowerCase()
