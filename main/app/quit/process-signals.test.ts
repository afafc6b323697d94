/*
 * Drives the signal handling with an event emitter as the process and mocked quit and exit, so the
 * test run itself is never ended. Signals are emitted by hand, and fake time then runs the
 * deferred clean-up and the forced exit.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installProcessSignalTermination } from './process-signals.ts'

// setImmediate is faked as well because the clean-up starts from it.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setImmediate'] }))
afterEach(() => void vi.useRealTimers())

function install(options: { cleanup?: () => Promise<void>; allowForceExit?: () => boolean }) {
  const target = new EventEmitter()
  const app = { quit: vi.fn(), exit: vi.fn() }
  const cleanup = vi.fn(options.cleanup ?? (async () => {}))
  const signals = installProcessSignalTermination({
    ...options,
    app,
    cleanup,
    processTarget: target as NodeJS.Process,
  })
  return { target, app, cleanup, signals }
}

test('a hanging quit is ended by force, but only once that is allowed', async () => {
  let allowed = false
  const { target, app, cleanup } = install({ allowForceExit: () => allowed })
  target.emit('SIGTERM')
  // Ignored, since the first signal's attempt is still active.
  target.emit('SIGINT')
  // The timer fires at 5000, may not exit yet and arms itself for another 5000.
  await vi.advanceTimersByTimeAsync(5001)
  expect(cleanup).toHaveBeenCalledTimes(1)
  expect(app.quit).toHaveBeenCalledTimes(1)
  expect(app.exit).not.toHaveBeenCalled()

  allowed = true
  await vi.advanceTimersByTimeAsync(5000)
  expect(app.exit).toHaveBeenCalledWith(0)
})

test('a failed clean-up frees the next signal and never exits', async () => {
  const { target, app, cleanup, signals } = install({ cleanup: () => Promise.reject(new Error('not saved')) })
  target.emit('SIGTERM')
  await vi.advanceTimersByTimeAsync(20_000)
  expect(app.quit).not.toHaveBeenCalled()
  expect(app.exit).not.toHaveBeenCalled()
  expect(signals.requested()).toBe(false)
  target.emit('SIGTERM')
  // Enough to run the setImmediate that starts the second clean-up.
  await vi.advanceTimersByTimeAsync(1)
  expect(cleanup).toHaveBeenCalledTimes(2)

  signals.dispose()
  expect(target.listenerCount('SIGTERM') + target.listenerCount('SIGINT')).toBe(0)
})

// Below 1, above the maximum of 5000, and not whole.
test.each([0, 6000, 1.5])('refuses a grace of %s ms', (exitGraceMs) => {
  const app = { quit: vi.fn(), exit: vi.fn() }
  // The check throws before a listener reaches the real process.
  const install = () => installProcessSignalTermination({ app, cleanup: async () => {}, exitGraceMs })
  expect(install).toThrow('process signal exit grace must be a bounded positive integer')
})
