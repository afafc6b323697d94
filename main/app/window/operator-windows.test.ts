/*
 * Plays through the life of the operator's window on a fake desktop: closing, crashes, pages that
 * do not come up, quits and the failure window. The quit arbiter, signal state, canvas flushes and
 * node references are the real ones, while the application, the teardown and the browser host are
 * mocks that record their calls. A test usually opens a window, emits events on its contents or
 * answers its messages, moves the fake clock and then looks at which windows are left and whether
 * the application was told to quit, relaunch or exit. Windows stay in `desktop.windows` in the
 * order of their opening, also when destroyed, so an index names a certain attempt.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { IPC_CHANNELS } from '../../../shared/ipc/channels.ts'
import { createMainAuthoringGate } from '../../canvas/authoring-gate.ts'
import { setTrustedMainWebContents } from '../../ipc/trusted-sender.ts'
import { createQuitPreparationArbiter } from '../quit/arbiter.ts'
import { createSignalQuitState } from '../quit/signal-state.ts'
import { createCanvasFlushes } from './canvas-flush.ts'
import { FakeDesktop, type FakeWindow } from './desktop.fixture.ts'
import { makeNodeRefIngress } from './node-refs.ts'
import { createOperatorWindows } from './operator-windows.ts'

const HOME = 'orlend-app://renderer/index.html'

let log: string[]
beforeEach(() => {
  // Both clocks are faked along with the timers, so that measured time and timeouts advance
  // together. Promise callbacks stay real; `advanceTimersByTimeAsync(0)` lets them run without
  // moving the clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance', 'Date'] })
  log = []
  // Keeps the first argument alone, which is why an expected line can end in a colon, without the
  // error that follows it.
  vi.spyOn(console, 'error').mockImplementation((line: string) => void log.push(line))
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  setTrustedMainWebContents()
})

function application({ isolateFocus = false } = {}) {
  const desktop = new FakeDesktop()
  const arbiter = createQuitPreparationArbiter()
  const signalState = createSignalQuitState()
  const app = { isPackaged: true, quit: vi.fn(), relaunch: vi.fn() }
  const exitAfterDetach = vi.fn(async (_status: number, _reason: string, _error?: unknown) => {})
  // The functions below read these flags at every call, so a test can change them after the
  // windows have been created.
  const state = { shuttingDown: false, disposed: false, programsRun: false }
  const browserHost = {
    bindVisibleWindow: vi.fn(async () => {}),
    releaseVisibleWindow: vi.fn(async () => {}),
  }
  const flushes = createCanvasFlushes({
    channels: desktop.channels,
    gate: createMainAuthoringGate(),
    onPageQuiesced: arbiter.observeRendererGateQuiesced,
  })
  const windows = createOperatorWindows({
    platform: { ...desktop, windows: () => desktop.windows, app },
    bridgeScript: '/dist/bridge.js',
    origin: () => ({ initialUrl: HOME, allows: (url) => url === HOME }),
    surfaceTimeoutMs: 30_000,
    isolateFocus,
    arbiter,
    signalState,
    teardown: {
      shutdownAdmissionClosed: () => state.shuttingDown,
      disposed: () => state.disposed,
      exitAfterDetach,
    },
    flushes,
    nodeRefs: makeNodeRefIngress(async () => ({ key: '' })),
    // With the product started, windows are bound to the browser host and released from it when
    // they close.
    productStarted: () => true,
    programsRun: () => state.programsRun,
    exitWithReason: exitAfterDetach,
    browserHost,
    openLink: async () => {},
  })
  // Without this `createWindow` answers nothing.
  windows.admit()
  // Gives a window whose page is up. Answering the challenge is what makes the page count as one
  // that may hold edits; a close before that would not ask it to save. The promise of `loadUrl`
  // stays open unless a test settles `window.loaded`.
  const open = () => {
    const window = windows.createWindow() as FakeWindow
    window.contents.navigate(HOME)
    mounted(window)
    return window
  }
  // Answers the latest save request under its own id, then lets the waiting close carry on.
  const answerFlush = async (window: FakeWindow, ok: boolean) => {
    const { requestId } = window.contents.sentOn(IPC_CHANNELS.canvasFlushRequested).at(-1) as {
      requestId: string
    }
    desktop.receive(window.contents, IPC_CHANNELS.canvasFlushComplete, { requestId, ok })
    await vi.advanceTimersByTimeAsync(0)
  }
  // Sends back the latest challenge, so it also serves a page that has navigated again after a
  // crash.
  const mounted = (window: FakeWindow) =>
    desktop.receive(
      window.contents,
      IPC_CHANNELS.rendererSurfaceReady,
      window.contents.sentOn(IPC_CHANNELS.rendererSurfaceChallenge).at(-1),
    )
  return {
    desktop,
    windows,
    arbiter,
    signalState,
    app,
    state,
    browserHost,
    exitAfterDetach,
    open,
    answerFlush,
    mounted,
  }
}

describe('closing the window', () => {
  test('waits until the page has saved, then ends the application', async () => {
    const { open, answerFlush, app, browserHost } = application()
    const window = open()
    window.close()
    // The second close joins the one that is waiting and sends no further request.
    window.close()
    expect(window.isDestroyed()).toBe(false)
    expect(window.contents.sentOn(IPC_CHANNELS.canvasFlushRequested)).toHaveLength(1)
    await answerFlush(window, true)
    expect(window.isDestroyed()).toBe(true)
    expect(browserHost.releaseVisibleWindow).toHaveBeenCalledWith(window)
    expect(app.quit).toHaveBeenCalledOnce()
  })

  test('is called off when somebody opens the application meanwhile', async () => {
    const { open, answerFlush, windows } = application()
    const window = open()
    window.close()
    // This calls the pending close off, so the save that succeeds afterwards leaves the window
    // open. The next close starts from the beginning with a request of its own.
    void windows.presentOrCreate()
    await answerFlush(window, true)
    expect(window.isDestroyed()).toBe(false)
    window.close()
    await answerFlush(window, true)
    expect(window.isDestroyed()).toBe(true)
  })

  test('is refused while the page cannot save, and can be tried again', async () => {
    const { open, answerFlush } = application()
    const window = open()
    window.close()
    await answerFlush(window, false)
    expect([window.isDestroyed(), log]).toEqual([false, ['[canvas] window close blocked:']])
    window.close()
    await answerFlush(window, true)
    expect(window.isDestroyed()).toBe(true)
  })

  test('needs no answer of a page that is not up yet', () => {
    const { windows } = application()
    const window = windows.createWindow() as FakeWindow
    window.contents.navigate(HOME)
    // The page has navigated but not answered its challenge, so there is nothing to save and the
    // close goes through at once.
    window.close()
    expect(window.isDestroyed()).toBe(true)
  })

  test('leaves the page to a quit by signal that has begun', async () => {
    const { open, answerFlush, arbiter } = application()
    const window = open()
    window.close()
    // From here on the quit owns the page: the save that was under way no longer closes the
    // window, and a further close asks nothing.
    arbiter.claimSignal()
    await answerFlush(window, true)
    window.close()
    expect(window.isDestroyed()).toBe(false)
    expect(window.contents.sentOn(IPC_CHANNELS.canvasFlushRequested)).toHaveLength(1)
  })
})

describe('a page whose process died', () => {
  // The reason decides the path: `clean-exit` brings nothing back, `hung` is reported to the
  // flushes differently from a crash, and `crashed` leads to a reload, a relaunch or the failure
  // window.
  const crash = ({ contents }: FakeWindow, reason = 'crashed') =>
    contents.emit('render-process-gone', { reason, exitCode: 1 })

  test('comes back three times in five minutes, then the application starts anew three times', () => {
    const first = application()
    const window = first.open()
    for (let crashes = 0; crashes < 3; crashes++) crash(window)
    expect([window.contents.reloads, first.app.relaunch.mock.calls.length]).toEqual([3, 0])
    let last = first
    // The fourth crash exceeds the three reloads, so the application asks for a relaunch and hands
    // its count over in environment variables.
    crash(window)
    for (let relaunches = 1; relaunches <= 3; relaunches++) {
      expect(last.exitAfterDetach.mock.calls).toEqual([[0, 'renderer-relaunch']])
      const [[environment]] = last.app.relaunch.mock.calls as [[Record<string, string>]]
      // Puts the variables where the relaunched process would find them, so that the next
      // `application()` carries on with the count.
      for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value)
      last = application()
      // What the application starts has nothing to do with it.
      for (const name of Object.keys(environment)) expect(process.env[name]).toBeUndefined()
      // One crash is enough here, because the earlier ones are carried over. The first two new
      // applications go straight to another relaunch; the third has none left and shows the
      // failure window instead.
      crash(last.open())
    }
    expect(last.exitAfterDetach).not.toHaveBeenCalled()
    expect(last.desktop.windows.map((each) => each.isDestroyed())).toEqual([true, false])
    vi.unstubAllEnvs()
  })

  test('never ends the programs that run; the operator can have the workspace opened again', () => {
    const { desktop, open, state, app, exitAfterDetach, windows, mounted } = application()
    state.programsRun = true
    const window = open()
    // The fourth crash would lead to a relaunch, but that would end the running programs, so the
    // window gives way to the failure window.
    for (let crashes = 0; crashes < 4; crashes++) crash(window)
    expect([app.relaunch, app.quit, exitAfterDetach].flatMap(({ mock }) => mock.calls)).toEqual([])
    const failure = desktop.windows[1]!
    expect([window.isDestroyed(), failure.options?.title]).toEqual([true, 'Orlend Ruvoded recovery'])

    // With no main window left this also forgets the counted crashes, which is why the crash below
    // is answered with a reload again.
    windows.presentOrCreate()
    const next = desktop.windows[2]!
    next.contents.navigate(HOME)
    mounted(next)
    // The failure window goes when the new page is up, not when its window opens.
    expect([failure.isDestroyed(), next.isDestroyed()]).toEqual([true, false])
    crash(next)
    expect(next.contents.reloads).toBe(1)
  })

  test('is counted anew after five minutes', () => {
    const { open, mounted } = application()
    const window = open()
    for (let crashes = 0; crashes < 3; crashes++) crash(window)
    window.contents.navigate(HOME)
    mounted(window)
    // One millisecond more than five minutes, so the three earlier crashes no longer count and the
    // fourth reload is allowed.
    vi.advanceTimersByTime(300_001)
    crash(window)
    expect(window.contents.reloads).toBe(4)
  })

  test('stays gone when it ended by itself, and its window can be closed', () => {
    const { open } = application()
    const window = open()
    crash(window, 'clean-exit')
    expect(window.contents.reloads).toBe(0)
    window.close()
    expect(window.isDestroyed()).toBe(true)
  })

  test('ends a close that waited for it, so that the next one asks the new page', async () => {
    const { open, mounted } = application()
    const window = open()
    window.close()
    crash(window)
    // The crash ends the waiting save without closing the window. That has to settle first, or the
    // next close would still find the old one pending.
    await vi.advanceTimersByTimeAsync(0)
    window.contents.navigate(HOME)
    mounted(window)
    window.close()
    expect(window.contents.sentOn(IPC_CHANNELS.canvasFlushRequested)).toHaveLength(2)
  })

  test('lets a close go on when it hung', async () => {
    const { open, app } = application()
    const window = open()
    window.close()
    crash(window, 'hung')
    // Unlike after a crash, the waiting close goes through without an answer, and the end of the
    // last window quits the application.
    await vi.advanceTimersByTimeAsync(0)
    expect([window.isDestroyed(), app.quit.mock.calls.length]).toEqual([true, 1])
  })

  test('comes back for a quit that may still fail, and never starts the application anew then', () => {
    const { open, arbiter, app } = application()
    const window = open()
    arbiter.claimSignal()
    // While a quit is being prepared, a crash is answered with a reload before the crash count is
    // consulted, so the fourth one reloads too.
    for (let crashes = 0; crashes < 4; crashes++) crash(window)
    expect([window.contents.reloads, app.relaunch.mock.calls.length]).toEqual([4, 0])
  })

  test('can be edited again after a failed quit had closed it to edits', () => {
    const { open, arbiter, windows } = application()
    const window = open()
    arbiter.observeRendererGateQuiesced()
    // The end of the window clears the mark that its page takes no more edits. Were it to stay,
    // `createWindow` would refuse.
    window.destroy()
    expect(arbiter.rendererGateQuiesced()).toBe(false)
    expect(windows.createWindow()).toBeDefined()
  })
})

describe('a page that does not mount', () => {
  test('gets three new windows, then the failure window, whose end quits', async () => {
    const { desktop, windows, app, state } = application()
    windows.createWindow()
    // Four timeouts of 30 seconds: the first three each replace the window, the fourth finds no
    // retry left and opens the failure window as the fifth.
    vi.advanceTimersByTime(120_000)
    expect(desktop.windows.map((window) => window.isDestroyed())).toEqual([true, true, true, true, false])
    const failure = desktop.windows[4]!
    expect(failure.options?.bridgeScript).toBeUndefined()
    expect(decodeURIComponent(failure.calls[0]!)).toContain('load data:text/html')
    // The windows were ended on purpose, under `replacing`, so their closing does not count as the
    // loss of the last window.
    expect(app.quit).not.toHaveBeenCalled()

    // Closing the failure window is turned into a request to quit. The window itself goes once the
    // teardown is done, which `disposed` stands for.
    failure.close()
    expect([failure.isDestroyed(), app.quit.mock.calls.length]).toEqual([false, 1])
    state.disposed = true
    failure.close()
    expect(failure.isDestroyed()).toBe(true)
  })

  test('is forgiven once a window has mounted', () => {
    const { desktop, windows, mounted } = application()
    windows.createWindow()
    // Three timeouts use up all retries, and the fourth window is waiting for its page.
    vi.advanceTimersByTime(90_000)
    const last = desktop.windows.at(-1)!
    last.contents.navigate(HOME)
    mounted(last)
    // A new document has to mount as well. It times out after 30 seconds, and since the mount
    // above reset the count, an ordinary fifth window follows rather than the failure window.
    last.contents.emit('did-start-navigation', HOME, false, true)
    vi.advanceTimersByTime(30_000)
    expect(desktop.windows.at(-1)!.options?.title).toBe('Orlend Ruvoded')
    expect(desktop.windows).toHaveLength(5)
  })

  test('does not end the application when its load is given up with its window', async () => {
    const { desktop, windows, exitAfterDetach } = application()
    windows.createWindow()
    vi.advanceTimersByTime(30_000)
    // The timeout has already destroyed this window, so its failed load is ignored. The second
    // window is still alive, and the same kind of failure there ends the application.
    desktop.windows[0]!.loaded.reject(new Error('aborted'))
    await vi.advanceTimersByTimeAsync(0)
    expect(exitAfterDetach).not.toHaveBeenCalled()
    const failure = new Error('no such file')
    desktop.windows[1]!.loaded.reject(failure)
    await vi.advanceTimersByTimeAsync(0)
    expect(exitAfterDetach.mock.calls).toEqual([[1, 'renderer-load-failure', failure]])
  })

  test('is loaded again when a key has stopped it', async () => {
    const { desktop, windows, exitAfterDetach } = application()
    const window = windows.createWindow() as FakeWindow
    for (const [loads, reason] of [
      [2, 'net::ERR_ABORTED'],
      [3, 'it was stopped'],
    ] as const) {
      // The old `reject` is taken before a fresh promise replaces it, so that the repeated load
      // waits on the new one. Both messages match the pattern for a stopped load, and the next try
      // comes after 250 ms.
      const { reject } = window.loaded
      window.loaded = Promise.withResolvers()
      reject(new Error(`orlend-app://renderer/index.html did not load: ${reason}`))
      await vi.advanceTimersByTimeAsync(250)
      expect(window.calls.filter((call) => call.startsWith('load'))).toHaveLength(loads)
    }
    expect([desktop.windows.length, window.isDestroyed(), exitAfterDetach.mock.calls]).toEqual([1, false, []])
  })

  test('is loaded again when a key has stopped a reload that had taken its place, and holds up no quit', async () => {
    const { windows, open } = application()
    const window = open()
    // Completes the first load. From here on a stop belongs to a reload that the page started, not
    // to a load that `load` itself watches over.
    window.loaded.resolve()
    await vi.advanceTimersByTimeAsync(0)
    const { contents } = window
    const loads = () => window.calls.filter((call) => call.startsWith('load')).length
    const reload = () => contents.emit('did-start-navigation', HOME, false, true)
    const stop = () => {
      contents.emit('did-fail-load', 'it was stopped', HOME, true)
      contents.emit('did-stop-loading')
    }
    // Stopped before `did-navigate`, so the old document still stands: the page keeps counting as
    // up and nothing is loaded.
    reload()
    stop()
    await vi.advanceTimersByTimeAsync(1_000)
    expect([windows.windowToSave(), loads()]).toEqual([window, 1])

    // Here the new document has been committed and has taken the old one's place, but stays
    // incomplete when the next reload is stopped. The window therefore has no page to save and is
    // loaded again. The second stop falls while that load is already planned, so the count goes
    // from 1 to 2 and not to 3.
    reload()
    contents.emit('did-navigate', HOME)
    reload()
    stop()
    reload()
    stop()
    expect(windows.windowToSave()).toBeUndefined()
    await vi.advanceTimersByTimeAsync(1_000)
    expect(loads()).toBe(2)
  })

  test('never ends the programs that run when no browser can show it', async () => {
    const { desktop, windows, state, app, exitAfterDetach } = application()
    state.programsRun = true
    windows.createWindow()
    // This message does not match a stopped load, so there is no retry. Since programs run, the
    // failure window opens instead of an exit.
    desktop.windows[0]!.loaded.reject(new Error('it did not answer within 30 seconds'))
    await vi.advanceTimersByTimeAsync(0)
    expect([exitAfterDetach, app.quit].flatMap(({ mock }) => mock.calls)).toEqual([])
    expect(desktop.windows.map((window) => window.isDestroyed())).toEqual([true, false])

    const failure = desktop.windows[1]!
    // Asks the quit question at the very moment the window closes. The answer has to be no,
    // because the window is destroyed under `replacing`.
    failure.once('closed', windows.quitWhenNoOperatorWindow)
    failure.contents.emit('render-process-gone', { reason: 'crashed', exitCode: 0 })
    expect([failure.isDestroyed(), app.quit.mock.calls.length]).toEqual([true, 0])
    windows.presentOrCreate()
    expect(desktop.windows[2]!.options?.title).toBe('Orlend Ruvoded')
  })
})

test('no window opens once the way out has begun', () => {
  const { windows, state, arbiter } = application()
  // Two separate conditions are tried in turn: the shutdown has begun, and the page has been
  // closed to edits.
  state.shuttingDown = true
  expect(windows.createWindow()).toBeUndefined()
  state.shuttingDown = false
  arbiter.observeRendererGateQuiesced()
  expect(windows.createWindow()).toBeUndefined()
})

test('the page gets another window when the one ahead of it could not open', async () => {
  const { desktop, windows, open } = application()
  // The window opened ahead is destroyed when its opening fails. `createWindow` then finds it
  // unusable and opens another instead of handing it out.
  desktop.opening = Promise.reject(new Error('no browser yet'))
  windows.openAhead()
  await vi.advanceTimersByTimeAsync(0)
  open()
  expect(desktop.windows.map((window) => window.isDestroyed())).toEqual([true, false])
})

test('tells once the operator has a page before him', async () => {
  const { windows, mounted } = application()
  const told = vi.fn()
  void windows.firstPage.then(told)
  const window = windows.createWindow() as FakeWindow
  // Navigating is not enough; the promise settles when the page has answered its challenge.
  window.contents.navigate(HOME)
  await vi.advanceTimersByTimeAsync(0)
  expect(told).not.toHaveBeenCalled()
  mounted(window)
  await vi.advanceTimersByTimeAsync(0)
  expect(told).toHaveBeenCalled()
})

test('a saved window ends at once for a quit, and nothing follows from its end', () => {
  const { open, windows, app } = application()
  const window = open()
  // No save is requested, since the caller vouches that the page has saved. The window ends under
  // `replacing`, so its closing asks for no quit.
  windows.destroyQuiescedRenderer()
  expect([window.isDestroyed(), app.quit.mock.calls.length]).toEqual([true, 0])
})

test.each([
  [false, ['show', 'focus']],
  [true, []],
])('isolated focus %s: another start gives the window %j', (isolateFocus, calls) => {
  const { open, windows } = application({ isolateFocus })
  const window = open()
  expect(window.options?.show).toBe(!isolateFocus)
  windows.presentOrCreate()
  // The first recorded call is the load of the page, which is left out of the comparison.
  expect(window.calls.slice(1)).toEqual(calls)
})
