/*
 * Checks which canvas names are accepted, how they are normalised and what the refusal says.
 */
import { expect, it } from 'vitest'
import { CanvasError, canvasNameFrom, isCanonicalCanvasName } from './canvas-name.ts'

it('brings names into their canonical form', () => {
  expect(canvasNameFrom(' Alpha-1 ')).toBe('alpha-1')
  expect(canvasNameFrom('\u00a0a_b\n')).toBe('a_b')
  expect(isCanonicalCanvasName('Alpha')).toBe(false)
  // Without the `m` flag, `$` matches only at the very end, so a trailing newline is refused.
  expect(isCanonicalCanvasName('alpha\n')).toBe(false)
})

// The 65 letters are one more than allowed.
it.each(['_alpha', ' a b ', '', 'x'.repeat(65), 'é'])('refuses %j and repeats it as it was given', (name) => {
  expect(() => canvasNameFrom(name)).toThrow(
    new CanvasError(
      `invalid canvas name "${name}": use at most 64 ASCII letters, numbers, hyphens, and underscores`,
    ),
  )
})
