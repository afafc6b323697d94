/*
 * Checks which nodes rest under different pause states.
 */
import { expect, test } from 'vitest'
import { PAUSED_CANVAS, seatPaused } from './factory-pause.ts'
import { canvas, note, region } from './fixtures.ts'

/**
 * The border note spans 150 to 250 and inner ends at 210, so only outer contains it.
 */
const doc = canvas([
  region('outer', { x: 0, y: 0, width: 500, height: 500 }),
  region('inner', { x: 10, y: 10, width: 200, height: 200 }),
  note('in both', undefined, { x: 20, y: 20 }),
  note('on the border', undefined, { x: 150, y: 20 }),
  note('outside', undefined, { x: 900 }),
])
const resting = (state: object) =>
  doc.nodes.map(({ id }) => id).filter((id) => seatPaused({ ...PAUSED_CANVAS, ...state }, doc, id))

// Unknown ids such as gone are ignored, and a paused region does not itself rest while the canvas
// plays.
test.each([
  [{ playing: false }, doc.nodes.map(({ id }) => id)],
  [{ playing: true }, []],
  [{ playing: true, pausedNodes: ['outside', 'gone'] }, ['outside']],
  [{ playing: true, pausedRegions: ['inner'] }, ['in both']],
  [{ playing: true, pausedRegions: ['outer'] }, ['in both', 'on the border']],
])('who rests when %o', (state, expected) => {
  expect(resting(state)).toEqual(expected)
})
