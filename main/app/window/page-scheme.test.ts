/*
 * Runs the handler from page-scheme.ts against real files in a temporary folder and compares
 * status, body and length header. One folder and one handler are built before the tests and shared
 * by them, while the test about a replaced page builds a second root in the same folder. Requests
 * go straight to the handler function, so no window or protocol registration takes part.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { SchemeHandler } from '../../../platform/index.ts'
import { createTrustedRendererHandler } from './page-scheme.ts'

let folder: string
let handler: SchemeHandler

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'page-'))
  const root = join(folder, 'renderer')
  // A directory with a servable extension gets past the content type check, so the request reaches
  // the file lookup and ends in 404 instead of 415.
  mkdirSync(join(root, 'folder.css'), { recursive: true })
  writeFileSync(join(folder, 'secret.css'), 'secret')
  // Each file holds its own name, so the body shows which file answered: inside.html has to return
  // the text "index.html".
  for (const name of ['index.html', 'UPPER.PNG', 'notes.txt', 'plain', 'a b.css', '..odd.css']) {
    writeFileSync(join(root, name), name)
  }
  symlinkSync(join(folder, 'secret.css'), join(root, 'escape.css'))
  symlinkSync(join(root, 'index.html'), join(root, 'inside.html'))
  handler = await createTrustedRendererHandler(root)
})
afterAll(() => rmSync(folder, { recursive: true }))

// Rows without a third column expect the fixed refusal text. "%252e%252e" decodes once to
// "%2e%2e", which still looks encoded and is therefore refused with 400.
test.each([
  ['orlend-app://renderer/', 200, 'index.html'],
  ['orlend-app://renderer/index.html', 200, 'index.html'],
  ['orlend-app://renderer/a%20b.css', 200, 'a b.css'],
  ['orlend-app://renderer/..odd.css', 200, '..odd.css'],
  ['orlend-app://renderer/inside.html', 200, 'index.html'],
  ['orlend-app://renderer/UPPER.PNG', 200, 'UPPER.PNG'],
  ['orlend-app://renderer', 400],
  ['orlend-app://renderer/index.html?v=1', 400],
  ['orlend-app://renderer/index.html#top', 400],
  ['orlend-app://renderer:80/index.html', 400],
  ['orlend-app://user@renderer/index.html', 400],
  ['orlend-app://other/index.html', 400],
  ['http://renderer/index.html', 400],
  ['orlend-app://renderer/..%2Fsecret.css', 400],
  ['orlend-app://renderer/..%5csecret.css', 400],
  ['orlend-app://renderer/..\\secret.css', 400],
  ['orlend-app://renderer/../secret.css', 400],
  ['orlend-app://renderer/%2e%2e/secret.css', 400],
  ['orlend-app://renderer/%252e%252e/secret.css', 400],
  ['orlend-app://renderer/a//b.css', 400],
  ['orlend-app://renderer/%00.css', 400],
  ['orlend-app://renderer/%zz.css', 400],
  ['orlend-app://renderer/C:/x.css', 400],
  ['orlend-app://renderer/notes.txt', 415],
  ['orlend-app://renderer/plain', 415],
  ['orlend-app://renderer/escape.css', 403],
  ['orlend-app://renderer/folder.css', 404],
  ['orlend-app://renderer/missing.css', 404],
])('GET %s: %i', async (url, status, text = 'request rejected\n') => {
  const response = await handler({ url, method: 'GET' })
  expect([response.status, Buffer.from(response.body!).toString()]).toEqual([status, text])
  // The character count equals the byte count only because all expected texts are ASCII.
  expect(response.headers['Content-Length']).toBe(String(text.length))
})

test('HEAD tells the length and sends nothing, other methods are refused', async () => {
  const url = 'orlend-app://renderer/index.html'
  const head = await handler({ url, method: 'HEAD' })
  expect(head).toMatchObject({ status: 200, headers: { 'Content-Length': '10' } })
  expect(head.body).toBeUndefined()
  expect(await handler({ url, method: 'POST' })).toMatchObject({ status: 405 })
})

test('a page is served as it was at the start, whatever is installed meanwhile', async () => {
  const root = join(folder, 'installed')
  mkdirSync(join(root, 'assets'), { recursive: true })
  writeFileSync(join(root, 'assets', 'fleet-1.js'), 'old')
  const running = await createTrustedRendererHandler(root)
  // With the folder gone, a read from disk would end in 404, so only the copy held in memory can
  // still answer "old".
  rmSync(root, { recursive: true })
  const response = await running({ url: 'orlend-app://renderer/assets/fleet-1.js', method: 'GET' })
  expect(Buffer.from(response.body!).toString()).toBe('old')
})

test('a root that is no directory is refused', async () => {
  // The path has to exist: for a missing one, realpath would reject first with a different error.
  await expect(createTrustedRendererHandler(join(folder, 'secret.css'))).rejects.toThrow(
    'trusted renderer root is not a directory',
  )
})
