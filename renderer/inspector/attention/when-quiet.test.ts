/*
 * Checks on a fake clock that whenQuiet joins a burst of requests into one run, still runs when
 * requests never pause, and holds back during a drag.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fieldDragging$ } from '../../canvas/index.ts'
import { whenQuiet } from './when-quiet.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('changes that belong together are one, and those that never cease are dealt with as well', () => {
  const run = vi.fn()
  const { ask, stop } = whenQuiet(300, run)
  for (const pause of [100, 100, 300]) {
    ask()
    vi.advanceTimersByTime(pause)
  }
  expect(run).toHaveBeenCalledTimes(1)

  for (let change = 0; change < 100; change++) {
    ask()
    vi.advanceTimersByTime(100)
  }
  // Requests 100 ms apart keep resetting the 300 ms timer, so the cap of 1000 ms decides: about
  // ten runs in 10 seconds, besides the first.
  expect(run.mock.calls.length).toBeGreaterThan(5)
  expect(run.mock.calls.length).toBeLessThan(15)
  stop()
})

test('while the operator moves something nothing runs, and once after that', () => {
  const run = vi.fn()
  const { ask, stop } = whenQuiet(300, run)
  fieldDragging$.setState(true)
  ask()
  vi.advanceTimersByTime(5000)
  expect(run).not.toHaveBeenCalled()
  fieldDragging$.setState(false)
  vi.advanceTimersByTime(300)
  expect(run).toHaveBeenCalledTimes(1)
  stop()
})
