/*
 * Feeds a made-up serve status through the catalog, then tries the host and port parser and the
 * search for a peer on awkward input. No real machine is asked: `answer` stands for the command's
 * result and is exchanged midway to see what a failure leaves behind.
 */
import { expect, test } from 'vitest'
import { HostServeCatalog } from './serve-catalog.ts'
import { parseHostPort } from './serve-status.ts'
import { parseTailscaleStatusJson, resolveTailscaleHostForQuery } from './tailscale-peers.ts'

const handlers = (paths: Record<string, string>) => ({
  Handlers: Object.fromEntries(Object.entries(paths).map(([path, Proxy]) => [path, { Proxy }])),
})

/**
 * Holds well-formed parts beside ones to be passed over: a service that is a string, a web host
 * without handlers and a TCP key that is no number. `svc:bare` has no handlers either, but as a
 * service it still gets an entry.
 */
const STATUS = {
  Services: {
    'svc:shop': {
      Web: {
        'shop.net.example:443': handlers({ '/api': 'http://127.0.0.1:4000/x', '/': 'http://127.0.0.1:3000' }),
      },
    },
    'svc:bare': { Web: { 'bare.net.example:8443': {} } },
    'svc:broken': 'no object',
  },
  Web: { 'box.net.example:443': handlers({ '/': 'http://127.0.0.1:5173' }), 'idle.net.example:443': {} },
  TCP: { 5432: { TCPForward: '127.0.0.1:5432' }, 3000: { TCPForward: '127.0.0.1:3000' }, x: {} },
}

test('the addresses that a machine gives out', async () => {
  let answer = { ok: true, stdout: JSON.stringify(STATUS) }
  const catalog = new HostServeCatalog({
    runServeStatus: async () => answer,
    resolveHostBase: () => 'box',
  })
  // Nothing is known yet, so this answers undefined but starts a lookup, which the `refresh` below
  // joins.
  expect(catalog.preferredUrl('local', [3000])).toBeUndefined()
  expect(catalog.peekOrEmpty('local')).toEqual({ hostId: 'local', entries: [] })
  const { entries, services, error } = await catalog.refresh('local')
  expect(error).toBeUndefined()
  // Services come first, then web, then TCP. Within `shop` the root precedes `/api`, and port 3000
  // precedes 5432 because JavaScript lists integer keys in ascending order.
  expect(entries.map(({ label, publicUrl, localPort }) => [label, publicUrl, localPort])).toEqual([
    ['shop', 'https://shop.net.example', 3000],
    ['shop/api', 'https://shop.net.example/api', 4000],
    ['bare', 'https://bare.net.example:8443', undefined],
    ['box', 'https://box.net.example', 5173],
    [':3000→:3000', 'http://box:3000', 3000],
    [':5432→:5432', 'http://box:5432', 5432],
  ])
  expect(services.map(({ label }) => label)).toEqual(['bare', 'shop'])
  expect([catalog.listServices('local'), catalog.listServices('box')]).toEqual([services, []])
  // The order of the ports asked for does not matter: the service on 3000 outranks the plain
  // forwards of both ports.
  expect(catalog.preferredUrl('local', [5432, 3000])?.url).toBe('https://shop.net.example')

  // The command succeeds but its output cannot be parsed, so the old entries stay and the error is
  // told beside them.
  answer = { ok: true, stdout: 'no json' }
  expect(await catalog.refresh('local')).toEqual(
    expect.objectContaining({ entries, error: expect.stringContaining('JSON') }),
  )
  expect(catalog.peekOrEmpty('local')).toMatchObject({ entries, error: expect.stringContaining('JSON') })
})

test.each([
  ['[fd7a::1]:8443', { host: 'fd7a::1', port: 8443 }],
  ['box.net.example.', { host: 'box.net.example' }],
  ['box:http', { host: 'box:http' }],
])('host and port of %s', (text, expected) => expect(parseHostPort(text)).toEqual(expected))

// The `x` at the end keeps the dots from being a suffix, which is the slow case for a pattern that
// tries again from every dot.
test('a machine that sends dots without end holds nobody up', { timeout: 10_000 }, () => {
  const dots = `${'.'.repeat(300_000)}x`
  expect(parseHostPort(dots).host).toBe(dots)
  const status = parseTailscaleStatusJson({ Peer: { a: { DNSName: dots } } })
  expect(resolveTailscaleHostForQuery({ hostId: 'box' }, status)).toBeUndefined()
})

const peers = [
  { HostName: "Ada's Mac Studio", DNSName: 'studio.net.example.', Online: false },
  { HostName: 'build-box', DNSName: 'build.net.example.', Online: true },
  { HostName: 'lab-build', TailscaleIPs: ['fd7a::2', '100.64.0.2'], Online: true },
  { OS: 'linux' },
]

// `lab-build` has no DNS name and gets its IPv4 address, although the IPv6 one is listed first. An
// endpoint is matched without its `ops@`, even when the host id fits nobody.
test.each([
  ['build', undefined, 'build.net.example'],
  ['x', 'ops@studio.net.example', 'studio.net.example'],
  ['adas-mac-studio', undefined, 'studio.net.example'],
  ['lab-build', undefined, '100.64.0.2'],
  // Too short to be found within a name.
  ['lab', undefined, undefined],
  // A machine that is away must be named in full.
  ['mac-studio', undefined, undefined],
  ['local', undefined, undefined],
])('%s at %s is the peer %s', (hostId, sshEndpoint, expected) => {
  const status = parseTailscaleStatusJson({ Peer: { ...peers } })
  expect(resolveTailscaleHostForQuery({ hostId, sshEndpoint }, status)).toBe(expected)
})
