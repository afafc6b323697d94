/*
 * Plays whole quits through the real arbiter, signal state, teardown and authoring commit, with a
 * fake gate, page, dialog and window around them. Those fakes and the components write to one log,
 * so the order of its lines is what the tests mostly compare. Quitting the application only adds a
 * line: a test that needs the before-quit event which would follow has to send it by another
 * request. Handled failures go to the console, which is captured for each test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { createQuitPreparationArbiter } from './arbiter.ts'
import { type ClosableGate, createAuthoringCommit } from './authoring-commit.ts'
import type { QuitComponent } from '../../base/subsystem.ts'
import { assessLiveWork, buildQuitConfirmPrompt } from './live-work.ts'
import { createQuit } from './quit.ts'
import { createSignalQuitState } from './signal-state.ts'
import { createTeardown } from './teardown.ts'

/**
 * The one kind of failure that the application below takes to have left the page closed to edits.
 */
class QuiesceFailure extends Error {}

const idle = { armed: new Map(), nextFire: new Map(), attachedHerdrStreams: 0, localTerminalSessions: 0 }

/**
 * Keeps only the first argument of console.error, so the expectations show the prefix and not the
 * failure behind it.
 */
let errors: string[]
beforeEach(() => {
  errors = []
  vi.spyOn(console, 'error').mockImplementation((line: string) => void errors.push(line))
})
afterEach(() => vi.restoreAllMocks())

/** A gate with the rules that matter here: recovery needs a clean drain after the last permit. */
function fakeGate() {
  let phase = 'open'
  let epoch = 0
  let drained = false
  const gate: ClosableGate & { phase: () => string; mint: () => void } = {
    phase: () => phase,
    // A write permit voids the earlier drain. The first drain sets the flag, the flush clears it,
    // and the commit passes only because a second drain follows the flush.
    mint: () => void (drained = false),
    beginPrecommit() {
      // Makes a retry fail if it begins a new closure while the old one is still shut, instead of
      // going on in the same epoch.
      if (phase !== 'open') throw new Error('precommit_already_active')
      phase = 'closed'
      return { epoch: ++epoch }
    },
    async drain() {
      drained = true
      return { clean: true, activeLabels: [] }
    },
    commit() {
      if (phase !== 'closed' || !drained) throw new Error('already_committed or drain_required')
      phase = 'committed'
    },
    recover() {
      if (!drained) throw new Error('drain_required')
      phase = 'open'
    },
  }
  return gate
}

function application(
  overrides: {
    work?: typeof idle
    answer?: number | Error | Promise<number>
    components?: QuitComponent[]
  } = {},
) {
  const log: string[] = []
  const gate = fakeGate()
  // Both members are read at the time of the call, so a test can replace them after the
  // application is built. With saved at false, a quit given up does not come back by itself.
  const page = { flush: async (): Promise<void> => void log.push('flush'), saved: Promise.resolve(false) }
  const arbiter = createQuitPreparationArbiter()
  const signalState = createSignalQuitState()
  const authoring = createAuthoringCommit(gate, async () => {
    gate.mint()
    await page.flush()
  })
  const terminals: QuitComponent = { name: 'terminals', drain: async () => void log.push('terminals') }
  const teardown = createTeardown({
    components: [terminals, ...(overrides.components ?? [])],
    arbiter,
    onAdmissionClosed: () => log.push('admission closed'),
    disposeServices: async () => void log.push('services'),
    exit: (status) => log.push(`exit ${status}`),
    onExitBlocked: () => log.push('exit blocked'),
  })
  const quit = createQuit({
    headless: false,
    arbiter,
    signalState,
    teardown,
    authoring,
    liveWork: () => assessLiveWork([overrides.work ?? idle]),
    confirm: async () => {
      log.push('asked')
      // Without an answer the question is accepted. An Error stands for a dialog that fails, a
      // promise for one that stays open.
      const { answer = 1 } = overrides
      if (answer instanceof Error) throw answer
      return { response: await answer }
    },
    quitApp: () => log.push('quit'),
    startAgain: () => log.push('starts again'),
    destroyQuiescedRenderer: () => log.push('window destroyed'),
    recreateWindowIfEmpty: () => log.push('window kept'),
    resumeWindow: () => {
      log.push('window kept')
      return page.saved
    },
    isUnsaved: (error) => (error as Error).message.includes('save failed'),
    isQuiescedFailure: (error) => error instanceof QuiesceFailure,
  })
  const request = async () => {
    quit.onBeforeQuit({ preventDefault() {} })
    // These lines end a stage of the quit or leave it waiting for the operator.
    await vi.waitFor(() => expect(log.at(-1)).toMatch(/^(quit|window kept|asked)$/))
    // A line left by an earlier request can satisfy the wait at once, and some work follows the
    // awaited line; the pause lets both run on.
    await new Promise((done) => setTimeout(done, 5))
  }
  return { log, gate, page, quit, arbiter, signalState, teardown, request }
}

const wholeRoad = ['admission closed', 'terminals', 'flush', 'window destroyed', 'services', 'quit']

describe('an ordinary quit', () => {
  test('saves, ends the components in order and asks nothing when nothing runs', async () => {
    const app = application()
    await app.request()
    expect(app.log).toEqual(wholeRoad)
    expect(app.gate.phase()).toBe('committed')

    // Once the teardown is marked disposed, the event must pass untouched, or the application
    // could never end.
    const passed = { preventDefault: vi.fn() }
    app.quit.onBeforeQuit(passed)
    expect(passed.preventDefault).not.toHaveBeenCalled()
  })

  test('asks when work would be interrupted, and goes on or stays as answered', async () => {
    const work = { ...idle, localTerminalSessions: 1 }
    const accepted = application({ work, answer: 1 })
    await accepted.request()
    expect(accepted.log).toEqual(['asked', ...wholeRoad])

    const declined = application({ work, answer: 0 })
    await declined.request()
    expect(declined.log).toEqual(['asked', 'window kept'])
    // The canvases were never closed: preparation starts only after the question is accepted.
    expect(declined.gate.phase()).toBe('open')

    const unasked = application({ work, answer: new Error('no display') })
    await unasked.request()
    expect(unasked.log).toEqual(['asked', 'window kept'])
    expect(errors).toEqual(['[quit] confirm dialog failed:'])
  })

  test('for an update asks nothing, and installs only when all is saved and has ended', async () => {
    const app = application({ work: { ...idle, localTerminalSessions: 1 } })
    const install = () => void app.log.push('install')
    const { flush } = app.page
    app.page.flush = () => Promise.reject(new Error('renderer canvas quiesce timed out'))
    expect(await app.quit.quitTo(install)).toBe(false)
    // quitTo answers before the canvases are open again, because giving up is not awaited there.
    await vi.waitFor(() => expect(app.log.at(-1)).toBe('window kept'))
    expect(app.gate.phase()).toBe('open')

    app.page.flush = flush
    expect(await app.quit.quitTo(install)).toBe(true)
    expect(app.log.slice(-4)).toEqual(['flush', 'window destroyed', 'services', 'install'])
    expect(app.log).not.toContain('asked')

    // A result without the harmless mark counts as a failed end, so the application starts again
    // instead of installing. quitTo still answers true, since the last act was reached.
    const drain = async () => ({ message: 'a child is still there' })
    const unclean = application({ components: [{ name: 'processes', drain }] })
    expect(await unclean.quit.quitTo(() => void unclean.log.push('install'))).toBe(true)
    expect(unclean.log.slice(-2)).toEqual(['window destroyed', 'starts again'])
  })

  // Neither message speaks of a failed save, so no quit follows by itself and the test has to ask
  // again.
  test.each([
    ['a page that does not answer', new Error('renderer canvas quiesce timed out')],
    ['a page that has closed itself to edits', new QuiesceFailure('revision conflict')],
  ])('given up over %s opens the canvases again, and the next one works', async (_, failure) => {
    const app = application()
    const { flush } = app.page
    app.page.flush = async () => {
      throw failure
    }
    await app.request()
    expect(app.log.at(-1)).toBe('window kept')
    expect(app.gate.phase()).toBe('open')
    expect(errors).toEqual(['[canvas] quit blocked:'])

    app.page.flush = flush
    await app.request()
    expect(app.log.slice(-4)).toEqual(['flush', 'window destroyed', 'services', 'quit'])
  })

  test('that could not save comes once that is done, without another question', async () => {
    const app = application({ work: { ...idle, localTerminalSessions: 1 } })
    const room = Promise.withResolvers<boolean>()
    app.page.saved = room.promise
    const { flush } = app.page
    // The words 'save failed' make isUnsaved true, which lets the quit wait for the page's save.
    app.page.flush = () => Promise.reject(new Error('renderer rejected quit because canvas save failed'))
    await app.request()
    expect(app.log.at(-1)).toBe('window kept')
    app.page.flush = flush
    room.resolve(true)
    await vi.waitFor(() => expect(app.log.at(-1)).toBe('quit'))
    // The quit that came by itself has only logged its line; this sends its event. The
    // confirmation still holds, so nothing is asked.
    await app.request()
    expect(app.log.slice(-3)).toEqual(['window destroyed', 'services', 'quit'])
    expect(app.log.filter((step) => step === 'asked')).toHaveLength(1)
  })

  test('goes on in the same closure when the canvases cannot be opened again', async () => {
    const app = application()
    const { flush } = app.page
    app.page.flush = async () => {
      throw new QuiesceFailure('revision conflict')
    }
    app.gate.recover = () => {
      throw new Error('active_operations')
    }
    // Sent directly, since request would wait for a 'window kept' that does not come while the
    // gate refuses.
    app.quit.onBeforeQuit({ preventDefault() {} })
    await vi.waitFor(() =>
      expect(errors).toEqual(['[canvas] quiesced canvas drain must retry before normal quit:']),
    )
    expect(app.gate.phase()).toBe('closed')
    expect(app.log).not.toContain('window kept')

    app.page.flush = flush
    await app.request()
    expect(app.log.at(-1)).toBe('quit')
  })

  test('goes on over a component that keeps something, and names it', async () => {
    const drain = vi.fn(async () => ({ message: 'canvas control shutdown retained transport state' }))
    const app = application({ components: [{ name: 'canvas control', drain }] })
    await app.request()
    expect(app.log.at(-1)).toBe('quit')
    expect(errors).toEqual(['[runtime] dispose failed:'])
    // Draining again reaches the component that kept something, as its flight was forgotten. The
    // terminals ended with nothing retained, so their first flight is reused and they log once.
    await expect(app.teardown.drainRuntimeOnQuit('again')).rejects.toThrow('canvas control shutdown retained')
    expect(drain).toHaveBeenCalledTimes(2)
    expect(app.log.filter((line) => line === 'terminals')).toHaveLength(1)
  })
})

describe('a quit by signal', () => {
  test('saves first, and the ordinary quit that follows does not save twice', async () => {
    const app = application({ work: { ...idle, localTerminalSessions: 3 } })
    await app.quit.signalTerminationCleanup('SIGTERM')
    expect(app.signalState.forceExitAllowed()).toBe(true)
    // The signal's save is reused here, and the question is skipped although three sessions run.
    await app.request()
    expect(app.log.filter((line) => line === 'flush')).toHaveLength(1)
    expect(app.log).not.toContain('asked')
    expect(app.log.at(-1)).toBe('quit')
  })

  test('goes on when the question that was open fails', async () => {
    const question = Promise.withResolvers<number>()
    const app = application({ work: { ...idle, localTerminalSessions: 3 }, answer: question.promise })
    await app.request()
    await app.quit.signalTerminationCleanup('SIGHUP')
    // The signal has already outdated this question, so its failure is only logged and no window
    // is brought back.
    question.reject(new Error('ended by the same signal'))
    await vi.waitFor(() => expect(errors).toEqual(['[quit] confirm dialog failed:']))
    await app.request()
    expect(app.log.filter((line) => line === 'asked' || line === 'window kept')).toEqual(['asked'])
    expect(app.log.at(-1)).toBe('quit')
  })

  test('that cannot save leaves the process alive, the canvases open and the next signal free', async () => {
    const app = application()
    const { flush } = app.page
    app.page.flush = async () => {
      throw new Error('renderer canvas quiesce timed out')
    }
    // The failure must reach the caller, which would otherwise go on to quit. The canvases are
    // opened before it is thrown, so the next checks need no wait.
    await expect(app.quit.signalTerminationCleanup('SIGINT')).rejects.toThrow('timed out')
    expect(app.signalState.forceExitAllowed()).toBe(false)
    expect(app.gate.phase()).toBe('open')
    expect(app.log.at(-1)).toBe('window kept')

    app.page.flush = flush
    // Works only because the failed attempt gave its claim back; a claim still held would throw.
    await app.quit.signalTerminationCleanup('SIGINT')
    expect(app.signalState.forceExitAllowed()).toBe(true)
  })

  test('takes a quit over that has not committed, and joins one that has', async () => {
    const app = application()
    let letGo!: () => void
    app.page.flush = () => new Promise((done) => (letGo = done))
    app.quit.onBeforeQuit({ preventDefault() {} })
    await vi.waitFor(() => expect(letGo).toBeDefined())
    const signal = app.quit.signalTerminationCleanup('SIGTERM')
    // Releases the one flush that was started. A second flush by the signal would replace letGo
    // and hang the test.
    letGo()
    await signal
    expect(app.signalState.forceExitAllowed()).toBe(true)

    const committed = application()
    await committed.request()
    await committed.quit.signalTerminationCleanup('SIGTERM')
    // Joining a committed quit returns before the signal state begins an attempt.
    expect(committed.signalState.snapshot().phase).toBe('idle')
    expect(committed.arbiter.committed()).toBe(true)
  })
})

test('the question counts only what runs on armed canvases', () => {
  // The regions of a count as 2, while b is unarmed and takes its timer with it. The -1 yields no
  // line, 2.9 becomes 2, and the single chat comes from the second part.
  const prompt = buildQuitConfirmPrompt(
    assessLiveWork([
      {
        armed: new Map([
          ['a::r1', true],
          ['a::r2', true],
          ['b::r1', false],
        ]),
        nextFire: new Map([
          ['a::alpha', 1],
          ['b::beta', 1],
        ]),
        attachedHerdrStreams: -1,
        localTerminalSessions: 2.9,
      },
      { workingChats: 1 },
    ]),
  )
  expect(prompt.detail.split('\n\n')[0]).toBe(
    '• 2 armed regions (watchers + pulses)\n• 1 running timer\n• 2 local terminal sessions\n• 1 chat in which an agent works',
  )
})
