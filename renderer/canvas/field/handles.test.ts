/*
 * Checks for two cards of equal size that both choose facing sides.
 */
import { expect, test } from 'vitest'
import { facingSide } from './handles.ts'

test.each([
  ['right', 400, 30, 'right left'],
  ['left', -400, -30, 'left right'],
  ['below and a little aside', 90, 300, 'bottom top'],
  ['above, further away than aside', 300, -400, 'top bottom'],
])('an edge without sides takes those that face each other: a card %s', (_, x, y, sides) => {
  const size = { width: 240, height: 100 }
  const [card, other] = [
    { x: 0, y: 0, ...size },
    { x, y, ...size },
  ]
  // In the last case the top has 0 - (-400 + 100) = 300 of room, the right 300 - 240 = 60.
  expect(`${facingSide(card, other)} ${facingSide(other, card)}`).toBe(sides)
})
