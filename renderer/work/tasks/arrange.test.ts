/*
 * Checks how `arrange` sorts tasks into lanes, and what it keeps from the arrangement before: the
 * places in a held lane, and the identity of an unchanged one.
 */
import { expect, test } from 'vitest'
import type { Task, TaskState } from '../../../shared/work/types.ts'
import { arrange } from './arrange.ts'
import type { Lanes } from './arrange.ts'

/**
 * The order of the keys is the order of the document.
 */
const tasks = (states: { readonly [id: string]: TaskState }): Task[] =>
  Object.entries(states).map(([id, state]) => ({ id, state, history: [] }))
/**
 * Empty lanes are left out, so an expectation also proves that the others hold nothing.
 */
const idsOf = (lanes: Lanes) =>
  Object.entries(lanes).flatMap(([lane, cards]) =>
    cards.length > 0 ? `${lane}: ${cards.map(({ id }: Task) => id).join(' ')}` : [],
  )

test('a lane in hand keeps its cards in their places and takes new ones below', () => {
  const before = arrange(tasks({ a: 'working', b: 'working', c: 'submitted', d: 'failed' }))
  expect(idsOf(before)).toEqual(['queue: c', 'working: a b', 'closed: d'])

  // Held, `a` stays first in working although its state now belongs to input, and `c` joins below.
  // Not held, working follows the new document order: `c b`.
  const now = tasks({ c: 'working', a: 'input-required', b: 'working', e: 'submitted' })
  expect(idsOf(arrange(now, before, (lane) => lane === 'working'))).toEqual(['queue: e', 'working: a b c'])
  expect(idsOf(arrange(now, before))).toEqual(['queue: e', 'working: c b', 'input: a'])
})

test('the closed tasks begin with what was done last', () => {
  const ended = { early: '2026-01-02', late: '2026-03-01', between: '2026-01-10' }
  const done = Object.entries(ended).map(([id, endedAt]) => ({
    ...tasks({ [id]: 'completed' })[0]!,
    endedAt,
  }))
  expect(idsOf(arrange(done))).toEqual(['closed: late between early'])
})

test('a lane in which nothing changed is the same list', () => {
  const all = tasks({ a: 'working', b: 'submitted' })
  const before = arrange(all)
  // The new task lands in the queue, so only that lane may become another list.
  const after = arrange([...all, ...tasks({ c: 'submitted' })], before)
  expect(after.working).toBe(before.working)
  expect(after.queue).not.toBe(before.queue)
})
