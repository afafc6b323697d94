/*
 * Turns loosely typed agent messages into the parts, tool details, plans, usage and permission
 * requests that a chat holds. Small readers at the top check each value and give undefined or an
 * empty list for a wrong type, and the extractors build on them. Absent fields are left out rather
 * than set to undefined, because a permission request lays new tool details over earlier ones and
 * must not wipe them.
 */
import type { ChatModel } from '../../shared/ipc/records/chat.ts'
import { contentText } from '../../shared/tool-texts.ts'
import type { Part } from '../../shared/work/types.ts'
import { answerOption } from './answer-option.ts'
import type { AgentChatState, PermissionItem, PlanEntry, TokenUsage, ToolItem } from './conversation.ts'
import { CHAT_STATUS_VALUES, TOOL_STATUSES } from './conversation.ts'
import { fileChange } from './file-change.ts'
import type { FileChange } from './file-change.ts'

// What agents send is read with care. A field of the wrong type counts as absent.

type Fields = { readonly [name: string]: unknown }

/**
 * Makes destructuring possible for whatever came: null, a string or a number yields an object
 * without fields.
 */
const fieldsOf = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {}
/**
 * An entry that is no object becomes an empty one and keeps its place; the callers drop it when
 * its required field is missing.
 */
const listOf = (value: unknown): readonly Fields[] => (Array.isArray(value) ? value.map(fieldsOf) : [])
const textOf = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)
const oneOf = <Value extends string>(values: readonly Value[], value: unknown): Value | undefined =>
  values.find((known) => known === value)

/** Without the fields that have no value. */
const known = <Record extends object>(record: Record) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined && value !== null)) as {
    [Key in keyof Record]?: NonNullable<Record[Key]>
  }

export const extractChunkText = (payload: unknown): string | undefined =>
  contentText(fieldsOf(payload).content)

/** What is no text in an answer. A kind that nobody here knows is shown as it came. */
export function extractChunkParts(payload: unknown): readonly Part[] {
  const { content } = fieldsOf(payload)
  const parts = partsOf(content)
  // Only content that names a type, yet gives neither parts nor text, is passed on whole as data.
  // Plain text therefore yields no part here.
  const isUnknown = parts.length === 0 && textOf(fieldsOf(content).type) && !contentText(content)
  return isUnknown ? [{ kind: 'data', data: content }] : parts
}

/**
 * Walks lists and wrappers down to the bytes or address inside. Bytes win over an address, and an
 * address keeps its text beside it. So `{ content: { data: 'AA', mimeType: 'image/png' } }` gives
 * one raw part with that media type.
 */
function partsOf(content: unknown): readonly Part[] {
  if (Array.isArray(content)) return content.flatMap(partsOf)
  const { data, blob, mimeType, uri, text, resource, content: inner } = fieldsOf(content)
  const bytesBase64 = textOf(data) ?? textOf(blob)
  const url = textOf(uri)
  const type = known({ mediaType: textOf(mimeType) })
  if (bytesBase64) return [{ kind: 'raw', bytesBase64, ...type }]
  if (url) return [{ kind: 'url', url, ...type }, ...(textOf(text) ? [{ kind: 'text', text } as Part] : [])]
  const inside = resource ?? inner
  return inside ? partsOf(inside) : []
}

function changesOf(content: unknown): readonly FileChange[] | undefined {
  // An empty `newText` still counts, as when everything is deleted; a missing `oldText` is
  // compared as empty.
  const changes = listOf(content).flatMap(({ path, oldText, newText }) =>
    typeof newText === 'string' ? [fileChange(textOf(path) ?? '', textOf(oldText) ?? '', newText)] : [],
  )
  return changes.length > 0 ? changes : undefined
}

export function extractToolInfo(payload: unknown): Partial<Omit<ToolItem, 'kind' | 'id' | 'ts'>> {
  const { toolCallId, title, status, rawInput, rawOutput, content } = fieldsOf(payload)
  const parts = partsOf(content)
  return known({
    toolCallId: textOf(toolCallId),
    title: textOf(title),
    status: oneOf(TOOL_STATUSES, status),
    rawInput,
    rawOutput,
    contentText: contentText(content, '\n'),
    changes: changesOf(content),
    parts: parts.length > 0 ? parts : undefined,
  })
}

export function extractPlanEntries(payload: unknown): readonly PlanEntry[] {
  return listOf(fieldsOf(payload).entries).flatMap(({ content, status, priority }) =>
    typeof content === 'string'
      ? [{ content, status: textOf(status) ?? 'pending', ...known({ priority: textOf(priority) }) }]
      : [],
  )
}

/**
 * The order within each list is the order of preference.
 */
const USAGE_KEYS = {
  inputTokens: ['inputTokens', 'input_tokens', 'promptTokens', 'prompt_tokens'],
  outputTokens: ['outputTokens', 'output_tokens', 'completionTokens', 'completion_tokens'],
  totalTokens: ['totalTokens', 'total_tokens', 'tokens'],
} as const

export function extractUsage(payload: unknown): TokenUsage | undefined {
  const fields = fieldsOf(payload)
  // Zero is a valid count, while a number sent as a string is passed over. With `input_tokens: 0`
  // and `promptTokens: 5` the result is 0.
  const count = (name: keyof TokenUsage) =>
    USAGE_KEYS[name].map((key) => fields[key]).find(Number.isFinite) as number | undefined
  const usage: TokenUsage = known({
    inputTokens: count('inputTokens'),
    outputTokens: count('outputTokens'),
    totalTokens: count('totalTokens'),
  })
  return Object.keys(usage).length > 0 ? usage : undefined
}

/**
 * Whether all of a tool's input stands there already: its command as the title, the words of an edit as the change. In
 * the middle of a text they may say the opposite, as in "never run …".
 */
function isShown(input: unknown, texts: readonly string[]): boolean {
  // Every value inside must be shown, at any depth. An empty object or value passes, but a number
  // such as 5 never does, so `{ command: 'ls', timeout: 5 }` isn't shown even under the title
  // `ls`.
  if (typeof input === 'object' && input !== null)
    return Object.values(input).every((part) => isShown(part, texts))
  // Most files end with a line break.
  return !input || (typeof input === 'string' && texts.includes(input.replace(/\n$/, '')))
}

/** Each version as it stands in the file. */
function textsOf({ path, lines }: FileChange): readonly string[] {
  // Leaving out the added lines gives the old version, leaving out the removed ones the new. Lines
  // of any other kind belong to both.
  const without = (kind: string) => lines.filter((line) => line.kind !== kind).map(({ text }) => text)
  return [path, without('added').join('\n'), without('removed').join('\n')]
}

/** `toolNamed` finds what the agent has told of the tool before: it need not say it again. */
export function extractPermission(
  payload: unknown,
  toolNamed: (toolCallId: string) => ToolItem | undefined,
): Omit<PermissionItem, 'kind' | 'id' | 'ts'> | undefined {
  const { requestId, toolCall, title, options } = fieldsOf(payload)
  // The id is required of every permission item, so a request without one yields nothing.
  if (typeof requestId !== 'string' || requestId === '') return undefined
  const tool = extractToolInfo(toolCall)
  const before = toolNamed(tool.toolCallId ?? '')
  // Newer details win field by field. What this request leaves out, such as the changes, still
  // comes from the earlier message.
  const { rawInput, contentText, changes } = { ...before, ...tool }
  const asked = tool.title ?? textOf(title) ?? before?.title ?? 'permission requested'
  // What the reader will see anyway. The raw input is added below only if some of it is missing
  // from these texts.
  const shown = [asked, contentText ?? '', ...(changes ?? []).flatMap(textsOf)]
  return {
    requestId,
    title: asked,
    ...known({
      toolKind: textOf(fieldsOf(toolCall).kind),
      rawInput: isShown(rawInput, shown) ? undefined : rawInput,
      contentText,
      changes,
    }),
    options: listOf(options).flatMap(({ optionId, name, label, kind }) =>
      typeof optionId === 'string'
        ? [answerOption(optionId, textOf(name)?.trim() || textOf(label)?.trim() || undefined, textOf(kind))]
        : [],
    ),
  }
}

interface Offer {
  readonly models?: readonly ChatModel[]
  readonly currentModelId?: string
}

/**
 * Without a current model the first on offer counts as selected; with no models either, nothing
 * is.
 */
export const modelsOf = ({ models = [], currentModelId }: Offer) =>
  ({ models, selectedModelId: currentModelId ?? models[0]?.modelId }) satisfies Partial<AgentChatState>

export function extractStatusText(payload: unknown): string | undefined {
  const { message, error, text } = fieldsOf(payload)
  // The payload may itself be the text. Otherwise the first field that holds a string wins, in
  // this order.
  return textOf(payload) ?? textOf(message) ?? textOf(error) ?? textOf(text)
}

export const extractStatusValue = (payload: unknown) => oneOf(CHAT_STATUS_VALUES, fieldsOf(payload).status)

export const extractStopReason = (payload: unknown): string | undefined =>
  textOf(fieldsOf(payload).stopReason)
