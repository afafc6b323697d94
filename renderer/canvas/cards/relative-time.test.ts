/*
 * Pins the rounding and wording of both formatters around their thresholds. One argument is held
 * at 0, so the other is the plain difference in milliseconds.
 */
import { expect, test } from 'vitest'
import { formatAgo, formatCountdown } from './relative-time.ts'

const S = 1000
const M = 60 * S
const H = 60 * M

test.each([
  [-5 * M, 'fired just now'],
  [29 * S, 'fired just now'],
  [30 * S, 'fired 1m ago'],
  [59 * M + 29 * S, 'fired 59m ago'],
  [59 * M + 30 * S, 'fired 1h ago'],
  [90 * M, 'fired 2h ago'],
  [23.5 * H, 'fired 1d ago'],
  [36 * H, 'fired 2d ago'],
])('%d ms ago: %s', (age, text) => {
  expect(formatAgo(0, age)).toBe(text)
})

// 89 s is 1.48 minutes and rounds to 1, while 59.5 minutes rounds up into the hours.
test.each([
  [-H, 'now'],
  [29 * S, 'now'],
  [89 * S, 'next pulse in 1m'],
  [59.5 * M, 'next pulse in 1h'],
  [90 * M, 'next pulse in 1h 30m'],
  [2 * H, 'next pulse in 2h'],
])('in %d ms: %s', (left, text) => {
  expect(formatCountdown(left, 0)).toBe(text)
})
