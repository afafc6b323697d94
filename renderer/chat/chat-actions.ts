import { whereItRuns } from '../../shared/canvas/station-hosts.ts'
import type { ChatPromptResult } from '../../shared/ipc/records/chat.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { keptTexts } from '../app/kept-texts.ts'
import { modelsOf } from './agent-payloads.ts'
import { changeChat, getAgentChatState, pushStatus, receiveEvent } from './chat-state.ts'
import { withoutPermission } from './conversation.ts'
import type { AgentChatState } from './conversation.ts'
import { reduceChatEvent, textItem, withoutAgent } from './reduce-chat-event.ts'

// None of these fails towards its caller: what went wrong stands in the conversation.

/** What travels with a prompt. */
export interface ContextBlock {
  readonly label: string
  readonly text: string
}

const CANNOT_GO_ON = 'The earlier conversation cannot be taken up: '
const UNKNOWN_MACHINE = /^hermes host (\S+) is not a configured remote endpoint$/

/** In which session each agent can go on, by its key. */
const sessions = keptTexts('chat sessions')

/** Goes on with the latest session, when there is one. */
export async function openChat(
  agentKey: string,
  resumeSessionId = getAgentChatState(agentKey).sessionId ?? sessions.textOf(agentKey),
): Promise<void> {
  // What still waits for an answer is asked again.
  changeChat(agentKey, () => ({
    status: 'connecting',
    error: undefined,
    pendingPermission: undefined,
    isSilent: false,
  }))
  const answer = await attempt(
    () => getOrlendApi()?.chatOpen?.(agentKey, resumeSessionId),
    'chat unavailable',
  )
  if (answer.ok) {
    const { sessionId } = answer
    sessions.set(agentKey, sessionId)
    changeChat(agentKey, () => ({ status: 'live', sessionId, ...modelsOf(answer), error: undefined }))
    if (answer.isAnswering) void followTurn(agentKey, () => getOrlendApi()?.chatTurn?.(agentKey))
    return
  }
  const reason = answer.error || 'failed to open chat'
  const error = reason
    .replace(UNKNOWN_MACHINE, (_, host) => whereItRuns(host))
    .replace(/^resume failed: /, CANNOT_GO_ON)
  changeChat(agentKey, () => ({ status: 'error', error }))
}

/** The next attempt may succeed: an agent that has lost the session for good says so in words of its own. */
export const couldNotGoOn = ({ status, error }: AgentChatState): boolean =>
  status === 'error' && error !== undefined && error.startsWith(CANNOT_GO_ON)

/** The earlier session is forgotten once there is another one. */
export const beginNewChat = (agentKey: string): Promise<void> => openChat(agentKey, '')

/** An agent may have ended before this page was loaded. */
export async function recallChat(agentKey: string): Promise<void> {
  const isUnknown = () => {
    const { status, sessionId } = getAgentChatState(agentKey)
    // The deletion of a card closes the conversation, also when this page has never shown it.
    return sessionId === undefined && (status === 'idle' || status === 'closed')
  }
  if (!isUnknown()) return
  const payload = await getOrlendApi()
    ?.chatRecall?.(agentKey)
    .catch(() => undefined)
  if (!payload || !isUnknown()) return
  changeChat(agentKey, (chat) => ({
    ...reduceChatEvent(chat, { kind: 'history', payload }),
    status: 'closed',
  }))
}

/** Ends what an agent is at, also when it hangs, and goes on from there. */
export async function reconnectChat(agentKey: string): Promise<void> {
  changeChat(agentKey, (chat) => ({ ...withoutAgent(chat), status: 'connecting' }))
  await attempt(() => getOrlendApi()?.chatClose?.(agentKey), 'chat unavailable')
  await openChat(agentKey)
}

/** Prompts that are on their way or being answered, by agent key. */
const turns = new Map<string, number>()

/** The agent counts as busy until the call tells how the turn has ended. */
async function followTurn(agentKey: string, turn: () => Promise<ChatPromptResult> | undefined) {
  turns.set(agentKey, (turns.get(agentKey) ?? 0) + 1)
  changeChat(agentKey, () => ({ turnBusy: true }))
  const answer = await attempt(turn, 'turn failed')
  // The operator has ended it himself.
  const isStopped = getAgentChatState(agentKey).status === 'connecting'
  if (!answer.ok && isStopped) pushStatus(agentKey, 'You have stopped the agent.', 'info')
  else if (!answer.ok) pushStatus(agentKey, answer.error || 'turn failed', 'error')
  const left = turns.get(agentKey)! - 1
  turns.set(agentKey, left)
  changeChat(agentKey, ({ isSilent }) => ({ turnBusy: left > 0, isSilent: isSilent && left > 0 }))
  return answer
}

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
  // A command takes all that follows it for its own.
  const sent = prompt.startsWith('/') ? [] : contextBlocks
  const blocks = sent?.map((block) => `${block.label}: ${block.text}`)
  const answer = await followTurn(agentKey, () => api.chatPrompt!(agentKey, prompt, blocks))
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
  const stop = api?.onChatEvent?.((event) =>
    typeof event?.agentKey === 'string' ? receiveEvent(event) : undefined,
  )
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
