/*
 * Checks the pure transitions of the workbench on states that start from its own initial one.
 * Cases build their state by handing the result of one transition to the next, then compare order
 * lists, panes or evicted surfaces. Where a transition must have no effect, object identity is
 * compared.
 */
import { expect, test } from 'vitest'
import {
  closeSurface,
  focusSurface,
  initialWorkbenchState,
  openSurface,
  pinSurface,
  setFocusSize,
  setLayout,
  setPinnedWidthFrac,
  visiblePanes,
} from './workbench.ts'
import type { WorkbenchState, Zone } from './workbench.ts'

/**
 * Drops the evicted list, so that calls can be chained. Without a zone the default of openSurface
 * applies, which is 'focus'.
 */
const open = (state: WorkbenchState, id: string, zone?: Zone) =>
  openSurface(state, { id, kind: 'chat' }, zone).state

test('an open surface stays in its zone and comes to the front there', () => {
  let state = ['a', 'b'].reduce((before, id) => open(before, id, 'pinned'), initialWorkbenchState())
  // The zone asked for is ignored, since 'a' is open as a chat already: it only moves ahead of 'b'
  // in pinnedMru.
  state = open(state, 'a', 'focus')
  expect(state).toMatchObject({ pinnedMru: ['a', 'b'], focusMru: [] })
  expect(state.surfaces.map(({ id }) => id)).toEqual(['a', 'b'])
})

test('another kind under the same id evicts the old surface', () => {
  const state = open(initialWorkbenchState(), 'a', 'pinned')
  const { state: next, evicted } = openSurface(state, { id: 'a', kind: 'browser' })
  expect(evicted).toEqual([{ id: 'a', kind: 'chat', zone: 'pinned' }])
  expect(next).toMatchObject({ pinnedMru: [], focusMru: ['a'], surfaces: [{ kind: 'browser' }] })
})

test('a split shows two panes and the rest as tabs', () => {
  // Opened in the order c, b, a, so 'a' is the most recent and leads focusMru.
  const state = ['c', 'b', 'a'].reduce((before, id) => open(before, id), initialWorkbenchState())
  expect(visiblePanes(state, 'focus')).toEqual({ pane0: 'a', tabs: ['b', 'c'] })
  const split = setLayout(state, 'focus', 'split-h').state
  expect(visiblePanes(split, 'focus')).toEqual({ pane0: 'a', pane1: 'b', tabs: ['c'] })
  expect(visiblePanes(focusSurface(split, 'b').state, 'focus')).toMatchObject({ pane0: 'b', pane1: 'a' })
  expect(visiblePanes(split, 'pinned')).toEqual({ tabs: [] })
})

test('pinning moves a surface to the front of the other zone', () => {
  const state = open(open(initialWorkbenchState(), 'a'), 'b', 'pinned')
  expect(pinSurface(state, 'a').state).toMatchObject({ focusMru: [], pinnedMru: ['a', 'b'] })
})

test('a transition without effect answers the same state', () => {
  const state = open(initialWorkbenchState(), 'a')
  // NaN falls back to 0.45, the width that the initial state has already, so even that call
  // changes nothing.
  for (const transition of [
    closeSurface(state, 'x'),
    focusSurface(state, 'a'),
    setFocusSize(state, null),
    setLayout(state, 'focus', 'solo'),
    setPinnedWidthFrac(state, Number.NaN),
  ]) {
    expect(transition.state).toBe(state)
  }
})

test('the dock width stays between its bounds', () => {
  // The start at 0.5 differs from all three results, so each call has to change something.
  const state = { ...initialWorkbenchState(), pinnedWidthFrac: 0.5 }
  const widths = [0.9, 0.1, Number.NaN].map((frac) => setPinnedWidthFrac(state, frac).state.pinnedWidthFrac)
  expect(widths).toEqual([0.7, 0.25, 0.45])
})
