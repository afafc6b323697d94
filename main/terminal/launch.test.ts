/*
 * Checks which program and folder a launch leads to, with SHELL and HOME faked so that the
 * machine's own settings do not matter.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { terminalCommand, resolveCwd } from './launch.ts'

afterEach(() => vi.unstubAllEnvs())

it.each([
  [undefined, '/bin/sh', ['-l']],
  [{ kind: 'shell' }, '/bin/sh', ['-l']],
  [{ kind: 'shell', argv: ['/bin/bash'] }, '/bin/bash', ['-l']],
  [{ kind: 'shell', argv: ['/bin/bash', '-i'] }, '/bin/bash', ['-i']],
  [{ kind: 'command', argv: ['', 'htop'] }, 'htop', []],
  [{ kind: 'command', argv: [] }, '/bin/sh', ['-l']],
] as const)('%o runs %s %o', (launch, file, args) => {
  vi.stubEnv('SHELL', '/bin/sh')
  expect(terminalCommand(launch)).toMatchObject({ file, args })
})

it.each([
  [undefined, '/home/op'],
  ['~', '/home/op'],
  ['~/shop ', '/home/op/shop'],
  ['/srv/~', '/srv/~'],
  ['~ann/shop', '~ann/shop'],
])('the folder %s is %s', (cwd, folder) => {
  // Only a tilde that stands alone or before a slash means the home; ~ann stays as it is.
  vi.stubEnv('HOME', '/home/op')
  expect(resolveCwd({ kind: 'shell', ...(cwd && { cwd }) })).toBe(folder)
})

it('runs another shell when the preferred one is gone', () => {
  // The fallback depends on the platform, so either shell will do.
  vi.stubEnv('SHELL', '/no/such/shell')
  expect(terminalCommand().file).toMatch(/^\/bin\/(ba|z)sh$/)
})
