import { readableJson } from '../../shared/foreign-json.ts'
import { type ChatModel, LONGEST_MESSAGE, pictureCharacters } from '../../shared/ipc/records/chat.ts'
import { beginningOf, contentText } from '../../shared/tool-texts.ts'

// What an agent answers is read with care: it is another program, and may be of another version.

export type Fields = { readonly [name: string]: unknown }

const fieldsOf = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : {}
const listOf = (value: unknown): readonly Fields[] => (Array.isArray(value) ? value.map(fieldsOf) : [])
const textOf = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)

/** For an agent's refusal that may have to do with it. */
export function authSuffix(initialized: unknown): string {
  const methods = listOf(fieldsOf(initialized).authMethods)
  if (methods.length === 0) return ''
  const names = methods.map(({ name, id }) => textOf(name) ?? textOf(id) ?? 'unknown')
  return ` (auth methods available: ${names.join(', ')})`
}

export const openedSessionId = (result: unknown): string | undefined => textOf(fieldsOf(result).sessionId)

export const stopReasonOf = (result: unknown): string => textOf(fieldsOf(result).stopReason) ?? 'end_turn'

/** A question without any can only be passed over. */
export const offersAnswers = (question: unknown): boolean =>
  listOf(fieldsOf(question).options).some(({ optionId }) => textOf(optionId) !== undefined)

/** The models of a session. */
export interface ModelChoice {
  readonly models: readonly ChatModel[]
  readonly currentModelId?: string
  /** The name of the setting, with agents for which the model is one of several. */
  readonly configId?: string
}

export function modelChoiceOf(result: unknown): ModelChoice {
  const { models, configOptions } = fieldsOf(result)
  const { availableModels, currentModelId } = fieldsOf(models)
  const setting = listOf(configOptions).find(({ category }) => category === 'model')
  if (listOf(availableModels).length > 0 || !setting) {
    return { models: modelsOf(availableModels, 'modelId'), currentModelId: textOf(currentModelId) }
  }
  // Options may come in groups.
  const options = listOf(setting.options).flatMap((option) => listOf(option.options ?? [option]))
  return {
    models: modelsOf(options, 'value'),
    currentModelId: textOf(setting.currentValue),
    configId: textOf(setting.id),
  }
}

const modelsOf = (models: unknown, idField: 'modelId' | 'value'): readonly ChatModel[] =>
  listOf(models).flatMap((model) => {
    const modelId = textOf(model[idField])
    const [name, description] = [textOf(model.name), textOf(model.description)]
    return modelId === undefined
      ? []
      : [{ modelId, ...(name && { name }), ...(description && { description }) }]
  })

/** The message alone often says no more than "Internal error", and some agents send none. */
export function refusalText(error: unknown): string {
  const { message, data } = fieldsOf(error)
  const { details, message: more } = fieldsOf(data)
  const told = textOf(message) || 'agent error'
  const why = textOf(data) ?? textOf(details) ?? textOf(more)
  return why && !told.includes(why) ? `${told}: ${why}` : told
}

export interface SessionUpdate {
  readonly kind: string
  readonly payload: Fields
  readonly length: number
  /** When it is nothing but words. */
  readonly spoken: string | undefined
}

const SPEECH = ['agent_message_chunk', 'agent_thought_chunk', 'user_message_chunk']
const TOOLS = ['tool_call', 'tool_call_update']

/** The page hears these from us alone: an agent that says "closed" is still there. */
const OURS = [
  'status',
  'error',
  'permission_request',
  'questions_over',
  'models',
  'history',
  'forgotten',
  'turn_over',
  'silence',
]

/** `length` is that of the whole message. */
export function updateOf(params: unknown, length: number): SessionUpdate | undefined {
  const { update } = fieldsOf(params)
  if (typeof update !== 'object' || update === null) return undefined
  const payload = update as Fields
  const kind = textOf(payload.sessionUpdate) ?? 'update'
  if (OURS.includes(kind)) return undefined
  if (length > LONGEST_MESSAGE && TOOLS.includes(kind)) {
    const short = withShortOutput(payload)
    return { kind, payload: short, length: JSON.stringify(short).length, spoken: undefined }
  }
  if (!SPEECH.includes(kind)) return { kind, payload, length, spoken: undefined }
  const spoken = textOf(fieldsOf(payload.content).text)
  return { kind, payload, length: pictureCharacters(length), spoken }
}

/**
 * A command may print megabytes. What a tool is given stays whole, and so do the files that it changes: the operator may
 * be asked about them.
 */
function withShortOutput({ rawOutput, content, ...update }: Fields): Fields {
  const printed = contentText(content, '\n')
  const blocks = listOf(content)
  const files = blocks.filter(({ newText }) => newText !== undefined)
  const pictures = blocks.flatMap(({ content: block }) => {
    const { data, mimeType } = fieldsOf(block)
    return data === undefined ? [] : [{ text: `${textOf(mimeType) ?? 'A file'}: too large to be shown here` }]
  })
  return {
    ...update,
    rawOutput: rawOutput && beginningOf(textOf(rawOutput) ?? readableJson(rawOutput)),
    content: content && [...files, ...pictures, ...(printed ? [{ text: beginningOf(printed) }] : [])],
  }
}
