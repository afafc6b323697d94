import type { ActorSeatId, Task, TaskState } from './types.ts'

/** The changes that a transition may make. Only a claim takes a task from submitted to working. */
export const LEGAL_TRANSITIONS: { readonly [from in TaskState]: readonly TaskState[] } = {
  submitted: ['completed', 'canceled', 'failed', 'rejected'],
  working: ['working', 'input-required', 'completed', 'canceled', 'failed', 'rejected', 'auth-required'],
  'input-required': ['working', 'completed', 'canceled', 'rejected', 'failed', 'auth-required'],
  'auth-required': ['working', 'completed', 'canceled', 'rejected', 'failed', 'input-required'],
  completed: [],
  canceled: [],
  failed: [],
  rejected: [],
}

export const canTransitionTaskState = (from: TaskState, to: TaskState): boolean =>
  LEGAL_TRANSITIONS[from].includes(to)

export const isTerminalTaskState = (state: TaskState): boolean => LEGAL_TRANSITIONS[state].length === 0

/** The item waits for a human. */
export const isAttentionState = (state: TaskState): boolean =>
  state === 'input-required' || state === 'auth-required'

/** The item must have a claimant. */
export const isClaimedState = (state: TaskState): boolean => state === 'working' || isAttentionState(state)

export const claimedByOf = (task: Task): ActorSeatId | undefined => task.claimedBy
