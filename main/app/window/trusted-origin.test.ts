/*
 * Pins down which addresses count as the trusted page and when a page is granted a permission. The
 * first tests question the result of resolveTrustedRendererOrigin for packaged and development
 * builds. The last group installs the permission policy on a fake desktop, catches its two
 * handlers and asks both the same question.
 */
import { afterEach, describe, expect, test } from 'vitest'
import type { PermissionCheckHandler, PermissionRequestHandler } from '../../../platform/index.ts'
import { setTrustedMainWebContents } from '../../ipc/trusted-sender.ts'
import { FakeDesktop } from './desktop.fixture.ts'
import { installTrustedRendererPermissionPolicy } from './permission-policy.ts'
import { resolveTrustedRendererOrigin } from './trusted-origin.ts'

const HOME = 'orlend-app://renderer/index.html'

test('a packaged build trusts one address, to the letter', () => {
  const { initialUrl, allows } = resolveTrustedRendererOrigin(true, 'http://localhost:5173')
  expect(initialUrl).toBe(HOME)
  // Each differs from the one address by a little or altogether. The development server is refused
  // too, although it was passed in.
  const others = [`${HOME}?`, `${HOME}#a`, 'orlend-app://renderer/', 'http://localhost:5173/', '']
  expect([HOME, ...others].map(allows)).toEqual([true, false, false, false, false, false])
})

describe('a development build', () => {
  test('trusts every path of its server and nothing else', () => {
    const { initialUrl, allows } = resolveTrustedRendererOrigin(false, 'http://localhost:5173')
    expect(initialUrl).toBe('http://localhost:5173/')
    expect(allows('http://localhost:5173/any/path?query')).toBe(true)
    for (const url of [
      'http://localhost:5174/',
      'https://localhost:5173/',
      'http://127.0.0.1:5173/',
      'http://a@localhost:5173/',
      HOME,
    ]) {
      expect(allows(url), url).toBe(false)
    }
  })

  // Some of these fail only after parsing: the URL parser drops port 80 as the default of http,
  // and it turns LOCALHOST into lower case, so the text no longer matches what was configured.
  test.each([
    undefined,
    '',
    'localhost:5173',
    'http://localhost',
    'http://localhost:80/',
    'http://localhost:5173/app',
    'http://localhost:5173/?a',
    'http://localhost:5173/#a',
    'http://192.168.0.7:5173/',
    'ftp://localhost:5173/',
    'http://LOCALHOST:5173/',
  ])('does not start with %s', (url) => {
    expect(() => resolveTrustedRendererOrigin(false, url)).toThrow(
      / must be an exact http\(s\) localhost or 127\.0\.0\.1 root URL with an explicit port$/,
    )
  })
})

describe('permissions', () => {
  // Trust is global state. Without this reset the next case would not begin untrusted, as its
  // first expectation demands.
  afterEach(() => setTrustedMainWebContents())

  const desktop = new FakeDesktop()
  const [main, other] = [desktop.openWindow(), desktop.openWindow()]
  // Both windows show the same address, so only the identity of the contents can tell them apart.
  main.contents.address = other.contents.address = HOME
  let check!: PermissionCheckHandler
  let request!: PermissionRequestHandler
  installTrustedRendererPermissionPolicy(
    {
      setPermissionCheckHandler: (handler) => void (check = handler),
      setPermissionRequestHandler: (handler) => void (request = handler),
    },
    () => main,
  )
  const write = 'clipboard-sanitized-write'

  test.each([
    ['the trusted page writing to the clipboard', main, write, HOME, true, true],
    ['another permission', main, 'clipboard-read', HOME, true, false],
    ['a frame inside the page', main, write, HOME, false, false],
    ['another address', main, write, 'https://example.org/', true, false],
    ['another window', other, write, HOME, true, false],
  ])('%s', (_name, { contents }, permission, requestingUrl, isMainFrame, granted) => {
    const ask = () => {
      let answer: boolean | undefined
      request(contents, permission, (given) => (answer = given), { requestingUrl, isMainFrame })
      // The check and the request must agree. A request that is not answered at once leaves the
      // answer undefined and fails here.
      expect(check(contents, permission, requestingUrl, { isMainFrame })).toBe(answer)
      return answer
    }
    expect(ask()).toBe(false)
    setTrustedMainWebContents(main.contents, { allows: (url) => url === HOME })
    expect(ask()).toBe(granted)
  })
})
