/*
 * Tests the slot order, the walk through a region's members by quick taps, and the key handlers.
 * The first two are checked as plain functions on ids and numbers. The handlers run against the
 * real page store, which `open` fills anew in each case, and are judged by their return value and
 * the state they leave.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { canvas, note, region } from '../../../shared/canvas/fixtures.ts'
import { state$ } from '../../app/state.ts'
import { herdrFacts$ } from '../../herdr/index.ts'
import { onIdleHerdrKey } from './idle-herdr.tsx'
import { onRegionKey, regionDigitVerdict } from './region-keys.ts'
import type { RetapMemory } from './region-keys.ts'
import { assignSlot, mergeSlotOrder } from './slot-order.ts'

/**
 * As many ids as there are digit keys, so this order is full.
 */
const NINE = [...'ABCDEFGHI']

// Each row gives the stored order, the regions in the document and the merged result. Stored
// regions keep their sequence and new ones go behind them.
test.each([
  ['a new region takes the next free slot', [...'BA'], [...'ABC'], 'BAC'],
  ['the slot of a deleted region closes up', [...'BXA'], [...'AB'], 'BA'],
  ['a tenth region gets none', [], [...NINE, 'J'], NINE.join('')],
])('%s', (_name, order, regions, expected) => {
  expect(mergeSlotOrder(order, regions).join('')).toBe(expected)
})

test.each([
  ['ABCDE', 'E', 1, 'AEBCD'],
  ['AB', 'C', 6, 'ABC'],
  ['ABC', 'C', -3, 'CAB'],
  ['ABC', 'A', 12, 'BCA'],
  [NINE.join(''), 'J', 2, 'ABJCDEFGH'],
])('in %s the region %s goes to index %i: %s', (order, id, index, expected) => {
  expect(assignSlot([...order], id, index).join('')).toBe(expected)
})

test('quick taps walk through the members and round; a pause or another digit goes back to the region', () => {
  let memory: RetapMemory | undefined
  // Each verdict is fed back as the memory of the next tap, as the handler does.
  const tap = (slot: number, at: number, members = 2) =>
    (memory = regionDigitVerdict(memory, slot, at, members)).memberCursor
  // A gap of exactly 200 ms still counts as quick. The last gap is 250 ms, so the cursor returns
  // to -1, the region itself.
  expect([tap(3, 0), tap(3, 200), tap(3, 400), tap(3, 600), tap(3, 850)]).toEqual([-1, 0, 1, 0, -1])
  // Digit 4 comes only 50 ms after digit 3 but starts anew. With no members, quick taps stay on
  // the region.
  expect([tap(4, 900), tap(4, 950, 0), tap(4, 1000, 0)]).toEqual([-1, -1, -1])
})

describe('keys', () => {
  const press = (key: string, held: object = {}) => onRegionKey({ key, ...held } as KeyboardEvent)
  const open = (...nodes: Parameters<typeof canvas>[0]) =>
    state$.setState({ doc: canvas(nodes), regionSlotOrder: [], selectedNodeIds: [], selectedNodeId: '' })

  // A page in which no element is ever found, enough for code that queries the document.
  beforeEach(() => vi.stubGlobal('document', { querySelector: () => null }))

  test('a digit goes to the region on its slot, and is left to others when there is none', () => {
    open(region('A'), region('B'), note('n'))
    // The note takes no slot, so digit 3 finds no region. A false leaves the key to other
    // handlers.
    expect([press('2'), press('3'), press('1', { shiftKey: true }), press('x')]).toEqual([
      true,
      false,
      false,
      false,
    ])
    expect(state$.getState()).toMatchObject({ selectedNodeIds: ['B'], focusNodeId: 'B' })
  })

  test('with Ctrl the selected region goes to that slot', () => {
    open(region('A'), region('B'), region('C'), note('n'))
    // The note stands first, yet C is taken, being the first region in the selection.
    state$.setState({ selectedNodeIds: ['n', 'C'] })
    expect(press('1', { ctrlKey: true })).toBe(true)
    expect(state$.getState()).toMatchObject({ regionSlotOrder: ['C', 'A', 'B'], selectedNodeId: 'C' })
  })

  test('with Ctrl a region is made around the selected nodes, in one step', () => {
    open(note('a', undefined, { x: 100, y: 100 }), note('b', undefined, { x: 300, y: 200 }))
    const { docVersion } = state$.getState()
    state$.setState({ selectedNodeIds: ['a', 'b'] })
    press('7', { metaKey: true })
    const { doc, selectedNodeId, ...now } = state$.getState()
    // The frame starts 48 before the nodes on both axes: 100 - 48 = 52.
    expect(doc.nodes[2]).toMatchObject({ type: 'group', x: 52, y: 52, width: 396, height: 246 })
    // Digit 7 asks for index 6, but as the only region it comes first in the order.
    expect(now).toMatchObject({ docVersion: docVersion + 1, regionSlotOrder: [selectedNodeId] })
  })

  test('a full stop goes round the panes whose agents are done', () => {
    const pane = (id: string) => note(id, { entity: { kind: 'herdr' } })
    open(pane('a'), pane('b'), pane('c'), note('n'))
    const next = () => {
      const isUsed = onIdleHerdrKey({ key: '.' } as KeyboardEvent)
      return isUsed && state$.getState().selectedNodeId
    }
    expect(next()).toBe(false)
    herdrFacts$.setState({ byNodeId: { a: { agentStatus: 'done' }, c: { agentStatus: 'done' } } })
    // Pane b has no facts and is passed over; after c the walk wraps to a.
    expect([next(), next(), next()]).toEqual(['a', 'c', 'a'])
  })

  test('with Ctrl and nothing selected nothing happens', () => {
    open(region('A'))
    // The key counts as used even though there was nothing to place.
    expect(press('4', { ctrlKey: true })).toBe(true)
    expect(state$.getState()).toMatchObject({ regionSlotOrder: [], selectedNodeId: '' })
  })
})
