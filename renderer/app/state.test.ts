/*
 * Checks that changing a filter also drops the selection, and that observers are told once for
 * both.
 */
import { expect, it } from 'vitest'
import { clearGraphFilters, state$, toggleFlagFilter } from './state.ts'

const selection = { selectedNodeId: 'a', selectedNodeIds: ['a'], selectedEdgeId: 'e' }
const nothing = { selectedNodeId: '', selectedNodeIds: [], selectedEdgeId: '' }

it('changes a filter and the selection in one step', () => {
  state$.setState({ searchQuery: 'plan', edgeFilter: 'blocks' })
  let changes = 0
  const stop = state$.subscribe(() => changes++)
  for (const [flag, filter] of [
    ['parked', 'parked'],
    ['blocker', 'blocker'],
    ['blocker', ''],
  ] as const) {
    // Selects again before each toggle, or the cleared selection would prove nothing after the
    // first pass.
    state$.setState(selection)
    toggleFlagFilter(flag)
    expect(state$.getState()).toMatchObject({ flagFilter: filter, ...nothing })
  }
  state$.setState(selection)
  clearGraphFilters()
  stop()
  // Three passes with two changes each make 6, and the last selection and the clearing add 2. A
  // filter change split into two `setState` calls would raise the count.
  expect(changes).toBe(8)
  expect(state$.getState()).toMatchObject({ searchQuery: 'plan', edgeFilter: '', flagFilter: '', ...nothing })
})
