import { createStore } from 'zustand/vanilla'
import type { ChatEvent } from '../../shared/ipc/records/chat.ts'
import { chatCoarse$ } from './chat-coarse.ts'
import type { ChatCoarse } from './chat-coarse.ts'
import { initialAgentChatState, isBusyTool, latestOf } from './conversation.ts'
import type { AgentChatState } from './conversation.ts'
import { reduceChatEvent, statusItem } from './reduce-chat-event.ts'

/** By agent key; agents that nobody has tried to talk to are missing. */
export const chatState$ = createStore<{ readonly [agentKey: string]: AgentChatState | undefined }>()(
  () => ({}),
)

export const getAgentChatState = (agentKey: string): AgentChatState =>
  chatState$.getState()[agentKey] ?? initialAgentChatState

/** The one way to write a conversation. What the agent has said until now comes first. */
export function changeChat(
  agentKey: string,
  change: (chat: AgentChatState) => Partial<AgentChatState>,
): void {
  foldEvents()
  const chat = getAgentChatState(agentKey)
  store(agentKey, { ...chat, ...change(chat) })
}

export function pushStatus(agentKey: string, text: string, level: 'info' | 'error'): void {
  changeChat(agentKey, ({ transcript }) => {
    const last = transcript.at(-1)
    // What ended the session also ended the prompt.
    const isKnown = last?.kind === 'status' && last.text === text
    return isKnown ? {} : { transcript: [...transcript, statusItem(text, level)] }
  })
}

/** A page that nobody looks at draws no frames. */
const UNSEEN_MS = 250
/** An agent never waits longer, however busy the page is. */
const MOST_BUSY_MS = 1000

let waiting: ChatEvent[] = []
let cancelFolding = () => {}
let folded = Promise.withResolvers<void>()

/**
 * A fast agent sends hundreds of pieces within one frame: they are shown together. Settles when the event is taken in,
 * and the agent may say more.
 */
export function receiveEvent(event: ChatEvent): Promise<void> {
  const { promise } = folded
  if (waiting.push(event) === 1) foldSoon()
  // The timers of a hidden page may come a minute late.
  if (globalThis.document?.hidden) foldEvents()
  return promise
}

function foldSoon(): void {
  const timer = setTimeout(foldEvents, UNSEEN_MS)
  const frame = globalThis.requestAnimationFrame?.(foldEvents)
  cancelFolding = () => {
    clearTimeout(timer)
    globalThis.cancelAnimationFrame?.(frame)
  }
}

export function foldEvents(): void {
  if (waiting.length === 0) return
  cancelFolding()
  const events = Map.groupBy(waiting, ({ agentKey }) => agentKey)
  waiting = []
  const { resolve } = folded
  folded = Promise.withResolvers()
  try {
    for (const [agentKey, said] of events)
      store(agentKey, said.reduce(reduceChatEvent, getAgentChatState(agentKey)))
  } finally {
    whenIdle(resolve)
  }
}

/** An agent that talks without end leaves the page time for the operator. */
function whenIdle(goOn: () => void): void {
  const isSeen = globalThis.document?.visibilityState === 'visible'
  if (isSeen) requestIdleCallback(goOn, { timeout: MOST_BUSY_MS })
  else goOn()
}

function store(agentKey: string, whole: AgentChatState): void {
  const chat = latestOf(whole)
  if (chatState$.getState()[agentKey] !== chat) chatState$.setState({ [agentKey]: chat })
  const coarse: ChatCoarse = {
    status: chat.status,
    turnBusy: chat.turnBusy,
    hasBusyTools: chat.transcript.some(isBusyTool),
    ...(chat.pendingPermission && { pendingPermissionId: chat.pendingPermission.requestId }),
  }
  // Every card and every list of what needs the operator hears of a change here.
  if (!isSame(chatCoarse$.getState()[agentKey], coarse)) chatCoarse$.setState({ [agentKey]: coarse })
}

const isSame = (one: ChatCoarse | undefined, other: ChatCoarse): boolean =>
  one !== undefined &&
  one.status === other.status &&
  one.turnBusy === other.turnBusy &&
  one.hasBusyTools === other.hasBusyTools &&
  one.pendingPermissionId === other.pendingPermissionId
