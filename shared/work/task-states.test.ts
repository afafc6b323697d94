/*
 * Checks single pairs of the transition table, among them that `working` may follow itself while
 * `input-required` may not, and that a submitted task can be canceled before anybody works on it.
 */
import { expect, it } from 'vitest'
import { canTransitionTaskState } from './task-states.ts'
import type { TaskState } from './types.ts'

it.each<[TaskState, TaskState, boolean]>([
  ['working', 'working', true],
  ['submitted', 'working', false],
  ['submitted', 'canceled', true],
  ['input-required', 'input-required', false],
  ['auth-required', 'auth-required', false],
  ['auth-required', 'input-required', true],
  ['working', 'submitted', false],
  ['completed', 'working', false],
])('%s to %s: %s', (from, to, legal) => expect(canTransitionTaskState(from, to)).toBe(legal))
