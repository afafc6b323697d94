/*
 * Checks that a plain message fails when no program can show it, and is shown in short lines once
 * there is one.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { showPlainMessage } from './plain-message.ts'

test('a text is shown by what the desktop has, and whoever asks hears when it has nothing', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'message-'))
  // Only this folder is searched, and it is empty until the test writes an xmessage into it.
  vi.stubEnv('PATH', folder)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const message = {
    type: 'warning',
    title: 'Small',
    message: 'Small could not start.',
    detail: `${'Install a browser. '.repeat(6)}Start again.`,
    buttons: ['Quit'],
    defaultId: 0,
    cancelId: 0,
  } as const
  await expect(showPlainMessage(message)).rejects.toThrow(/no program/)
  writeFileSync(join(folder, 'xmessage'), `#!/bin/sh\necho "$4" >'${folder}/shown'\n`, { mode: 0o755 })
  await showPlainMessage(message)
  const lines = readFileSync(join(folder, 'shown'), 'utf8').trim().split('\n')
  expect(lines[0]).toBe('Small could not start.')
  expect(lines.at(-1)).toMatch(/Start again\.$/)
  // The detail is one line of 126 characters, so it must have been broken to pass.
  expect(Math.max(...lines.map((line) => line.length))).toBeLessThanOrEqual(90)
})
