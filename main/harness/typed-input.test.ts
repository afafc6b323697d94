/*
 * Feeds typedInput with reports and keys, whole and in pieces, and counts how often it calls its
 * listener. Fake timers decide whether a piece that may begin a report is completed in time or
 * ends up as typed.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { typedInput } from './typed-input.ts'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

/** How often something counts as typed, with so much time between the pieces. */
async function countTyped(pieces: readonly string[], gapMs = 0): Promise<number> {
  let count = 0
  const hear = typedInput(() => count++)
  for (const piece of pieces) {
    hear('seat', piece)
    await vi.advanceTimersByTimeAsync(gapMs)
  }
  // Longer than the 100 ms for which a cut report is held, so a lone Escape still pending is
  // counted too.
  await vi.advanceTimersByTimeAsync(1000)
  return count
}

const REPORTS = {
  focus: '\x1b[I\x1b[O',
  mouse: '\x1b[<35;80;24M\x1b[<0;1;1m\x1b[32;80;24M\x1b[M !\x1b',
  cursor: '\x1b[24;80R\x1b[?1;1R',
  answers: '\x1b[0n\x1b[?1;2c\x1b[>0;276;0c\x1b[?2026;2$y\x1b[4;1$y\x1b[8;24;80t\x1b[?1u',
  colours: '\x1b]11;rgb:1010/1010/1414\x1b\\\x1b]4;1;rgb:ff/00/00\x07',
  settings: '\x1bP1$r0m\x1b\\\x1bP>|terminal(1)\x1b\\',
}

it.each(Object.entries(REPORTS))('what a terminal tells by itself is not typed: %s', async (_, report) => {
  expect(await countTyped([report])).toBe(0)
  // Cut at each position with no time between, the first part must wait for the second.
  for (let at = 1; at < report.length; at++) {
    expect(await countTyped([report.slice(0, at), report.slice(at)])).toBe(0)
  }
  expect(await countTyped([...report])).toBe(0)
  expect(await countTyped([`${report}h`])).toBe(1)
  expect(await countTyped([`h${report}`])).toBe(1)
})

it('an Escape counts also while the mouse moves', async () => {
  const onTyped = vi.fn()
  const hear = typedInput(onTyped)
  hear('seat', '\x1b')
  // Eight moves take 160 ms. If each restarted the wait of 100 ms, the Escape would not come out
  // while the mouse moves.
  for (let move = 1; move < 9; move++) {
    hear('seat', `\x1b[<35;${move};1M`)
    await vi.advanceTimersByTimeAsync(20)
  }
  expect(onTyped.mock.calls).toEqual([['seat', '\x1b']])
})

it.each([
  ['text', ['h']],
  ['Return', ['\r']],
  ['Escape', ['\x1b']],
  ['arrows', ['\x1b[A', '\x1bOB', '\x1b[1;5D']],
  ['other keys', ['\x1b[3~', '\x1b[Z', '\x1b[97;5u', '\x7f', '\x03']],
  ['Alt with a letter', ['\x1bb', '\x1b\x7f', '\x1bP', '\x1b]']],
  ['pasted text', ['\x1b[200~[I\x1b[201~']],
  ['Escape, then the signs of a report', ['\x1b', '[', 'I']],
])('what the operator types is: %s', async (_, keys) => {
  // At 200 ms apart, each key is settled before the next, so Escape, "[" and "I" count as three.
  expect(await countTyped(keys, 200)).toBe(keys.length)
})
