/*
 * Checks which nodes the lens picks and in what order, how severity is ranked, and how a title is
 * shortened. Nodes pass from the canvas fixtures through toFlow, so the functions get the shape
 * they read in the app. Severity also depends on the shared store, which its test sets before each
 * reading.
 */
import { expect, test } from 'vitest'
import { canvas, note, region } from '../../../../shared/canvas/fixtures.ts'
import type { CanvasNode } from '../../../../shared/canvas/types.ts'
import { executionGraphContextFromActorRefs } from '../../../../shared/canvas/edge-criteria.ts'
import { toFlow } from '../../../app/document/flow.ts'
import { state$ } from '../../../app/state.ts'
import { fitText } from './lens-drawing.ts'
import { severityOf, subjectOf, visibleNodes } from './lens-view.ts'

const flow = (...nodes: readonly CanvasNode[]) =>
  toFlow(canvas(nodes), executionGraphContextFromActorRefs('factory', []), null).nodes

const at = (id: string, x: number, y = 0) => note(id, undefined, { x, y })
const ids = (list: ReturnType<typeof visibleNodes>) => list.map(({ node }) => node.id)

test('regions are painted first, then the cards from far to near; what does not touch the lens is left out', () => {
  // The region's middle is far off at x 2600, but its left edge is 50 units from the lens centre,
  // and touching is what counts. The card at 240 starts 190 units away, beyond the reach of about
  // 177.
  const wide = region('wide', { x: 100, y: 0, width: 5000, height: 100 })
  const visible = visibleNodes(flow(at('near', 0), at('far', 120), wide, at('beyond', 240)), { x: 50, y: 25 })
  expect(ids(visible)).toEqual(['wide', 'far', 'near'])
  expect(subjectOf(visible)?.node.id).toBe('near')
  expect(subjectOf(visible.slice(0, 1))?.node.id).toBe('wide')
})

test('of a crowd only the 64 nearest are drawn', () => {
  const crowd = Array.from({ length: 80 }, (_, index) => at(`${index}`, index))
  // Card 0 is the nearest and is painted last, so the ids run from 63 down to 0, and 64 to 79 are
  // dropped.
  expect(ids(visibleNodes(flow(...crowd), { x: 50, y: 25 }))).toEqual(
    Array.from({ length: 64 }, (_, index) => `${63 - index}`),
  )
})

// The rows fix the ranking: a blocker flag beats the live value, the live value beats attention,
// attention beats parked, and an unknown live value is ignored.
test.each([
  { flags: ['blocker'], live: 'working', severity: 'blocked' },
  { flags: ['attention'], live: 'working', severity: 'working' },
  { flags: ['parked', 'attention'], live: undefined, severity: 'attention' },
  { flags: [], live: 'nonsense', severity: 'idle' },
] as const)('$flags with $live reads $severity', ({ flags, live, severity }) => {
  // The key has to match the note's id. Rows without a live value empty the map, so nothing is
  // left from the row before.
  state$.setState({ regionSeverityByNodeId: live ? ({ a: live } as never) : {} })
  expect(severityOf(flow(note('a', { flags }))[0]!)).toBe(severity)
})

test.each([
  { text: 'short', width: 5, fitted: 'short' },
  { text: 'much longer', width: 5, fitted: 'much…' },
  { text: 'much longer', width: 0, fitted: 'm…' },
])('"$text" in $width is "$fitted"', ({ text, width, fitted }) => {
  // Every character measures 1, so widths are character counts and the ellipsis takes one of them.
  const measureText = (value: string) => ({ width: value.length }) as TextMetrics
  expect(fitText({ measureText }, text, width)).toBe(fitted)
})
