/*
 * Checks the two glyph evaluators with small indexes made by hand. The done check is a plain table
 * of watch, index, status and detail. The entering check runs three looks over one shared `seen`
 * map, so their order matters: each look leaves what the next one compares with.
 */
import { expect, test } from 'vitest'
import { evaluateGlyphsDone, evaluateGlyphsEnteredState, type Glyph } from './glyphs.ts'

const glyph = (glyphId: string, state: string, orbit = 'o'): Glyph => ({ glyphId, orbit, state })
const index = (...glyphs: Glyph[]) => new Map([['p', glyphs]])
const done = { kind: 'glyphs_done', project: 'p' } as const

test.each([
  [{ ...done, project: undefined }, index(), 'unknown', 'no project bound'],
  [done, new Map<string, Glyph[]>(), 'unknown', 'glyph data unavailable'],
  [{ ...done, orbit: 'x' }, index(glyph('a', 'done')), 'unknown', 'no glyphs in scope'],
  [
    done,
    index(glyph('a', 'done'), glyph('b', 'done'), glyph('c', 'abandoned')),
    'pending',
    '2/3 done (1 abandoned)',
  ],
  [{ ...done, glyphIds: ['a'] }, index(glyph('a', 'done'), glyph('b', 'building')), 'satisfied', '1/1 done'],
] as const)('%o is %s', (watch, glyphs, status, detail) => {
  expect(evaluateGlyphsDone(watch, glyphs)).toEqual({ status, detail })
})

test('a glyph enters a state only when it was seen in another one before', () => {
  const seen = new Map<string, string>()
  const look = (...glyphs: Glyph[]) =>
    evaluateGlyphsEnteredState({ kind: 'glyphs_entered_state', project: 'p' }, index(...glyphs), seen)
  // First sight of all three: `a` is committed already and still has entered nothing. `b` is in
  // two orbits and is remembered once for each.
  expect(look(glyph('a', 'committed'), glyph('b', 'building'), glyph('b', 'building', 'x')).entered).toEqual(
    [],
  )
  expect(look(glyph('b', 'committed'), glyph('b', 'building', 'x'))).toEqual({
    status: 'satisfied',
    detail: 'watching · committed (entered: b)',
    entered: ['b'],
  })
  // It was committed at the look before as well.
  expect(look(glyph('b', 'committed'))).toMatchObject({ status: 'pending', entered: [] })
})
