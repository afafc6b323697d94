import { getOrlendApi } from '../app/bridge.ts'
import { modelsOf } from './agent-payloads.ts'
import { changeChat, getAgentChatState, pushStatus, receiveEvent } from './chat-state.ts'
import { withoutPermission } from './conversation.ts'
import { textItem } from './reduce-chat-event.ts'

// None of these fails towards its caller: what went wrong stands in the conversation.

/** What travels with a prompt. */
export interface ContextBlock {
  readonly label: string
  readonly text: string
}

/** Goes on with an earlier session, when there is one. */
export async function openChat(agentKey: string, resumeSessionId?: string): Promise<void> {
  // What still waits for an answer is asked again.
  changeChat(agentKey, () => ({ status: 'connecting', error: undefined, pendingPermission: undefined }))
  const answer = await attempt(
    () => getOrlendApi()?.chatOpen?.(agentKey, resumeSessionId),
    'chat unavailable',
  )
  if (answer.ok) {
    const { sessionId } = answer
    changeChat(agentKey, () => ({ status: 'live', sessionId, ...modelsOf(answer), error: undefined }))
    return
  }
  const error = answer.error || 'failed to open chat'
  // The agent no longer has that session; the next attempt begins a new one.
  const isGone = resumeSessionId !== undefined && error.startsWith('resume failed: ')
  changeChat(agentKey, () => ({ status: 'error', error, ...(isGone && { sessionId: undefined }) }))
}

/** Prompts that are on their way or being answered, by agent key. */
const turns = new Map<string, number>()

/** False when the text never reached the agent. */
export async function sendPrompt(
  agentKey: string,
  text: string,
  contextBlocks?: readonly ContextBlock[],
): Promise<boolean> {
  const prompt = text.trim()
  if (!prompt) return true
  const asked = textItem('user', prompt)
  changeChat(agentKey, ({ transcript }) => ({ transcript: [...transcript, asked] }))
  const api = getOrlendApi()
  if (!api?.chatPrompt) {
    pushStatus(agentKey, 'chat unavailable', 'error')
    return false
  }
  const others = turns.get(agentKey) ?? 0
  turns.set(agentKey, others + 1)
  changeChat(agentKey, () => ({ turnBusy: true }))
  // A command takes all that follows it for its own.
  const sent = prompt.startsWith('/') ? [] : contextBlocks
  const blocks = sent?.map((block) => `${block.label}: ${block.text}`)
  const answer = await attempt(() => api.chatPrompt!(agentKey, prompt, blocks), 'turn failed')
  if (!answer.ok) pushStatus(agentKey, answer.error || 'turn failed', 'error')
  turns.set(agentKey, turns.get(agentKey)! - 1)
  changeChat(agentKey, () => ({ turnBusy: turns.get(agentKey)! > 0 }))
  // What the agent says while it works on another prompt is no sign that it has heard this one.
  return answer.ok || (others === 0 && hasReplied(agentKey, asked.id))
}

function hasReplied(agentKey: string, itemId: string): boolean {
  const { transcript } = getAgentChatState(agentKey)
  const later = transcript.slice(transcript.findIndex(({ id }) => id === itemId) + 1)
  return later.some(({ kind }) => kind !== 'user' && kind !== 'status')
}

export async function answerPermission(agentKey: string, requestId: string, optionId: string): Promise<void> {
  changeChat(agentKey, ({ transcript, pendingPermission }) => ({
    transcript: transcript.map((item) =>
      item.kind === 'permission' && item.requestId === requestId
        ? { ...item, answeredOptionId: optionId }
        : item,
    ),
    pendingPermission: withoutPermission(pendingPermission, requestId),
  }))
  const answer = await attempt(
    () => getOrlendApi()?.chatPermission?.(agentKey, requestId, optionId),
    'permission response unavailable',
  )
  if (!answer.ok) pushStatus(agentKey, reasonOf(answer) ?? 'permission response failed', 'error')
}

/** The choice changes once the agent has agreed. */
export async function setModel(agentKey: string, modelId: string): Promise<void> {
  const answer = await attempt(
    () => getOrlendApi()?.chatSetModel?.(agentKey, modelId),
    'model switch unavailable',
  )
  if (answer.ok) changeChat(agentKey, () => ({ selectedModelId: modelId }))
  else pushStatus(agentKey, answer.error || 'model switch failed', 'error')
}

/**
 * Takes in what the agents say. A page that was loaded anew goes on with the conversations of the one before, and hears
 * what waits for an answer.
 */
export function followChats(): () => void {
  const api = getOrlendApi()
  const stop = api?.onChatEvent?.((event) => {
    if (typeof event?.agentKey === 'string') receiveEvent(event)
  })
  api
    ?.chatsRunning?.()
    .then((agentKeys) => agentKeys.forEach((key) => void openChat(key)))
    .catch(() => undefined)
  return () => stop?.()
}

/** The call's own answer, or a refusal when it fails or is not there. */
export async function attempt<Answer extends { readonly ok: boolean }>(
  call: () => Promise<Answer> | undefined,
  unavailable: string,
): Promise<Answer | { readonly ok: false; readonly error: string }> {
  try {
    return (await call()) ?? { ok: false, error: unavailable }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

const reasonOf = (answer: object): string | undefined =>
  'error' in answer ? String(answer.error) : undefined
