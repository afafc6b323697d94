/*
 * Drives trustPage through a fake desktop by emitting page events and moving a fake clock, then
 * looks at trust, challenges sent and callbacks. Each test opens its own window through one
 * helper, which returns functions that read the current state instead of a snapshot. The trusted
 * contents are state shared across the module, so they are cleared after each test. The table at
 * the end checks how the deadline itself is chosen.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { IPC_CHANNELS } from '../../../shared/ipc/channels.ts'
import { isTrustedMainWebContents, setTrustedMainWebContents } from '../../ipc/trusted-sender.ts'
import { cancellable, FakeDesktop } from './desktop.fixture.ts'
import { trustPage } from './page-trust.ts'
import { resolveRendererSurfaceTimeoutMs } from './surface-readiness.ts'

const HOME = 'orlend-app://renderer/index.html'
const ELSEWHERE = 'https://example.org/'

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  setTrustedMainWebContents()
})

/**
 * Opens a window under trustPage with a deadline of 30 seconds and HOME as the only allowed
 * address. Call trusted() and challenges() again after each event, as they read live state.
 */
function open() {
  const desktop = new FakeDesktop()
  const window = desktop.openWindow()
  const { contents } = window
  const [onReady, onStopped, onTimeout] = [vi.fn(), vi.fn(), vi.fn()]
  trustPage(window, {
    channels: desktop.channels,
    origin: { initialUrl: HOME, allows: (url) => url === HOME },
    timeoutMs: 30_000,
    isCurrent: () => true,
    onReady,
    onStopped,
    onTimeout,
  })
  return {
    desktop,
    window,
    contents,
    onReady,
    onTimeout,
    trusted: () => isTrustedMainWebContents(contents),
    challenges: () => contents.sentOn(IPC_CHANNELS.rendererSurfaceChallenge),
    answer: (challenge: unknown, sender = contents) =>
      desktop.receive(sender, IPC_CHANNELS.rendererSurfaceReady, challenge),
  }
}

test('the page is trusted from its commit, and challenged once it has loaded', () => {
  const { contents, trusted, challenges } = open()
  contents.emit('did-start-navigation', HOME, false, true)
  expect(trusted()).toBe(false)
  // The events are emitted singly here to tell the steps apart: trust arrives with did-navigate,
  // the challenge only with did-finish-load.
  contents.address = HOME
  contents.emit('did-navigate', HOME)
  expect(trusted()).toBe(true)
  expect(challenges()).toEqual([])
  contents.emit('did-finish-load')
  expect(challenges()).toHaveLength(1)
})

test('the page is ready with the answer to its own challenge, from its own window', () => {
  const { desktop, contents, challenges, answer, onReady, onTimeout } = open()
  contents.navigate(HOME)
  contents.navigate(HOME)
  // Two loads send two challenges, and the first no longer counts once the second document has
  // been committed.
  const [older, newer] = challenges()
  answer(older)
  // The right challenge from a foreign window fails on the sender comparison in trustPage.
  answer(newer, desktop.openWindow().contents)
  expect(onReady).not.toHaveBeenCalled()
  answer(newer)
  expect(onReady).toHaveBeenCalledOnce()
  vi.advanceTimersByTime(60_000)
  expect(onTimeout).not.toHaveBeenCalled()
})

test.each<[string, string[], 'load' | 'mount']>([
  ['never loads', [], 'load'],
  ['loads but never mounts', [HOME], 'mount'],
])('a page that %s is given up after the deadline', (_name, urls, phase) => {
  const { contents, trusted, onTimeout } = open()
  vi.advanceTimersByTime(20_000)
  for (const url of urls) contents.navigate(url)
  // Without a load the deadline runs from trustPage: 20,000 + 9,999 is one millisecond short of
  // 30,000. A load at 20,000 starts it afresh, so it ends at 50,000 and the phase becomes "mount".
  vi.advanceTimersByTime(urls.length > 0 ? 29_999 : 9_999)
  expect(onTimeout).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(onTimeout.mock.calls).toEqual([[phase]])
  expect(trusted()).toBe(false)
})

describe('a page on its way elsewhere', () => {
  test('is stopped, and stays what it was', () => {
    const { contents, trusted, challenges, answer, onReady } = open()
    contents.navigate(HOME)
    const event = cancellable()
    contents.emit('will-navigate', event, ELSEWHERE)
    expect([event.defaultPrevented, trusted()]).toEqual([true, true])
    // The challenge sent before the stopped navigation is still open and can be answered.
    answer(challenges()[0])
    expect(onReady).toHaveBeenCalledOnce()
  })

  test('that is redirected comes back to its document, with the challenge that was open', () => {
    const { contents, trusted, challenges, onTimeout } = open()
    contents.navigate(HOME)
    vi.advanceTimersByTime(25_000)
    contents.emit('did-start-navigation', HOME, false, true)
    expect(trusted()).toBe(false)
    const event = cancellable()
    contents.emit('will-redirect', event, ELSEWHERE, false, true)
    contents.emit('did-fail-load', 'aborted', ELSEWHERE, true)
    contents.emit('did-stop-loading')
    expect([event.defaultPrevented, trusted()]).toEqual([true, true])
    // The same challenge is sent a second time, not a new one, so an answer to either sending
    // would match.
    expect(challenges()).toEqual([challenges()[0], challenges()[0]])
    // 25,000 + 5,000 reaches the deadline of the first load: the interrupted navigation has not
    // extended it.
    vi.advanceTimersByTime(5_000)
    expect(onTimeout.mock.calls).toEqual([['mount']])
  })

  test('that gets there all the same loses its window', () => {
    const { contents, window, trusted } = open()
    contents.navigate(HOME)
    // Skips the cancellable events and commits the foreign address directly, which leads to the
    // window being destroyed.
    contents.navigate(ELSEWHERE)
    expect([window.isDestroyed(), trusted()]).toEqual([true, false])
  })
})

test('a first load that fails is not trusted', () => {
  const { contents, trusted } = open()
  contents.emit('did-start-navigation', HOME, false, true)
  // The address already reads HOME although the load fails, so the address alone must not bring
  // trust.
  contents.address = HOME
  contents.emit('did-fail-load', 'no such file', HOME, true)
  expect(trusted()).toBe(false)
})

test('a crashed page loses its trust and has to come back in time', () => {
  const { contents, trusted, challenges, answer, onTimeout } = open()
  contents.navigate(HOME)
  answer(challenges()[0])
  contents.emit('render-process-gone', { reason: 'crashed', exitCode: 139 })
  expect(trusted()).toBe(false)
  // The page had been ready, so its old deadline was over. The crash starts a full new one, in the
  // "load" phase.
  vi.advanceTimersByTime(30_000)
  expect(onTimeout.mock.calls).toEqual([['load']])
})

test('a closed window leaves no timer and no listener', () => {
  const { desktop, contents, window } = open()
  contents.navigate(HOME)
  window.destroy()
  expect([vi.getTimerCount(), desktop.listenerCount()]).toEqual([0, 0])
})

// The override counts only in an unpackaged test run. "999" gives the default rather than the
// nearest limit, and "5e3" is refused although it would convert to 5000.
test.each([
  [false, true, '5000', 5000],
  [false, true, '1000', 1000],
  [false, true, '999', 30_000],
  [false, true, '30001', 30_000],
  [false, true, '5e3', 30_000],
  [false, true, undefined, 30_000],
  [false, false, '5000', 30_000],
  [true, true, '5000', 30_000],
])('deadline: packaged %s, test run %s, override %s', (isPackaged, testHarness, override, timeoutMs) => {
  expect(resolveRendererSurfaceTimeoutMs(isPackaged, testHarness, override, 30_000)).toBe(timeoutMs)
})
