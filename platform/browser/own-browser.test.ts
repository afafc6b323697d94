/*
 * Puts small shell scripts in the place of a browser and of the Mac's open command. Each writes
 * its arguments to a log, which the tests poll because openInOwnBrowser does not wait for the
 * process it starts. The first test covers which addresses get through, the second how an
 * application is launched.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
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
  // A start for any of these would add a line to the log, and the exact lists expected below would
  // not match.
  for (const address of refused) openInOwnBrowser(address, program)
  openInOwnBrowser('https://example.org/?a=b&c', program)
  await expect.poll(started).toEqual(['[https://example.org/?a=b&c]'])
  openInOwnBrowser('chrome://newtab/', program)
  await expect.poll(started).toEqual(['[https://example.org/?a=b&c]', '[]'])
})

test('the application of a Mac is opened by the system, and its user is asked in its own name', async () => {
  const log = join(folder, 'log')
  writeFileSync(join(folder, 'open'), `#!/bin/sh\necho "[$*]" > '${log}'\n`, { mode: 0o755 })
  // With only this folder in the path, the bare command name open finds the script written above.
  vi.stubEnv('PATH', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  openInOwnBrowser('https://example.org/', '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome')
  await expect
    .poll(() => existsSync(log) && readFileSync(log, 'utf8'))
    .toBe('[-n -a /Applications/Google Chrome.app --args https://example.org/]\n')
})
