import type { PermissionItem, PlanEntry, TokenUsage, ToolItem } from './conversation.ts'
import { CHAT_STATUS_VALUES, TOOL_STATUSES } from './conversation.ts'

// What agents send is read with care. A field of the wrong type counts as absent.

type Fields = { readonly [name: string]: unknown }

const fieldsOf = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {}
const listOf = (value: unknown): readonly Fields[] => (Array.isArray(value) ? value.map(fieldsOf) : [])
const textOf = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)
const oneOf = <Value extends string>(values: readonly Value[], value: unknown): Value | undefined =>
  values.find((known) => known === value)

/** Without the fields that have no value. */
const known = <Record extends object>(record: Record) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined && value !== null)) as {
    [Key in keyof Record]?: NonNullable<Record[Key]>
  }

export const chunkTextOf = (payload: unknown): string | undefined => contentText(fieldsOf(payload).content)

function contentText(content: unknown): string | undefined {
  if (Array.isArray(content)) {
    const texts = content.map(contentText).filter((text) => text !== undefined)
    return texts.length > 0 ? texts.join('') : undefined
  }
  return textOf(content) ?? textOf(fieldsOf(content).text)
}

export function toolOf(payload: unknown): Partial<Omit<ToolItem, 'kind' | 'id' | 'ts'>> {
  const { toolCallId, title, status, rawInput, rawOutput, content } = fieldsOf(payload)
  return known({
    toolCallId: textOf(toolCallId),
    title: textOf(title),
    status: oneOf(TOOL_STATUSES, status),
    rawInput,
    rawOutput,
    contentText: contentText(content),
  })
}

export function planEntriesOf(payload: unknown): readonly PlanEntry[] {
  return listOf(fieldsOf(payload).entries).flatMap(({ content, status, priority }) =>
    typeof content === 'string'
      ? [{ content, status: textOf(status) ?? 'pending', ...known({ priority: textOf(priority) }) }]
      : [],
  )
}

const USAGE_KEYS = {
  inputTokens: ['inputTokens', 'input_tokens', 'promptTokens', 'prompt_tokens'],
  outputTokens: ['outputTokens', 'output_tokens', 'completionTokens', 'completion_tokens'],
  totalTokens: ['totalTokens', 'total_tokens', 'tokens'],
} as const

export function usageOf(payload: unknown): TokenUsage | undefined {
  const fields = fieldsOf(payload)
  const count = (name: keyof TokenUsage) =>
    USAGE_KEYS[name].map((key) => fields[key]).find(Number.isFinite) as number | undefined
  const usage: TokenUsage = known({
    inputTokens: count('inputTokens'),
    outputTokens: count('outputTokens'),
    totalTokens: count('totalTokens'),
  })
  return Object.keys(usage).length > 0 ? usage : undefined
}

export function permissionOf(payload: unknown): Omit<PermissionItem, 'kind' | 'id' | 'ts'> | undefined {
  const { requestId, toolCall, title, options } = fieldsOf(payload)
  if (typeof requestId !== 'string' || requestId === '') return undefined
  const tool = fieldsOf(toolCall)
  return {
    requestId,
    title: textOf(tool.title) ?? textOf(title) ?? 'permission requested',
    ...known({ toolKind: textOf(tool.kind) }),
    options: listOf(options).flatMap(({ optionId, name, label }) =>
      typeof optionId === 'string' ? [{ optionId, label: textOf(name) ?? textOf(label) ?? optionId }] : [],
    ),
  }
}

export function statusTextOf(payload: unknown): string | undefined {
  const { message, error, text } = fieldsOf(payload)
  return textOf(payload) ?? textOf(message) ?? textOf(error) ?? textOf(text)
}

export const statusOf = (payload: unknown) => oneOf(CHAT_STATUS_VALUES, fieldsOf(payload).status)
