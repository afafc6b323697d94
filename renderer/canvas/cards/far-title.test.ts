/*
 * Checks that farFont, at each of its three distances, leaves room for two lines or more and that
 * the lines it allows fit the height of the card.
 */
import { expect, test } from 'vitest'
import { farFont } from './far-title.tsx'

test.each([
  ['heartbeat', 240, 96],
  ['A name that goes on and on and never ends', 260, 110],
  ['a-very-long-subdomain.of-some-company.example.com', 260, 110],
  ['small', 170, 72],
  ['imported', 60, 40],
])('the name "%s" is not cut through the middle of a line', (title, width, height) => {
  for (const distance of [1, 2, 3]) {
    const { fontSize, WebkitLineClamp } = farFont(title, { width, height }, distance)
    expect(WebkitLineClamp).toBeGreaterThanOrEqual(2)
    // 1.15 and 10 repeat LINE_HEIGHT and MARGIN.down of far-title.tsx, so they have to change
    // together.
    expect(WebkitLineClamp * fontSize * 1.15).toBeLessThanOrEqual(height - 10)
  }
})
