import { expect, test } from 'vitest'
import { agent, canvas, edge, note, queue, region, task } from '../../../shared/canvas/fixtures.ts'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import type { Task } from '../../../shared/work/types.ts'
import { nextStep } from './next-step.ts'

const joined = [edge('q', 'a')]

test.each<[string, CanvasDoc, RegExp | undefined]>([
  ['notes alone', canvas([note('n')]), undefined],
  ['one agent', canvas([agent('a')]), /^Add tasks/],
  ['agents that are used by hand', canvas([agent('a'), agent('b')]), undefined],
  ['tasks alone', canvas([queue('q'), region('r')]), /^Add an agent/],
  ['both', canvas([agent('a'), queue('q')], [edge('a', 'n')]), /^Connect/],
  ['both, connected', canvas([agent('a'), queue('q')], joined), /^Double-click the tasks/],
  ['a task that waits', canvas([agent('a'), queue('q', [task('1', 'submitted')])], joined), /^1 task waits/],
  ['a task that is done', canvas([agent('a'), queue('q', [task('1', 'completed')])], joined), undefined],
])('%s', (_name, doc, step) => {
  const said = nextStep(doc, false)
  if (step) expect(said).toMatch(step)
  else expect(said).toBeUndefined()
})

test('a playing canvas needs somebody only while no agent takes any of its tasks', () => {
  const doc = (...tasks: Task[]) => canvas([agent('a'), queue('q', tasks)], joined)
  expect(nextStep(doc(task('1', 'submitted')), true)).toMatch(/^1 task waits for an agent/)
  expect(nextStep(doc(task('1', 'submitted'), task('2', 'working', 'a')), true)).toBeUndefined()
})
