/*
 * Checks the start helpers: the choice of the control folder, the sandbox rule, the step runner
 * and the early notice of a slow failure. The step tests share a runner that records what happens
 * in a log, and a quit is simulated by the appearance of a chosen word in that log. The last test
 * runs on fake timers, so its waits of many seconds take no real time.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { resolveControlHome } from './control-home.ts'
import { adviceInTime } from './failed-start.ts'
import { findPackagedSandboxDisablingSwitch } from './sandbox-policy.ts'
import type { DesktopWindow, Dialogs } from '../../../platform/index.ts'
import type { StartStep } from '../../base/subsystem.ts'
import { runStart } from './steps.ts'

// Puts console.error back after the step tests, which replace it with a silent spy.
afterEach(() => void vi.restoreAllMocks())

describe('the folder of the control sockets', () => {
  // The base case is an installed application with a window; each row below overrides only what it
  // names. That is why the headless row from the sources must also set packaged to false.
  const usual = { shellHome: '/home/system', userData: '/data', e2e: false, headless: false, packaged: true }

  test.each([
    ['HOME wins, trimmed', { envHome: ' /a/b/../c ' }, '/a/c'],
    ['a relative one is none', { envHome: 'a' }, '/home/system'],
    ['nor is one with a control character', { envHome: '/a\u0007' }, '/home/system'],
    ['nor one that is too long', { envHome: `/${'a'.repeat(4096)}` }, '/home/system'],
    ['without HOME the system is asked', {}, '/home/system'],
    ['an automated run keeps to its own data', { e2e: true }, '/data'],
    ['so does a headless run from the sources', { headless: true, packaged: false }, '/data'],
    ['but not an installed headless one', { headless: true }, '/home/system'],
  ])('%s', (_, given, expected) => {
    expect(resolveControlHome({ ...usual, ...given })).toBe(expected)
  })
})

test('only an installed application refuses to run without its sandbox', () => {
  const hasSwitch = (name: string) => name === 'disable-setuid-sandbox'
  expect(findPackagedSandboxDisablingSwitch({ packaged: true, hasSwitch })).toBe('disable-setuid-sandbox')
  expect(findPackagedSandboxDisablingSwitch({ packaged: false, hasSwitch })).toBeUndefined()
})

describe('the start', () => {
  const run = async (steps: (log: string[]) => StartStep[], quitAt?: string) => {
    const log: string[] = []
    const errors = vi.spyOn(console, 'error').mockImplementation(() => {})
    const finished = await runStart(steps(log), {
      // Turns true as soon as the step has logged the chosen word, so the quit begins while that
      // step is still running.
      quitting: () => quitAt !== undefined && log.includes(quitAt),
      exit: async (status, reason) => void log.push(`exit ${status} ${reason}`),
    })
    // Keeps only the first argument of each console.error call, the message of the step; the text
    // of the error itself is not compared.
    return { log, finished, errors: errors.mock.calls.map(([line]) => line as string) }
  }
  const broken = () => Promise.reject(new Error('address in use'))

  test('survives one failure and ends at another', async () => {
    const { log, finished, errors } = await run((log) => [
      { name: 'term', run: broken, failure: { message: '[term] control socket failed to start:' } },
      { name: 'window', run: () => log.push('window') },
      {
        name: 'canvas',
        run: broken,
        failure: { message: '[canvas-control] failed to start:', exitReason: 'canvas' },
      },
      { name: 'never', run: () => log.push('never') },
    ])
    // The broken 'term' has a message but no exitReason, so the run goes on to 'window'. The
    // broken 'canvas' has one, which ends the start with status 1 before 'never' is reached.
    expect(log).toEqual(['window', 'exit 1 canvas'])
    expect(finished).toBe(false)
    expect(errors).toEqual(['[term] control socket failed to start:', '[canvas-control] failed to start:'])
  })

  test('stops when a quit begins, after telling what it has just started', async () => {
    const { log, finished } = await run(
      (log) => [
        { name: 'socket', run: () => log.push('socket'), onQuit: () => log.push('socket ends') },
        { name: 'window', run: () => log.push('window') },
      ],
      'socket',
    )
    // The quit is noticed after 'socket' has succeeded: its onQuit runs, and 'window' is not
    // started.
    expect(log).toEqual(['socket', 'socket ends'])
    expect(finished).toBe(false)
  })

  test('takes nothing for a failure that a quit has caused', async () => {
    const broken = async (log: string[]) => {
      log.push('quit')
      throw new Error('the services are gone')
    }
    const failure = { message: '[canvas-control] failed to start:', exitReason: 'canvas' }
    // Without a quit, the first rule would make runStart throw and the second would log and exit.
    // Both must end quietly here, which holds only while quitting is asked before the failure rule
    // is looked at.
    for (const rule of [{}, { failure }]) {
      const ended = await run((log) => [{ name: 'canvas', run: () => broken(log), ...rule }], 'quit')
      expect(ended).toEqual({ log: ['quit'], finished: false, errors: [] })
    }
  })

  test('fails as a whole where a step has no rule of its own', async () => {
    await expect(run(() => [{ name: 'settings', run: broken }])).rejects.toThrow('address in use')
  })
})

test('a failure whose advice takes long is told at once, until the advice is there', async () => {
  vi.useFakeTimers()
  vi.stubEnv('ORLEND_E2E', '')
  const told: string[] = []
  const window = {} as DesktopWindow
  const messageBox: Dialogs['messageBox'] = (owner, { detail, isUnexpected }, signal) => {
    // Neither a click nor Enter is meant for it, when its operator is at work already.
    expect([owner, isUnexpected]).toEqual([window, process.platform !== 'darwin'])
    told.push(detail!)
    // The signal is aborted when the advice arrives, so 'closed' in the list shows that the early
    // notice was withdrawn.
    signal!.addEventListener('abort', () => told.push('closed'))
    // Even a dialog that cannot be shown must not disturb the result: the rejection is swallowed,
    // and the advice still comes through.
    return Promise.reject(new Error('no browser'))
  }
  const given = (ms: number) => new Promise<string>((resolve) => setTimeout(resolve, ms, 'Quit, and wait.'))
  // The notice is due after 2000 ms. Advice after 1000 ms clears the timer first, so nothing is
  // told; advice after 30000 ms comes too late for that, so the notice opens and is then closed. A
  // headless start tells nothing, however long it takes.
  for (const [headless, ms, expected] of [
    [false, 1_000, []],
    [false, 30_000, [expect.stringMatching(/^it is damaged\n\nWhat can be saved/), 'closed']],
    [true, 30_000, []],
  ] as const) {
    const advice = adviceInTime(
      { dialogs: { messageBox }, headless, window, error: new Error('it is damaged') },
      given(ms),
    )
    // Goes past the longest wait of 30000 ms, so the advice has settled in every case.
    await vi.advanceTimersByTimeAsync(40_000)
    expect(await advice).toBe('Quit, and wait.')
    // splice empties the list as it reads it, so each case starts with nothing told.
    expect(told.splice(0)).toEqual(expected)
  }
  vi.useRealTimers()
  vi.unstubAllEnvs()
})
