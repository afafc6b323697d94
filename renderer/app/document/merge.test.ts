/*
 * Checks that merging follows the work side's order and states, yet keeps the local object for an
 * item whose values are equal.
 */
import { expect, test } from 'vitest'
import { mergeLocalCanvasWithWorkWrite } from './merge.ts'
import { canvas, taskQueue } from './page.fixture.ts'

test('of a list of work only the items that changed become new objects', () => {
  const local = canvas(taskQueue('queue', 'one', 'two'))
  const work = canvas(taskQueue('queue', 'two', 'one', 'three'))
  work.nodes[0]!.devev!.tasks!.items.forEach(
    (task) => task.id === 'one' && Object.assign(task, { state: 'canceled' }),
  )

  const [before, after] = [local, mergeLocalCanvasWithWorkWrite(local, work)].map(
    ({ nodes }) => nodes[0]!.devev!.tasks!.items,
  )
  expect(after!.map(({ id, state }) => `${id} ${state}`)).toEqual([
    'two submitted',
    'one canceled',
    'three submitted',
  ])
  // Both documents are built separately, so this identity can only come from the merge. Locally,
  // "two" stands at index 1.
  expect(after![0]).toBe(before![1])
  expect(after![1]).not.toBe(before![0])
})
