import {
  chmodSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { IN_ITS_OWN_SESSION, spawnIndependent, systemLibrary } from './independent.ts'
import { createLoginItems } from './login-items.ts'
import { openExternal } from './open-external.ts'
import { watchPower } from './power.ts'
import { startBesideFinder } from './relaunch.ts'

const folder = mkdtempSync(join(tmpdir(), 'system-'))
afterAll(() => rmSync(folder, { recursive: true }))

test('a login item is a launch agent that starts this very command', () => {
  const items = createLoginItems({ name: 'My <App>', os: 'darwin', library: folder })
  expect(items.get()).toMatchObject({ openAtLogin: false, wasOpenedAtLogin: false })
  items.set({ openAtLogin: true, openAsHidden: false })
  expect(items.get().openAtLogin).toBe(true)
  const agent = readFileSync(join(folder, 'LaunchAgents/my-app-.plist'), 'utf8')
  expect(agent).toContain(`<string>${process.execPath}</string>`)
  items.set({ openAtLogin: false, openAsHidden: false })
  expect(items.get().openAtLogin).toBe(false)
  expect(() => createLoginItems({ name: 'My App', os: 'linux' }).get()).toThrow(/Only macOS/)
})

test('an address goes to the system as one argument, and a refusal is told', async () => {
  const program = join(folder, 'opener')
  writeFileSync(program, `#!/bin/sh\nprintf '%s|' "$@" > ${folder}/seen\n[ "$1" != https://refused/ ]\n`)
  chmodSync(program, 0o755)
  await openExternal('https://example.org/?a=$(touch x)&b="c d"', program)
  expect(readFileSync(join(folder, 'seen'), 'utf8')).toBe(
    'https://example.org/?a=$(touch%20x)&b=%22c%20d%22|',
  )
  await expect(openExternal('https://refused', program)).rejects.toThrow(/found nothing that opens/)
  await expect(openExternal('https://example.org', '/nowhere')).rejects.toThrow(/could not be run/)
  await expect(openExternal('--help', program)).rejects.toThrow(/Invalid URL/)
})

test('what the Finder has started goes on as a process that it does not know', async () => {
  const file = join(folder, 'started')
  const command = ['/bin/sh', '-c', 'echo "$KEPT, ${XPC_SERVICE_NAME-none}" >"$0"', file]
  const env = { KEPT: 'kept', XPC_SERVICE_NAME: 'application.my.app.1.2' }
  expect(startBesideFinder(env, command, true)).toBe(false)
  expect(startBesideFinder(env, command, false)).toBe(true)
  await expect.poll(() => existsSync(file) && readFileSync(file, 'utf8')).toBe('kept, none\n')
  expect(startBesideFinder({ XPC_SERVICE_NAME: 'my.app' }, command, false)).toBe(false)
})

test.runIf(process.platform === 'linux')('a program that answers for itself is started whole', async () => {
  const file = join(folder, 'independent')
  const script = 'echo "$KEPT $1 $(ps -o sid= -p $$) $$" >"$0"; readlink /proc/$$/fd/2 >>"$0"'
  const command = ['/bin/sh', '-c', script, file, 'an argument']
  // Here the system has no such wish, and another number for a session.
  expect(spawnIndependent(command, {})).toBe(false)
  const system = systemLibrary()
  const disclaimed = vi.fn(() => 0)
  const linuxFlags = (flags: unknown) => (flags === IN_ITS_OWN_SESSION ? 0x80 : 0)
  const library = {
    func: (declaration: string) => {
      if (declaration.includes('setdisclaim')) return disclaimed
      const real = system.func(declaration)
      if (!declaration.includes('setflags')) return real
      return (attributes: unknown, flags: unknown) => real(attributes, linuxFlags(flags))
    },
  }
  expect(spawnIndependent(command, { PATH: process.env.PATH, KEPT: 'kept' }, () => library)).toBe(true)
  expect(disclaimed).toHaveBeenCalledWith(expect.anything(), 1)
  await expect.poll(() => existsSync(file) && readFileSync(file, 'utf8').split('\n').length).toBe(3)
  const [words, errors] = readFileSync(file, 'utf8').split('\n')
  expect(words).toMatch(/^kept an argument +(\d+) \1$/)
  expect(errors).toBe(readlinkSync('/proc/self/fd/2'))
})

test('a machine that was asleep is noticed by the next tick', () => {
  vi.useFakeTimers()
  try {
    const resumed = vi.fn()
    watchPower().on('resume', resumed)
    vi.advanceTimersByTime(60_000)
    expect(resumed).not.toHaveBeenCalled()
    vi.setSystemTime(Date.now() + 3_600_000)
    vi.advanceTimersByTime(5_000)
    expect(resumed).toHaveBeenCalledTimes(1)
  } finally {
    vi.useRealTimers()
  }
})
