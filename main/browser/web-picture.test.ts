/*
 * Runs `fetchWebPicture` against a local server whose paths choose the answer: a redirect, an
 * oversized body or a small one of a given type. Stubbed host names make that server look public
 * or private, and the recorded requests show whether a forbidden address was really called.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { fetchWebPicture } from './web-picture.ts'

/**
 * Host without port, then path. The server and the tests share this array, so it is emptied in
 * place.
 */
const asked: string[] = []
const server = createServer(({ url = '', headers: { host } }, response) => {
  asked.push(`${host?.replace(/:.*/, '')}${url}`)
  // `/as/image%2Fpng` gives the kind `as` and the rest `image%2Fpng`, decoded below into the
  // content type.
  const [, kind = '', rest = ''] = /^\/(\w+)\/?(.*)/.exec(url) ?? []
  if (kind === 'to') return response.writeHead(302, { location: decodeURIComponent(rest) }).end()
  response.writeHead(200, { 'content-type': decodeURIComponent(rest) })
  // 17 MiB, just over the 16 MiB that a picture may have.
  response.end(kind === 'endless' ? Buffer.alloc(17 * 1024 * 1024) : 'picture')
})
let port: number

// Both names lead here; one as if from the public web, the other one as if from the next room.
beforeAll(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening')
  port = (server.address() as AddressInfo).port
  vi.stubEnv('ORLEND_E2E', '1')
  vi.stubEnv(
    'ORLEND_E2E_HOSTS',
    'web.example.com=93.184.215.14>127.0.0.1,inside.example.com=10.0.0.9>127.0.0.1',
  )
})
beforeEach(() => void (asked.length = 0))
afterAll(() => {
  vi.unstubAllEnvs()
  server.close()
})

const png = encodeURIComponent('image/png')
const picture = `data:image/png;base64,${btoa('picture')}`
const web = (path: string) => `http://web.example.com:${port}/${path}`

test('a picture of the public web is fetched, also from where it has gone', async () => {
  expect(await fetchWebPicture(web(`as/${png}`))).toBe(picture)
  expect(await fetchWebPicture(web(`to/${encodeURIComponent(web(`as/${png}`))}`))).toBe(picture)
})

// Addresses are functions because this table is built before `beforeAll` has set `port`.
test.each([
  ['at an address of this machine', () => `http://127.0.0.1:${port}/restart`],
  ['at its name', () => `http://localhost:${port}/restart`],
  ['behind a name that leads into the private network', () => `http://inside.example.com:${port}/restart`],
  ['that is no address of the web', () => 'file:///etc/passwd'],
])('nothing is fetched %s, not through a redirect either', async (_, address) => {
  expect(await fetchWebPicture(address())).toBeUndefined()
  expect(asked).toEqual([])
  expect(await fetchWebPicture(web(`to/${encodeURIComponent(address())}`))).toBeUndefined()
  // The one request is the redirect itself; its target was never asked.
  expect(asked).toHaveLength(1)
})

test.each([
  ['a program for drawing', `as/${encodeURIComponent('image/svg+xml')}`],
  ['a page', 'as/text%2Fhtml'],
  ['one without end', `endless/${png}`],
  ['one that is always elsewhere', 'to/%2Fto%2F%252F'],
])('%s is no picture', async (_, path) => {
  expect(await fetchWebPicture(web(path))).toBeUndefined()
})
