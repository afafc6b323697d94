/*
 * Checks where nextPosition puts a new card, by setting the shared page state and comparing
 * coordinates. The first test covers the fixed places and the way out when one is taken, the
 * second the filling of a selected region.
 */
import { expect, test } from 'vitest'
import { canvas, note, region } from '../../../shared/canvas/fixtures.ts'
import { findInnermostGroup } from '../../../shared/canvas/region-defaults.ts'
import { REGION } from '../../app/document/factories.ts'
import { state$ } from '../../app/state.ts'
import { nextPosition } from './field-tools.tsx'

const there = { x: 200, y: -80, width: 300, height: 300 }

// One node in the document means slot 1, at x 340 - 120 = 220. The first region starts at 460,
// just where the card ends, and touching is no overlap. In the other rows the card is centred on
// (2000, 2000).
test.each([
  { found: 'nothing', node: region('r', { ...there, x: 460 }), place: { x: 220, y: -60 } },
  { found: 'a region', node: region('r', there), place: { x: 1880, y: 1950 } },
  { found: 'a card', node: note('n', undefined, there), place: { x: 1880, y: 1950 } },
])('a fixed place where $found lies already', ({ node, place }) => {
  state$.setState({ doc: canvas([node]) })
  expect(nextPosition({ width: 240, height: 100 }, () => ({ x: 2000, y: 2000 }))).toEqual(place)
})

test('a new card lies in the selected region, and the next one beside it, until the region is full', () => {
  const yard = region('yard', { x: 3000, y: 400, width: 560, height: 320 })
  const add = (id: string, selectedNodeId: string) => {
    const { doc } = state$.getState()
    state$.setState({ selectedNodeId })
    const size = { width: 260, height: 110 }
    const place = nextPosition(size, () => ({ x: 0, y: 0 }))
    state$.setState({ doc: { ...doc, nodes: [...doc.nodes, note(id, undefined, { ...place, ...size })] } })
    return findInnermostGroup(state$.getState().doc, place.x + 130, place.y + 55, () => true)?.id
  }
  state$.setState({ doc: canvas([yard]) })
  // Each card is added with the one before it selected, so the region must be found through that
  // card. Four fit, two by two.
  const added = ['a', 'b', 'c', 'd', 'e'].map((id, index, ids) => add(id, ids[index - 1] ?? 'yard'))
  expect(added).toEqual(['yard', 'yard', 'yard', 'yard', undefined])
  // Regions stand side by side.
  state$.setState({ doc: canvas([region('field', { width: 5000, height: 5000 })]), selectedNodeId: 'field' })
  // Must be REGION itself, since nextPosition compares by identity.
  expect(nextPosition(REGION, () => ({ x: 0, y: 0 }))).toEqual({ x: -868, y: -748 })
})
