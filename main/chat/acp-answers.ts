import type { ChatModel } from '../../shared/ipc/records/chat.ts'

// What an agent answers is read with care: it is another program, and may be of another version.

type Fields = { readonly [name: string]: unknown }

const fieldsOf = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {}
const listOf = (value: unknown): readonly Fields[] => (Array.isArray(value) ? value.map(fieldsOf) : [])
const textOf = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)

/** Why an agent refuses is often that nobody has signed in. */
export function authSuffix(initialized: unknown): string {
  const methods = listOf(fieldsOf(initialized).authMethods)
  if (methods.length === 0) return ''
  const names = methods.map(({ name, id }) => textOf(name) ?? textOf(id) ?? 'unknown')
  return ` (auth methods available: ${names.join(', ')})`
}

export const openedSessionId = (result: unknown): string | undefined => textOf(fieldsOf(result).sessionId)

export const stopReasonOf = (result: unknown): string => textOf(fieldsOf(result).stopReason) ?? 'end_turn'

export function modelsOf(result: unknown): readonly ChatModel[] {
  return listOf(fieldsOf(fieldsOf(result).models).availableModels).flatMap((model) => {
    const modelId = textOf(model.modelId)
    const description = textOf(model.description)
    return modelId === undefined ? [] : [{ modelId, ...(description !== undefined && { description }) }]
  })
}

export interface SessionUpdate {
  readonly kind: string
  readonly payload: unknown
  /** When it is nothing but words of the agent. */
  readonly spoken: string | undefined
}

/** The page hears these from us alone: an agent that says "closed" is still there. */
const OURS = ['status', 'error', 'permission_request']

export function updateOf(params: unknown): SessionUpdate | undefined {
  const { update } = fieldsOf(params)
  if (typeof update !== 'object' || update === null) return undefined
  const { sessionUpdate, content } = update as Fields
  const kind = textOf(sessionUpdate) ?? 'update'
  if (OURS.includes(kind)) return undefined
  const isSpeech = kind === 'agent_message_chunk' || kind === 'agent_thought_chunk'
  return { kind, payload: update, spoken: isSpeech ? textOf(fieldsOf(content).text) : undefined }
}
