/*
 * Pins how flags and edge kinds become colours: a blocker turns red over its old colour, a
 * "blocks" edge gains red, and a "relates" edge loses red but keeps any other colour.
 */
import { expect, it } from 'vitest'
import { canvas, edge, note } from './fixtures.ts'
import { applyMirrorLaw } from './mirror-law.ts'
import type { CanvasEdge } from './types.ts'

it('paints blockers red and leaves all other nodes alone', () => {
  const nodes = [note('a', { flags: ['blocker'] }, { color: '4' }), note('b', undefined, { color: '1' })]
  expect(applyMirrorLaw(canvas(nodes)).nodes.map(({ color }) => color)).toEqual(['1', '1'])
})

it.each<[CanvasEdge['devev'], string | undefined, string | undefined]>([
  [{ kind: 'relates' }, '1', undefined],
  [{ kind: 'relates' }, '5', '5'],
  [undefined, '1', '1'],
  [{ kind: 'blocks' }, undefined, '1'],
])('gives an edge with %j and colour %s the colour %s', (devev, color, mirrored) => {
  const painted = applyMirrorLaw(canvas([], [{ ...edge('a', 'b', devev), ...(color && { color }) }]))
    .edges[0]!
  expect(painted.color).toBe(mirrored)
  // An undefined colour would also match a key that holds undefined, so this makes sure the key
  // itself is gone.
  expect('color' in painted).toBe(mirrored !== undefined)
})
