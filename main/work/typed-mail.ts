import type { Message } from '../../shared/work/types.ts'

/** The one line as which an agent gets a message. */
export function composeMessageDeliveryPayload({ role, parts, taskId = '' }: Message): string {
  const texts = parts.map((part) => (part.kind === 'text' ? oneLine(part.text) : '')).filter(Boolean)
  const task = oneLine(taskId)
  return `[message · ${role}] ${texts.join(' ') || '(empty)'}${task && ` · task ${task}`}`
}

const oneLine = (text: string): string => text.replace(/[\s\x00-\x1f\x7f-\x9f]+/g, ' ').trim()
