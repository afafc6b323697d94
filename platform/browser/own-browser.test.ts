import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openInOwnBrowser } from './own-browser.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'own-browser-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('links and new tabs open in the browser of its user, and nothing else does', async () => {
  const program = join(folder, 'browser')
  const log = join(folder, 'log')
  writeFileSync(program, `#!/bin/sh\necho "[$*]" >> '${log}'\n`)
  chmodSync(program, 0o755)
  const started = () => (existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : [])

  const refused = ['file:///etc/passwd', 'chrome://settings/', 'javascript:alert(1)', '--no-sandbox', '']
  for (const address of refused) openInOwnBrowser(address, program)
  openInOwnBrowser('https://example.org/?a=b&c', program)
  await expect.poll(started).toEqual(['[https://example.org/?a=b&c]'])
  openInOwnBrowser('chrome://newtab/', program)
  await expect.poll(started).toEqual(['[https://example.org/?a=b&c]', '[]'])
})
