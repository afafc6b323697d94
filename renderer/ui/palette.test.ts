/*
 * Holds the palette to theme.css and pins its colour arithmetic.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { accentColor, blend, borderColor, DIM, GREEN, GROUND, HUE, INK, RAISE, withAlpha } from './palette.ts'

test('code and style sheet agree on every colour', () => {
  const css = readFileSync(new URL('theme.css', import.meta.url), 'utf8')
  const colors = { ...HUE, green: GREEN, ground: GROUND, raise: RAISE, ink: INK, dim: DIM }
  for (const [name, color] of Object.entries(colors)) {
    // The style sheet must write each colour in lower case with one space, such as "--amber:
    // #e8a33d;".
    expect(css).toContain(`--${name}: ${color.toLowerCase()};`)
  }
})

test('a node colour is a hex colour or a preset', () => {
  expect(['#123456', '1', '4', '6', 'constructor', undefined].map(accentColor)).toEqual([
    '#123456',
    HUE.crimson,
    GREEN,
    HUE.violet,
    HUE.amber,
    HUE.amber,
  ])
  // Preset 5 is cyan, #39C6D6, which is 57, 198, 214.
  expect(borderColor('5', true)).toBe('rgba(57, 198, 214, 0.5)')
  expect(withAlpha('#E8A33D', 0.14)).toBe('rgba(232, 163, 61, 0.14)')
  // 255 * 0.2 is 51, or 33 in hexadecimal.
  expect(blend('#000000', '#ffffff', 0.2)).toBe('#333333')
})
