import type { Message, WorkMetadata, Part } from './types.ts'

interface MessageParams {
  readonly messageId: string
  /** Used as it is: callers trim it. */
  readonly text: string
  readonly contextId: string
  readonly taskId?: string
  readonly metadata?: WorkMetadata
}

export const makeTextParts = (text: string): readonly Part[] => [{ kind: 'text', text }]

export const makeUserMessage = (params: MessageParams): Message => makeMessage('user', params)
export const makeAgentMessage = (params: MessageParams): Message => makeMessage('agent', params)

const SIGN = /^\[factory mail from [^\]]*\] /

export const signOf = (from: string): string => `[factory mail from ${from}] `

/** Mail begins with the name of the agent that sends it, and with no other one. */
export function signedMail(message: Message, from: string): Message {
  const sign = signOf(from)
  const [first, ...others] = message.parts
  const text = first?.kind === 'text' ? first.text : ''
  const signed = text.startsWith(sign) ? text : `${sign}${text.replace(SIGN, '')}`
  return {
    ...message,
    parts: [...makeTextParts(signed), ...(first?.kind === 'text' ? others : message.parts)],
    metadata: { ...message.metadata, factoryMail: true, fromSeat: from },
  }
}

const makeMessage = (
  role: Message['role'],
  { messageId, text, contextId, taskId, metadata }: MessageParams,
): Message => ({
  messageId,
  role,
  parts: makeTextParts(text),
  contextId,
  ...(taskId && { taskId }),
  ...(metadata && { metadata }),
})
