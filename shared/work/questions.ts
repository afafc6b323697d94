import { signOf } from './messages.ts'
import type { Message, Task } from './types.ts'

/**
 * The node of the agent that wrote the message to others. Such mail may join the thread of a task or request, and is not
 * the operator's word.
 */
export function mailSender({ metadata }: Message): string | undefined {
  const from = metadata?.['factoryMail'] === true ? metadata['fromSeat'] : undefined
  return typeof from === 'string' ? from : undefined
}

export const isOperator = (message: Message): boolean =>
  message.role === 'user' && mailSender(message) === undefined

export function textOfMessage(message: Message): string {
  const texts = message.parts.flatMap((part) => (part.kind === 'text' ? part.text.trim() : []))
  const text = texts.filter(Boolean).join(' ')
  const sign = signOf(mailSender(message) ?? '')
  return text.startsWith(sign) ? text.slice(sign.length) : text
}

/** What a task waits with: what its worker said last, and what the worker has added in mail of its own. */
export function questionOf({ history }: Task, workerId?: string): readonly Message[] {
  const question: Message[] = []
  for (const message of history.slice(1).toReversed()) {
    // The operator's last word has ended what was asked before.
    if (isOperator(message)) break
    const from = mailSender(message)
    if ((from === undefined || from === workerId) && textOfMessage(message)) question.unshift(message)
    if (from === undefined && question.length > 0) break
  }
  return question
}

/** Names what is asked, for an answer that must not reach the next question. */
export const questionId = (task: Task): string => questionOf(task)[0]?.messageId ?? ''
