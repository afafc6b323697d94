/*
 * Pins down the limits of the browser's input rules with values on both sides of each border:
 * identifiers, web addresses, text cut to a number of bytes, and the bounds of a page. The tables
 * hold plain inputs and results, so a new case is one more row.
 */
import { describe, expect, test } from 'vitest'
import {
  exactBrowserOrigin,
  exactBrowserUrl,
  isValidControlRequestId,
  isValidBrowserSessionId,
  isValidProfileId,
} from './rules.ts'
import { parseBrowserSurfaceBounds } from './surface-bounds.ts'
import { clampUtf8Bytes } from './utf8.ts'

test.each([
  [isValidProfileId, ['a', '0-x', 'a'.repeat(63)], ['', '-a', 'A', 'a_b', 'a\n', 'a'.repeat(64), 1]],
  [isValidBrowserSessionId, ['a', 'A9._:-', 'a'.repeat(256)], ['', '-a', 'a b', 'a\n', 'é', 'a'.repeat(257)]],
  [
    isValidControlRequestId,
    ['0'.repeat(32), 'f'.repeat(64), '01234567-89ab-4def-8123-456789abcdef'],
    ['0'.repeat(33), 'F'.repeat(32), '01234567-89ab-9def-8123-456789abcdef', undefined],
  ],
])('%o', (rule, valid, invalid) => {
  // Filtering leaves the values that were judged wrongly, so a failure names them.
  expect(valid.filter((value) => !rule(value))).toEqual([])
  expect(invalid.filter((value) => rule(value))).toEqual([])
})

// Scheme and host become lower case, the default port 443 goes and the space is encoded. An
// address with a user name is refused, not stripped. The last one has 16,404 characters.
test.each([
  ['HTTPS://Example.org:443/a b', 'https://example.org/a%20b', 'https://example.org'],
  ['http://example.org:8080', 'http://example.org:8080/', 'http://example.org:8080'],
  ['https://user@example.org/', undefined, undefined],
  ['file:///etc/passwd', undefined, undefined],
  ['about:blank', undefined, undefined],
  [`https://example.org/${'a'.repeat(16_384)}`, undefined, undefined],
])('the exact address of %.40s', (url, exact, origin) => {
  expect(exactBrowserUrl(url)).toBe(exact)
  expect(exactBrowserOrigin(url)).toBe(origin)
})

// A character is never split. Each euro sign takes three bytes, so 8 bytes hold two and leave two
// unused; the emoji needs four, but only three remain after the a.
test.each([
  ['€€€', 8, '€€'],
  ['a😀', 4, 'a'],
  ['abc', 3, 'abc'],
  ['abc', 0, ''],
  ['abc', 2.5, ''],
])('%s cut to %d bytes is %s', (text, bytes, cut) => {
  expect(clampUtf8Bytes(text, bytes)).toBe(cut)
})

describe('the place of a page', () => {
  // The largest size that passes: 8193 is refused below.
  const place = { x: 0, y: 0, width: 8192, height: 8192 }

  test('is taken as it stands', () => {
    expect(parseBrowserSurfaceBounds(place)).toEqual({ ok: true, value: place })
  })

  test.each([
    [{ ...place, z: 1 }, 'browser bounds must contain exactly x, y, width, height'],
    [[0, 0, 1, 1], 'browser bounds must contain exactly x, y, width, height'],
    [{ ...place, width: 10.5 }, 'browser bounds must be finite integers'],
    [{ ...place, x: '0' }, 'browser bounds must be finite integers'],
    [{ ...place, y: -1_000_001 }, 'browser bounds coordinates exceed the hard limit'],
    [{ ...place, width: 8193 }, 'browser bounds dimensions exceed the hard limit'],
    [{ ...place, height: 0 }, 'browser bounds dimensions exceed the hard limit'],
    [{ ...place, width: 16_385, height: 1 }, 'browser bounds dimensions exceed the hard limit'],
  ])('%o: %s', (input, message) => {
    expect(parseBrowserSurfaceBounds(input)).toEqual({ ok: false, code: 'invalid', message })
  })
})
