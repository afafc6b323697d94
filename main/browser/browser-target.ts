import { BlockList, isIPv6 } from 'node:net'

export type BrowserTargetDenial =
  | 'invalid_url'
  | 'scheme'
  | 'ambiguous_host'
  | 'credentials'
  | 'non_public_ip'
  | 'local_host'

export type BrowserTarget =
  | { readonly allowed: true; readonly normalizedUrl: string; readonly hostname: string }
  | { readonly allowed: false; readonly reason: BrowserTargetDenial }

const LOCAL_DNS_SUFFIXES = [
  'localhost',
  'local',
  'localdomain',
  'internal',
  'lan',
  'home.arpa',
  'test',
  'example',
  'invalid',
] as const

const NON_PUBLIC_IPV4 = [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.0.2.0/24',
  '192.88.99.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/3',
] as const

const NON_PUBLIC_IPV6 = [
  '::/96',
  '::ffff:0:0/96',
  '64:ff9b::/96',
  '64:ff9b:1::/48',
  '100::/64',
  '2001::/32',
  '2001:2::/48',
  '2001:10::/28',
  '2001:20::/28',
  '2001:db8::/32',
  '2002::/16',
  '3fff::/20',
  '5f00::/16',
  'fc00::/7',
  'fec0::/10',
  'fe80::/10',
  'ff00::/8',
] as const

// Two lists, because one would hold IPv4 addresses against the IPv6 range that stands for them.
const nonPublicIpv4 = blockListOf('ipv4', NON_PUBLIC_IPV4)
const nonPublicIpv6 = blockListOf('ipv6', NON_PUBLIC_IPV6)

const CANONICAL_IPV4 = /^(0|[1-9]\d{0,2})(\.(0|[1-9]\d{0,2})){3}$/
const DNS_LABEL = /^[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?$/

/**
 * Whether a page on the public web may be opened at this address. The host has to be written in the one plain way, so
 * that nobody is led to another place than the address shows.
 */
export function classifyBrowserTarget(input: string): BrowserTarget {
  const refuse = (reason: BrowserTargetDenial): BrowserTarget => ({ allowed: false, reason })
  const url = URL.parse(input)
  if (url === null) return refuse('invalid_url')
  if (url.protocol !== 'http:' && url.protocol !== 'https:') return refuse('scheme')

  const authority = /^[a-z][a-z0-9+.-]*:\/\/([^/?#]*)/i.exec(input)?.[1]
  if (authority === undefined) return refuse('ambiguous_host')
  if (authority.includes('@') || url.username !== '' || url.password !== '') return refuse('credentials')
  const rawHost = /^(\[[^\]]*\]|[^:[]+)(:\d+)?$/.exec(authority)?.[1]
  const hostname = url.hostname.toLowerCase()
  if (rawHost === undefined || hostname.endsWith('.')) return refuse('ambiguous_host')

  const ip = classifyIpAddress(hostname.replace(/^\[(.*)\]$/, '$1'))
  if (ip === 'invalid') {
    if (!isCanonicalDnsName(hostname)) return refuse('ambiguous_host')
    if (isLocalDnsName(hostname)) return refuse('local_host')
  } else {
    if (CANONICAL_IPV4.test(hostname) && rawHost !== hostname) return refuse('ambiguous_host')
    if (ip === 'non_public') return refuse('non_public_ip')
  }
  return { allowed: true, normalizedUrl: url.href, hostname }
}

export const isAllowedBrowserTarget = (url: string): boolean => classifyBrowserTarget(url).allowed

/** Takes an address without brackets, in its plain form only. */
export function classifyIpAddress(address: string): 'public' | 'non_public' | 'invalid' {
  if (CANONICAL_IPV4.test(address) && address.split('.').every((part) => Number(part) <= 255)) {
    return nonPublicIpv4.check(address, 'ipv4') ? 'non_public' : 'public'
  }
  const plain = /^[0-9a-f:]+$/i.test(address) && isIPv6(address)
  if (!plain) return 'invalid'
  return nonPublicIpv6.check(address, 'ipv6') ? 'non_public' : 'public'
}

const isCanonicalDnsName = (host: string) =>
  host.length <= 253 && host.split('.').every((label) => DNS_LABEL.test(label))

const isLocalDnsName = (host: string) =>
  !host.includes('.') || LOCAL_DNS_SUFFIXES.some((suffix) => host === suffix || host.endsWith(`.${suffix}`))

function blockListOf(type: 'ipv4' | 'ipv6', ranges: readonly string[]): BlockList {
  const list = new BlockList()
  for (const range of ranges) {
    const [address, bits] = range.split('/') as [string, string]
    list.addSubnet(address, Number(bits), type)
  }
  return list
}
