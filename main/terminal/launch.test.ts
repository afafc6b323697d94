import { afterEach, expect, it, vi } from 'vitest'
import { seatEnvironment, terminalCommand, terminalEnvironment } from './launch.ts'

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

it('runs another shell when the preferred one is gone', () => {
  vi.stubEnv('SHELL', '/no/such/shell')
  expect(terminalCommand().file).toMatch(/^\/bin\/(ba|z)sh$/)
})

it('gives a seat its own environment, without the marks of an agent session around the application', () => {
  vi.stubEnv('CLAUDECODE', '1')
  vi.stubEnv('TERM', '')
  const env = { ORLEND_SEAT: 'chosen', CLAUDECODE: '2', TERM: 'dumb' }
  const launch = { kind: 'harness', env } as const
  const seat = seatEnvironment({ agentKey: 'local:codex', canvasName: 'main', nodeId: 'n' }, launch)
  expect(seat).toMatchObject({ ORLEND_SEAT: 'chosen', ORLEND_NODE_REF: 'main:n', TERM: 'xterm-256color' })
  expect(seat).not.toHaveProperty('CLAUDECODE')
  expect(terminalEnvironment(launch)).toMatchObject({ CLAUDECODE: '2', TERM: 'xterm-256color' })
})
