import { taskBrief } from './item-text.ts'
import type { ActorSeatId, Message, WorkMetadata, Task } from './types.ts'

/** Marks what the operator has answered to an agent. Answers without it are older, and count as heard. */
export const answerTo = (seatId: ActorSeatId | undefined): WorkMetadata | undefined =>
  seatId === undefined ? undefined : { toSeat: seatId }

/** Whom the message answers, if it is an answer. */
export function answeredSeat({ metadata }: Message): ActorSeatId | undefined {
  const seatId = metadata?.['toSeat']
  return typeof seatId === 'string' ? seatId : undefined
}

/** Marks a question without whose answer the agent cannot go on. */
export const ESCALATED: WorkMetadata = { escalated: true }

export const isEscalated = ({ metadata }: Task): boolean => metadata?.['escalated'] === true

/** What an agent is told when the operator has answered its task or request. */
export function answerPrompt(lane: 'task' | 'request', item: Task, { parts }: Message): string {
  const text = parts.flatMap((part) => (part.kind === 'text' ? part.text : [])).join('\n')
  const next = item.state === 'rejected' ? `This ${lane} is rejected.` : 'Go on with your work.'
  return [`[operator answer] ${lane} ${item.id}: ${taskBrief(item)}`, '', text, '', next].join('\n')
}
