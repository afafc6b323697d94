import { expect, test } from 'vitest'
import { canvas, note, region } from '../../../shared/canvas/fixtures.ts'
import { state$ } from '../../app/state.ts'
import { nextPosition } from './field-tools.tsx'

const there = { x: 200, y: -80, width: 300, height: 300 }

test.each([
  { found: 'a region', node: region('r', there), place: { x: 220, y: -60 } },
  { found: 'a card', node: note('n', undefined, there), place: { x: 1880, y: 1950 } },
])('a fixed place where $found lies already', ({ node, place }) => {
  state$.setState({ doc: canvas([node]) })
  expect(nextPosition({ width: 240, height: 100 }, () => ({ x: 2000, y: 2000 }))).toEqual(place)
})
