import { expect, test } from 'vitest'
import type { AppTerminalIo, TerminalExit } from '../process/index.ts'
import { SessionRun } from './session-run.ts'
import type { ProcessAuthority } from './session-run.ts'

test.each<[string, TerminalExit, string]>([
  ['ends by itself', { code: 3, signal: undefined }, 'exit_3'],
  ['is killed', { code: 0, signal: 9 }, 'signal_9'],
])('a session whose terminal breaks runs on without input until its program %s', async (_, exit, reason) => {
  const { promise: exited, resolve: end } = Promise.withResolvers<TerminalExit>()
  let isBroken = false
  const io = {
    onData: () => () => {},
    onError: () => () => {},
    write: () => {
      if (isBroken) throw new Error('EPIPE')
    },
    exited,
  } as unknown as AppTerminalIo
  const processes = { spawnTerminal: () => ({ io }) } as unknown as ProcessAuthority
  const { promise: told, resolve: tell } = Promise.withResolvers<TerminalExit>()
  const run = new SessionRun({ bindingId: 'b', hostId: 'local', cwd: '/' }, processes, {
    onEntry: () => {},
    onExit: tell,
  })
  const state = () => [run.phase, run.status, run.isWritable]
  expect(state()).toEqual([{ _tag: 'Opening', surface: 'native' }, 'starting', false])
  run.start({ file: 'sh', args: [] }, {})
  expect(state()).toEqual([{ _tag: 'Live', surface: 'native' }, 'running', true])

  expect(run.write('a')).toBe(true)
  isBroken = true
  expect(run.write('b')).toBe(false)
  isBroken = false
  expect(state()).toEqual([{ _tag: 'Broken', surface: 'native', reason: 'pipe' }, 'running', false])

  end(exit)
  await told
  expect(state()).toEqual([{ _tag: 'Closed', surface: 'native', reason }, 'exited', false])
})
