/*
 * Checks what the program in an agent's seat is started with, and two helpers that work on what it
 * is told and what it prints. The environment tests call the builder with a small hand-made
 * environment, then the whole merge with the real one stubbed. The resources path and the armed
 * messages live in their modules, so tests that set them put them back.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { terminalEnvironment } from '../terminal/launch.ts'
import { extractSessionIdFromText } from './captured-session-id.ts'
import {
  armFirstTypedMessage,
  clearFirstTypedMessage,
  peekFirstTypedMessage,
  takeFirstTypedMessage,
} from './first-typed-message.ts'
import { buildManagedSeatInject, setSeatResourcesPath } from './seat-environment.ts'
import { seatEnvironment } from './seat-program.ts'

describe('the environment of a seat', () => {
  const root = mkdtempSync(join(tmpdir(), 'seat-env-'))
  afterEach(() => {
    vi.restoreAllMocks()
    setSeatResourcesPath(undefined)
    rmSync(root, { recursive: true, force: true })
  })

  it('names the work plane, and the seat as far as it is known', () => {
    // This folder holds no `dist/orlend`, so no prefix is found, and the exact comparison below
    // also proves that PATH and BASH_ENV are left out.
    vi.spyOn(process, 'cwd').mockReturnValue(root)
    const home = join(homedir(), '.orlend/work')
    const plane = { ORLEND_SOCKET: `${home}/control.sock`, ORLEND_WORK_SOCKET: `${home}/control.sock` }
    const env = { ORLEND_WORK_HOME: ' ', PATH: '/bin' }
    expect(buildManagedSeatInject({ agentKey: ' ', canvasName: 'main' }, env)).toEqual({
      ORLEND_WORK_HOME: home,
      ...plane,
    })
    expect(buildManagedSeatInject({ agentKey: 'k', canvasName: 'main', nodeId: ' n ' }, env)).toMatchObject({
      ORLEND_SEAT: 'k',
      ORLEND_NODE_REF: 'main:n',
    })
  })

  it('finds the command-line tool first, and once installed never in the working directory', () => {
    // `recursive` also makes `root` again, which the hook removed after the test before; the next
    // line needs it.
    mkdirSync(join(root, 'bin'), { recursive: true })
    mkdirSync(join(root, 'dist'))
    writeFileSync(join(root, 'dist/orlend'), '')
    vi.spyOn(process, 'cwd').mockReturnValue(root)
    // The empty entry between the two colons must go, since a shell takes it for the working
    // directory.
    const path = () => buildManagedSeatInject({}, { PATH: '/bin::/usr/bin' }).PATH
    expect(path()).toBe(`${root}/dist:/bin:/usr/bin`)
    // `dist/orlend` still exists, but a resources path ends the search there.
    setSeatResourcesPath(root)
    expect(path()).toBe(`${root}/bin:/bin:/usr/bin`)
  })
})

it('the first message of a run is offered until it is taken, once', () => {
  armFirstTypedMessage('b', ' ')
  expect(peekFirstTypedMessage('b')).toBeUndefined()
  armFirstTypedMessage('b', 'one')
  armFirstTypedMessage(' b ', ' two ')
  expect([peekFirstTypedMessage('b'), takeFirstTypedMessage('b')]).toEqual(['two', 'two'])
  // Once taken, a message blocks further arming under its key until that is cleared.
  armFirstTypedMessage('b', 'three')
  expect(takeFirstTypedMessage('b')).toBeUndefined()
  clearFirstTypedMessage('b')
  armFirstTypedMessage('b', 'four')
  expect(takeFirstTypedMessage('b')).toBe('four')
  clearFirstTypedMessage('b')
})

// Where a text names two ids, the later one is expected in both rows.
it.each([
  ['{"session_id": "0123abcd"}', '0123abcd'],
  ['sessionId=abc', undefined],
  ['thread: aaaaaaaa and session_id=bbbbbbbb', 'bbbbbbbb'],
  ['thread_id=aaaaaaaa CODEX_THREAD_ID=bbbbbbbb', 'bbbbbbbb'],
  ["'thread-id' : 'aaaa-bbbb_c'", 'aaaa-bbbb_c'],
  ['my_session_id=aaaaaaaa', undefined],
  ['Session ID: 0199-abcd-ef', '0199-abcd-ef'],
  ['Session restored', 'restored'],
  ['sessions restored', undefined],
])('the session id in %j is %s', (text, id) => {
  expect(extractSessionIdFromText(text)).toBe(id)
})

it('gives a seat its own environment, without the marks of an agent session around the application', () => {
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('CLAUDECODE', '1')
  vi.stubEnv('TERM', '')
  // The launch's own values are merged over the seat's, so `chosen` beats `local:codex`. TERM
  // loses because the terminal's kind is merged later still, and CLAUDECODE because scrubbing
  // comes last.
  const env = { ORLEND_SEAT: 'chosen', CLAUDECODE: '2', TERM: 'dumb' }
  const launch = { kind: 'harness', env } as const
  const seat = seatEnvironment({ agentKey: 'local:codex', canvasName: 'main', nodeId: 'n' }, launch)
  expect(seat).toMatchObject({ ORLEND_SEAT: 'chosen', ORLEND_NODE_REF: 'main:n', TERM: 'xterm-256color' })
  expect(seat).not.toHaveProperty('CLAUDECODE')
  expect(terminalEnvironment(launch)).toMatchObject({ CLAUDECODE: '2', TERM: 'xterm-256color' })
})
