/*
 * Copies a task with its next state, history or claimant and leaves the given one untouched;
 * whether the change is allowed is for the caller to check first.
 */
import type { ActorRef, Message, Task, TaskState } from '../../shared/work/types.ts'
import type { RequestDisposition } from './record-bodies.ts'

// What the changes make of a task or request, wherever they are decided.

export const withBrief = (task: Task, brief: Message): Task => ({
  ...task,
  history: [brief, ...task.history.slice(1)],
})

export const inState = (task: Task, state: TaskState, note?: Message): Task => ({
  ...task,
  state,
  history: note === undefined ? task.history : [...task.history, note],
})

export const startedBy = (task: Task, { seatId }: ActorRef): Task => ({
  ...task,
  state: 'working',
  claimedBy: seatId,
})

/**
 * The reply joins the history, while the response gets its own field.
 */
export const resolvedWith = (
  request: Task,
  disposition: RequestDisposition,
  response: string,
  reply?: Message,
): Task => ({ ...inState(request, disposition, reply), response })
