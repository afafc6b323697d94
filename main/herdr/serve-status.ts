/*
 * Turns the nested serve status into a flat list of entries, and chooses from that list. Each
 * level is read through `objectOf`, so a missing or malformed part becomes an empty object and
 * yields few or no entries instead of an exception. Services and web hosts share `webEntry` for
 * their addresses, while TCP forwards build their own. The ids made here matter later:
 * `listNamedServices` finds the service name again by cutting an id at its first slash.
 */
import type { HerdrServeEntry } from '../../shared/ipc/records/herdr.ts'
import { rowOf, textOf } from './rows.ts'

/** What `tailscale serve status --json` tells. What has another form than expected is left out. */
export function parseTailscaleServeStatus(raw: unknown, hostBase?: string): readonly HerdrServeEntry[] {
  const status = objectOf(raw)
  return [
    ...Object.entries(objectOf(status.Services)).flatMap(([name, service]) => namedService(name, service)),
    ...Object.entries(objectOf(status.Web)).flatMap(([host, web]) => machineHandlers(host, web)),
    ...Object.entries(objectOf(status.TCP)).flatMap(([port, forward]) =>
      tcpForward(Number(port), forward, hostBase?.trim()),
    ),
  ]
}

function namedService(name: string, service: unknown): readonly HerdrServeEntry[] {
  const plainName = name.replace(/^svc:/, '')
  return Object.entries(objectOf(objectOf(service).Web)).flatMap(([published, web]) => {
    const handlers = objectOf(objectOf(web).Handlers)
    // The root path sorts first: for `a` equal to `/` the difference is 0 - 1 = -1. The other
    // paths follow by name.
    const paths = Object.keys(handlers).toSorted(
      (a, b) => Number(b === '/') - Number(a === '/') || a.localeCompare(b),
    )
    // A service without handlers still gets one entry for its root, with no local port.
    return (paths.length > 0 ? paths : ['/']).map((path) => {
      const below = path === '/' ? '' : path
      // For `svc:shop` and `/api` the id is `svc:shop/api` and the label `shop/api`; the root adds
      // nothing to either.
      const names = { id: name + below, label: plainName + below }
      return { kind: 'svc' as const, ...names, ...webEntry(published, path, handlers[path]) }
    })
  })
}

function machineHandlers(published: string, web: unknown): readonly HerdrServeEntry[] {
  const { host } = parseHostPort(published)
  return Object.entries(objectOf(objectOf(web).Handlers)).map(([path, handler]) => ({
    kind: 'web' as const,
    id: `web:${host}${path}`,
    label: path === '/' ? host.split('.', 1)[0]! : host + path,
    ...webEntry(published, path, handler),
  }))
}

function webEntry(published: string, path: string, handler: unknown) {
  const { host, port } = parseHostPort(published)
  // 443 is the default of https, so it is left out of the address and of the entry.
  const publicPort = port === 443 ? undefined : port
  const localProxy = textOf(objectOf(handler).Proxy)
  const localPort = portOf(localProxy?.match(/:(\d{2,5})(?=\/|$)/)?.[1])
  // A path that lacks its leading slash gets one, so `api` and `/api` lead to the same address.
  const below = path === '/' ? '' : path.replace(/^(?!\/)/, '/')
  return {
    publicUrl: `https://${bracketed(host)}${publicPort ? `:${publicPort}` : ''}${below}`,
    publicHost: host,
    ...(publicPort && { publicPort }),
    path,
    ...(localPort && { localPort }),
    ...(localProxy && { localProxy }),
    https: true,
  }
}

function tcpForward(publicPort: number, forward: unknown, hostBase?: string): readonly HerdrServeEntry[] {
  const localProxy = textOf(objectOf(forward).TCPForward)
  // A key such as `x` becomes NaN and is passed over, as is an entry that forwards no TCP.
  if (!localProxy || !Number.isFinite(publicPort)) return []
  const localPort = portOf(localProxy.match(/:(\d{2,5})\s*$/)?.[1])
  return [
    {
      kind: 'tcp-forward',
      id: `tcp:${publicPort}`,
      label: `:${publicPort}→:${localPort ?? '?'}`,
      ...(hostBase && { publicUrl: `http://${bracketed(hostBase)}:${publicPort}`, publicHost: hostBase }),
      publicPort,
      ...(localPort && { localPort }),
      localProxy,
      https: false,
    },
  ]
}

export function parseHostPort(text: string): { readonly host: string; readonly port?: number } {
  const plain = withoutDots(text)
  // Brackets are tried first, so `[fd7a::1]:8443` gives `fd7a::1` and 8443. `box:http` fits
  // neither pattern and stays whole as the host.
  const parts = plain.match(/^\[(.*?)\](?::(\d+)$)?/) ?? plain.match(/^(.+):(\d+)$/)
  const [, host = plain, port] = parts ?? []
  return { host, ...(port && { port: Number(port) }) }
}

/** Of everything that shows one of these local ports to others, the address that is best to give out. */
export function preferredPublicUrlForLocalPorts(
  entries: readonly HerdrServeEntry[],
  ports: readonly number[],
): { readonly url: string; readonly entry: HerdrServeEntry } | undefined {
  // Entries without an address or local port can't be chosen. The sort is stable, so among equal
  // ranks the one listed first wins.
  const [best] = entries
    .filter(({ publicUrl, localPort }) => publicUrl && localPort && ports.includes(localPort))
    .toSorted((a, b) => rankOf(b) - rankOf(a))
  return best && { url: best.publicUrl!, entry: best }
}

/**
 * The kind decides before all else, as https and the root path add at most 15. A service at its
 * root over https has 100 + 10 + 5 = 115; a TCP forward has no path, counts as root and has 20 + 5
 * = 25.
 */
const KIND_RANK = { svc: 100, web: 50, 'tcp-forward': 20 }

const rankOf = ({ kind, https, path = '/' }: HerdrServeEntry) =>
  KIND_RANK[kind] + (https ? 10 : 0) + (path === '/' ? 5 : 0)

/** Each named service once, by its shortest path. */
export function listNamedServices(entries: readonly HerdrServeEntry[]): readonly HerdrServeEntry[] {
  const byName = new Map<string, HerdrServeEntry>()
  for (const entry of entries) {
    if (entry.kind !== 'svc') continue
    const name = entry.id.split('/', 1)[0]!
    const kept = byName.get(name)
    // The root wins over any other path; among other paths of equal length the first one stays.
    if (!kept || entry.path!.length < kept.path!.length || entry.path === '/') byName.set(name, entry)
  }
  return [...byName.values()].toSorted((a, b) => a.label.localeCompare(b.label))
}

/** Without the dots that end a full name. They are looked for once: another machine may send millions of dots. */
export const withoutDots = (name: string) => name.trim().replace(/(?<!\.)\.+$/, '')

/** An IPv6 address stands in brackets before a port. */
export const bracketed = (host: string) => (host.includes(':') && !host.startsWith('[') ? `[${host}]` : host)

const objectOf = (value: unknown) => rowOf(value) ?? {}

function portOf(digits: string | undefined): number | undefined {
  // Missing digits become NaN, which fails both comparisons, so they give undefined just as 0 or
  // 70000 does.
  const port = Number(digits)
  return port >= 1 && port <= 65_535 ? port : undefined
}
