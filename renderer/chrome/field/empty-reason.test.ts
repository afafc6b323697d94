/*
 * Checks which reason emptyReason gives for a set of nodes, a search and a flag, and when it gives
 * none.
 */
import { expect, test } from 'vitest'
import type { CanvasNode, DevevFlag } from '../../../shared/canvas/types.ts'
import { canvas, note } from '../../app/document/page.fixture.ts'
import { emptyReason } from './empty-reason.ts'

/**
 * In the row with “yard” and “blocker” only this region matches the search, so a region without
 * flags has to pass the flag filter.
 */
const region: CanvasNode = { id: 'r', type: 'group', label: 'yard', x: 0, y: 0, width: 9, height: 9 }
const blocked = note('one', { devev: { flags: ['blocker'] } })

test.each<[string | undefined, readonly CanvasNode[], string, DevevFlag | '']>([
  ['empty', [], '', ''],
  ['empty', [region], '  ', ''],
  ['flag', [], '', 'parked'],
  ['flag', [blocked], '', 'parked'],
  ['search', [blocked], 'nowhere', 'parked'],
  ['search', [region, blocked], 'nowhere', ''],
  [undefined, [region, blocked], 'yard', 'blocker'],
  [undefined, [blocked], ' ONE ', 'blocker'],
])('%s', (reason, nodes, query, flag) => {
  expect(emptyReason(canvas(...nodes).nodes, query, flag)).toBe(reason)
})
