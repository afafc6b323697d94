/*
 * Replays terminal input and checks whether an unsent line remains, and when an abandoned one is
 * given up.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createUnsentLines } from './unsent-lines.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

// Word deletion traced: "fix the tests" becomes "fix the ", then "fix ", then nothing, while
// "fix-it" leaves "fix-". A Return inside a paste is text and sends nothing.
test.each([
  [true, ['a']],
  [false, ['a🚀', '\x7f', '\x7f', '\x7f']],
  [false, ['hello\r']],
  [false, ['hello', '\x15']],
  [true, ['first\rsecond']],
  [true, ['\x1b[200~two\rlines\r\x1b[201~']],
  [false, ['\x1b[A', '\x1bOB', '\x1b', '\x1b[I', '\x1b]11;rgb:00/00/00\x1b\\', '\x1b[?1;2c', '\t']],
  [true, ['a', '\x1b\r']],
  [false, ['fix the ', 'tests', '\x17', '\x1b\x7f', '\x17']],
  [true, ['fix-it', '\x17']],
])('something stands at the prompt: %s after %j', (expected, inputs) => {
  const lines = createUnsentLines()
  for (const input of inputs) lines.onInput('seat', input)
  expect(lines.isAt('seat')).toBe(expected)
})

test('a line that nobody touches any more holds up nothing', () => {
  const onGone = vi.fn()
  const lines = createUnsentLines()
  lines.onGone(onGone)
  lines.onInput('seat', 'a')
  vi.advanceTimersByTime(4 * 60_000)
  lines.onInput('seat', 'b')
  vi.advanceTimersByTime(4 * 60_000)
  expect(lines.isAt('seat')).toBe(true)
  // Whoever only looks at the terminal, or moves the mouse over it, does not touch the line.
  for (const report of ['\x1b[O', '\x1b[I', '\x1b[<35;7;9M']) lines.onInput('seat', report)
  // The "b" restarted the five minutes, the reports did not: four minutes before them and one now
  // make the line expire.
  vi.advanceTimersByTime(60_000)
  expect(lines.isAt('seat')).toBe(false)
  expect(onGone).toHaveBeenCalledExactlyOnceWith('seat')
})
