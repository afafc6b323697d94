/*
 * Checks the sentence that nextStep gives the operator, from a canvas without tasks to one that
 * plays but stands still. The first table runs on a paused canvas, the later tests on a playing
 * one with stoppages or with single parts paused.
 */
import { expect, test } from 'vitest'
import { PAUSED_CANVAS, PLAYING_CANVAS } from '../../../shared/canvas/factory-pause.ts'
import { agent, canvas, edge, note, queue, region, task } from '../../../shared/canvas/fixtures.ts'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import type { HeldUp, PauseState } from '../../../shared/ipc/records/factory.ts'
import { nextStep } from './next-step.ts'

const joined = [edge('q', 'a')]

// In the row “both”, the edge leads from the agent to “n”, which is not on the canvas, so it
// doesn't join the agent to the queue.
test.each<[string, CanvasDoc, RegExp | undefined]>([
  ['notes alone', canvas([note('n')]), undefined],
  ['one agent', canvas([agent('a')]), /^Add tasks/],
  ['one agent in a region', canvas([region('r'), agent('a')]), /^Add tasks/],
  ['agents that are used by hand', canvas([agent('a'), agent('b')]), undefined],
  ['tasks alone', canvas([queue('q'), region('r')]), /^Add an agent/],
  ['both', canvas([agent('a'), queue('q')], [edge('a', 'n')]), /^Connect/],
  ['both, connected', canvas([agent('a'), queue('q')], joined), /^Double-click the tasks/],
  ['a task that waits', canvas([agent('a'), queue('q', [task('1', 'submitted')])], joined), /^1 task waits/],
  ['a task that is done', canvas([agent('a'), queue('q', [task('1', 'completed')])], joined), undefined],
])('%s', (_name, doc, step) => {
  const said = nextStep(doc, PAUSED_CANVAS)
  if (step) expect(said).toMatch(step)
  else expect(said).toBeUndefined()
})

test('each queue of a playing canvas whose agents stand still says so, whatever the others do', () => {
  const heldUp = (nodeId: string, agentId?: string): HeldUp => ({
    id: nodeId,
    kind: 'stands',
    canvasName: 'factory',
    nodeId,
    agentId,
    who: agentId ?? '1 task',
    what: 'has stopped',
    todo: 'Help.',
  })
  // Task 2 waits in “q”, but its agent “a” is never reported as held up, so that queue gives no
  // step and the search goes on to “r”. There “b” and “c” both serve task 3: with only “b”
  // stopped, “c” can still take it, and only when both stand still is the first one named.
  const doc = canvas(
    [
      agent('a'),
      queue('q', [task('1', 'working', 'a'), task('2', 'submitted')]),
      agent('b'),
      agent('c'),
      queue('r', [task('3', 'submitted')]),
    ],
    [...joined, edge('r', 'b'), edge('r', 'c')],
  )
  const step = (...stoppages: HeldUp[]) => nextStep(doc, PLAYING_CANVAS, stoppages)
  expect(step()).toBeUndefined()
  expect(step(heldUp('b', 'b'))).toBeUndefined()
  expect(step(heldUp('b', 'b'), heldUp('c', 'c'))).toBe('1 task waits: b has stopped. Help.')
  // A stoppage without an agent belongs to the queue itself and is reported without asking about
  // its agents.
  expect(step(heldUp('r'))).toBe('1 task has stopped. Help.')
})

test.each<[string, Partial<PauseState>, RegExp]>([
  ['the region around the queue', { pausedRegions: ['r'] }, /: resume the region “Search”\.$/],
  ['the queue', { pausedNodes: ['q'] }, /: resume the queue\.$/],
  ['its only agent', { pausedNodes: ['a'] }, /: resume “a”\.$/],
])('tasks that wait because the operator paused %s say what to resume', (_name, paused, step) => {
  // The queue lies within the region of 900 by 900 and the agents at 2000 lie beyond it, so
  // pausing the region reaches only the queue. Agent “b” has no edge to the queue, which leaves
  // “a” as its only agent.
  const place = { x: 10, y: 10 }
  const nodes = [
    region('r', { label: 'Search', width: 900, height: 900 }),
    queue('q', [task('1', 'submitted')], place),
    agent('a', {}, { x: 2000 }),
    agent('b', {}, { x: 2000 }),
  ]
  expect(nextStep(canvas(nodes, joined), { ...PLAYING_CANVAS, ...paused })).toMatch(step)
})
