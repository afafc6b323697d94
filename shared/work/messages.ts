import type { Message, Metadata, Part } from './types.ts'

interface MessageParams {
  readonly messageId: string
  /** Used as it is: callers trim it. */
  readonly text: string
  readonly contextId: string
  readonly taskId?: string
  readonly metadata?: Metadata
}

export const makeTextParts = (text: string): readonly Part[] => [{ kind: 'text', text }]

export const makeUserMessage = (params: MessageParams): Message => makeMessage('user', params)
export const makeAgentMessage = (params: MessageParams): Message => makeMessage('agent', params)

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
