/*
 * Works out the next state of a chat from the present one and an event, and never changes the old
 * state. The silence flag is settled first, then the kind of the event decides whether transcript
 * items are added, merged or replaced. A recalled history goes through the same rules update by
 * update, except that the operator's own words are added separately. When an agent closes or
 * fails, its busy tools and unanswered questions are settled with it.
 */
import { ulid } from 'ulid'
import { type ChatEvent, type ChatHistory, LONGEST_MESSAGE } from '../../shared/ipc/records/chat.ts'
import { oneLine } from '../../shared/one-line.ts'
import { writtenOut } from '../../shared/written-out.ts'
import {
  extractChunkParts,
  extractChunkText,
  extractStopReason,
  modelsOf,
  extractPermission,
  extractPlanEntries,
  extractStatusValue,
  extractStatusText,
  extractToolInfo,
  extractUsage,
} from './agent-payloads.ts'
import { isBusyTool } from './conversation.ts'
import type { AgentChatState, TextItem, ToolItem, TranscriptItem } from './conversation.ts'

type Transcript = readonly TranscriptItem[]

/**
 * Only these two fields, so that recall can pass on stored updates, which have nothing else to
 * offer.
 */
type Event = Pick<ChatEvent, 'kind' | 'payload'>

const FORGOTTEN = 'The agent remembers nothing of what was said before: this is a new conversation.'

/** Answers the same state for an event that changes nothing. Agents may send kinds that nobody here knows. */
export function reduceChatEvent(state: AgentChatState, event: Event): AgentChatState {
  if (event.kind === 'silence') return { ...state, isSilent: true }
  // Any other event is a sign of life, even of an unknown kind. The state is copied only if the
  // flag was set; otherwise an event without effect could not answer the same object.
  return applyEvent(state.isSilent ? { ...state, isSilent: false } : state, event)
}

function applyEvent(state: AgentChatState, { kind, payload }: Event): AgentChatState {
  const { transcript } = state
  const adding = (...items: Transcript) => ({ ...state, transcript: [...transcript, ...items] })
  switch (kind) {
    case 'agent_message_chunk':
    case 'agent_thought_chunk': {
      const text = extractChunkText(payload)
      const speaker = kind === 'agent_message_chunk' ? 'assistant' : 'thought'
      // Text goes first: the parts are looked at only when the chunk has no text.
      if (text) return { ...state, transcript: appendOrMergeText(transcript, speaker, text) }
      const parts = extractChunkParts(payload)
      return parts.length > 0
        ? adding(...parts.map((part) => ({ kind: 'part', ...stamp('part'), part }) as const))
        : state
    }
    case 'tool_call':
    case 'tool_call_update': {
      const tool = extractToolInfo(payload)
      const { toolCallId } = tool
      if (toolCallId === undefined) return state
      // Searched from the end, so the latest item with this id gets the update.
      const at = transcript.findLastIndex((item) => item.kind === 'tool' && item.toolCallId === toolCallId)
      if (at >= 0) {
        // Laid over the item where it stands: a tool that finishes late does not move down the
        // transcript.
        return { ...state, transcript: transcript.with(at, { ...transcript[at], ...tool } as TranscriptItem) }
      }
      // An update for a tool that is not in the transcript comes here too, so a tool need not
      // begin with 'tool_call'. These values come first when the item is put together, so that
      // those of the payload win.
      const fresh = {
        kind: 'tool',
        id: toolCallId,
        ts: Date.now(),
        title: 'tool call',
        status: 'pending',
      } as const
      return adding({ ...fresh, ...tool, toolCallId })
    }
    case 'plan': {
      const entries = extractPlanEntries(payload)
      return entries.length > 0 ? adding({ kind, ...stamp(kind), entries }) : state
    }
    case 'usage_update': {
      const usage = extractUsage(payload)
      return usage ? { ...state, usage } : state
    }
    case 'permission_request': {
      const permission = extractPermission(payload, (toolCallId) =>
        transcript.findLast(
          (item): item is ToolItem => item.kind === 'tool' && item.toolCallId === toolCallId,
        ),
      )
      if (!permission) return state
      const { requestId, options } = permission
      // The agent has gone on without an answer.
      if (options.length === 0)
        return adding({ kind: 'permission', id: requestId, ts: Date.now(), ...permission, isOver: true })
      // Questions form a chain: after '1' and then '2' this is { requestId: '2', earlier: {
      // requestId: '1', earlier: undefined } }.
      const pendingPermission = { requestId, earlier: state.pendingPermission }
      const item = { kind: 'permission', id: requestId, ts: Date.now(), ...permission } as const
      // Asked again when the conversation is opened again: the page may have been loaded anew.
      const isKnown = transcript.some((one) => one.kind === 'permission' && one.requestId === requestId)
      // A known question gets no second item, but it is pending again.
      return { ...(isKnown ? state : adding(item)), pendingPermission }
    }
    case 'questions_over':
      return withoutQuestions(state)
    case 'turn_over':
      return withoutBusyTools(state, extractStopReason(payload))
    case 'status': {
      const status = extractStatusValue(payload)
      const text = extractStatusText(payload)
      if (!status && !text) return state
      // A payload may carry a text, a status or both; without a status the old one stays.
      const next = { ...(text ? adding(statusItem(text, 'info')) : state), ...(status && { status }) }
      return status === 'closed' ? withoutAgent(next) : next
    }
    case 'error': {
      const error = extractStatusText(payload) ?? 'agent error'
      return withoutAgent({ ...adding(statusItem(error, 'error')), status: 'error', error })
    }
    case 'forgotten': {
      // A group made by an earlier forgetting is opened first, so that groups do not nest:
      // [earlier(a, b), c] becomes [earlier(a, b, c), notice].
      const items = transcript.flatMap((item) => (item.kind === 'earlier' ? item.items : [item]))
      const earlier = items.length > 0 ? [{ kind: 'earlier', ...stamp('earlier'), items } as const] : []
      return { ...state, transcript: [...earlier, statusItem(FORGOTTEN, 'info')] }
    }
    case 'models':
      return { ...state, ...modelsOf(payload as Parameters<typeof modelsOf>[0]) }
    case 'history': {
      // Who was there knows more of it.
      if (state.sessionId !== undefined) return state
      const { sessionId, updates, isCut } = payload as ChatHistory
      const recalled = updates.reduce(recall, { ...state, sessionId, transcript: [], isCut })
      // The agent may have ended in it, and come back.
      return { ...recalled, status: state.status }
    }
    default:
      return state
  }
}

/** What the operator said comes back as well. */
function recall(state: AgentChatState, { at, update }: ChatHistory['updates'][number]): AgentChatState {
  const kind = String(update.sessionUpdate)
  // The reducer has no case for this kind and would drop it.
  const asked = kind === 'user_message_chunk' ? extractChunkText(update) : undefined
  const next = asked
    ? { ...state, transcript: [...state.transcript, textItem('user', asked)] }
    : reduceChatEvent(state, { kind, payload: update })
  // Items before this index were there already and keep their time. Forgetting builds the
  // transcript anew and may shorten it, say from five items to two; counted from five, neither
  // would get the time of the update.
  const firstNew = kind === 'forgotten' ? 0 : state.transcript.length
  // A piece merged into the last text or an update to a known tool adds no item, so the item keeps
  // the time it began with.
  if (next.transcript.length <= firstNew) return next
  const told = next.transcript.slice(firstNew).map((item) => ({ ...item, ts: at }))
  return { ...next, transcript: [...next.transcript.slice(0, firstNew), ...told] }
}

/**
 * A reason that is not listed here is quoted as it came.
 */
const UNFINISHED: { readonly [stopReason: string]: string | undefined } = {
  refusal: 'The agent has refused to go on with this.',
  max_tokens: 'The answer is cut off: the agent had no more tokens for it.',
  max_turn_requests: 'The agent has stopped before the end: it had asked its model as often as it may.',
  cancelled: 'The agent has broken off before the end.',
}

/** An agent says why its turn is over, and what became of its tools; without a word nothing counts as done. */
function withoutBusyTools(state: AgentChatState, stopReason = 'end_turn'): AgentChatState {
  const left = state.transcript.filter(isBusyTool) as readonly ToolItem[]
  const notes = left.map(
    ({ title }) => `The agent never said what became of “${writtenOut(oneLine(title))}”.`,
  )
  // 'end_turn', which also stands for a missing reason, adds no note. With two busy tools and
  // 'refusal' there are three: one for each tool, then the refusal.
  if (stopReason !== 'end_turn') {
    notes.push(UNFINISHED[stopReason] ?? `The agent has stopped before the end: ${stopReason}.`)
  }
  if (notes.length === 0) return state
  const transcript = state.transcript.map((item) =>
    isBusyTool(item) ? ({ ...item, status: 'unfinished' } as TranscriptItem) : item,
  )
  return { ...state, transcript: [...transcript, ...notes.map((note) => statusItem(note, 'error'))] }
}

/** What the agent was at has ended with it, and nobody waits for an answer. */
export function withoutAgent(state: AgentChatState): AgentChatState {
  // Here busy tools count as failed; at the end of a turn they become 'unfinished' instead.
  const transcript = state.transcript.map((item) =>
    isBusyTool(item) ? ({ ...item, status: 'failed' } as TranscriptItem) : item,
  )
  return withoutQuestions({ ...state, transcript })
}

/**
 * Drops the whole chain of pending questions at once, and marks as over each permission that has
 * no answer. The result is a new object even if no question was open.
 */
function withoutQuestions(state: AgentChatState): AgentChatState {
  const transcript = state.transcript.map((item) =>
    item.kind === 'permission' && item.answeredOptionId === undefined
      ? ({ ...item, isOver: true } as const)
      : item,
  )
  return { ...state, transcript, pendingPermission: undefined }
}

/** One answer stays one item, however many pieces it comes in. */
function appendOrMergeText(transcript: Transcript, kind: TextItem['kind'], text: string): Transcript {
  const last = transcript.at(-1)
  // The length is checked before the piece is added, so an item may pass LONGEST_MESSAGE by its
  // last piece; the next piece then begins a new item.
  return last?.kind === kind && last.text.length < LONGEST_MESSAGE
    ? transcript.with(-1, { ...last, text: last.text + text })
    : [...transcript, textItem(kind, text)]
}

export const textItem = (kind: TextItem['kind'], text: string): TextItem => ({ kind, ...stamp(kind), text })

export const statusItem = (text: string, level: 'info' | 'error'): TranscriptItem => ({
  kind: 'status',
  ...stamp('status'),
  text,
  level,
})

/**
 * Items made in the same millisecond share their ts, so the ulid is what keeps their ids apart.
 */
const stamp = (kind: string) => ({ id: `${kind}-${ulid()}`, ts: Date.now() })
