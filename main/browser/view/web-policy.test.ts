/*
 * Checks the verdicts on hosts and which strings pass as origins or grants, without any network.
 */
import { expect, test } from 'vitest'
import { canonicalBrowserOrigin, makeBrowserExactOriginGrant } from './origins.ts'
import { networkDecision } from './web-policy.ts'

// A public address is allowed outright, while a name such as example.org gets `resolve`, because
// only its addresses can settle the matter.
test.each([
  ['http://example.org:443/', 'resolve'],
  ['http://8.8.8.8:80/', 'allow'],
  ['http://[2606:4700::1111]:80/', 'allow'],
  ['http://127.0.0.1:8000/', 'deny'],
  ['http://[::1]:8000/', 'deny'],
  ['http://localhost:8000/', 'deny'],
  ['http://printer.lan:80/', 'deny'],
])('%s: %s', (url, decision) => {
  expect(networkDecision(url)).toBe(decision)
})

test('a grant lets one port of this machine through', () => {
  // The port is part of the grant: 8001 misses it, falls through to the general rules and is
  // denied as loopback.
  const grant = makeBrowserExactOriginGrant('http://127.0.0.1:8000')
  expect(networkDecision('http://127.0.0.1:8000/', grant)).toBe('allow')
  expect(networkDecision('http://127.0.0.1:8001/', grant)).toBe('deny')
})

test.each([
  'http://127.0.0.1:80',
  'http://127.0.0.1:8000/',
  'https://127.0.0.1:8000',
  'http://10.0.0.1:8000',
])('no grant for %s', (origin) => {
  expect(() => makeBrowserExactOriginGrant(origin)).toThrow(TypeError)
})

test.each(['https://a.org/', 'HTTPS://a.org', 'https://a.org:443', 'ftp://a.org', 'a.org'])(
  '%s is no origin as it is compared',
  (origin) => {
    expect(() => canonicalBrowserOrigin(origin)).toThrow('browser origin must be a canonical HTTP(S) origin')
  },
)
