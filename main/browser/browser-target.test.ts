import { describe, expect, test } from 'vitest'
import { classifyBrowserTarget, classifyIpAddress } from './browser-target.ts'

describe('opens', () => {
  test.each([
    ['https://Example.ORG/a?b#c', 'https://example.org/a?b#c'],
    ['http://8.8.8.8:8080', 'http://8.8.8.8:8080/'],
    ['https://100.128.0.1/', 'https://100.128.0.1/'],
    ['https://[2606:4700::1111]/', 'https://[2606:4700::1111]/'],
    ['https://bücher.de/', 'https://xn--bcher-kva.de/'],
    ['https://some.notlocal/', 'https://some.notlocal/'],
  ])('%s', (url, normalizedUrl) => {
    expect(classifyBrowserTarget(url)).toMatchObject({ allowed: true, normalizedUrl })
  })
})

describe('refuses', () => {
  test.each([
    ['no address', 'invalid_url'],
    ['ftp://example.org/', 'scheme'],
    ['file:///etc/passwd', 'scheme'],
    ['javascript:alert(1)', 'scheme'],
    [' https://example.org/', 'ambiguous_host'],
    ['https:/example.org/', 'ambiguous_host'],
    ['https:\\\\example.org/', 'ambiguous_host'],
    ['https://example.org:/', 'ambiguous_host'],
    ['https://example.org./', 'ambiguous_host'],
    ['https://some_name.org/', 'ambiguous_host'],
    ['http://134744072/', 'ambiguous_host'],
    ['http://0x8.8.8.8/', 'ambiguous_host'],
    ['https://user@example.org/', 'credentials'],
    ['https://@example.org/', 'credentials'],
    ['http://127.0.0.1/', 'non_public_ip'],
    ['http://10.1.2.3/', 'non_public_ip'],
    ['http://100.64.0.1/', 'non_public_ip'],
    ['http://255.255.255.255/', 'non_public_ip'],
    ['http://[::1]/', 'non_public_ip'],
    ['http://[::ffff:8.8.8.8]/', 'non_public_ip'],
    ['http://[fd00::1]/', 'non_public_ip'],
    ['http://printer/', 'local_host'],
    ['http://nas.home.arpa/', 'local_host'],
    ['http://localhost:3000/', 'local_host'],
  ])('%s (%s)', (url, reason) => {
    expect(classifyBrowserTarget(url)).toEqual({ allowed: false, reason })
  })
})

test.each([
  ['9.9.9.9', 'public'],
  ['169.254.1.1', 'non_public'],
  ['08.8.8.8', 'invalid'],
  ['256.1.1.1', 'invalid'],
  ['2001:db8::1', 'non_public'],
  ['2a00::1', 'public'],
  ['::ffff:1.2.3.4', 'invalid'],
  ['fe80::1%eth0', 'invalid'],
])('the address %s is %s', (address, expected) => {
  expect(classifyIpAddress(address)).toBe(expected)
})
