import {
  type ChatModel,
  MESSAGE_CHARACTERS,
  MOST_CHARACTERS,
  pictureCharacters,
} from '../../shared/ipc/records/chat.ts'
import type { Part } from '../../shared/work/types.ts'
import type { FileChange } from './file-change.ts'

export const CHAT_STATUS_VALUES = ['idle', 'connecting', 'live', 'closed', 'error'] as const
export type ChatStatus = (typeof CHAT_STATUS_VALUES)[number]

export const TOOL_STATUSES = ['pending', 'in_progress', 'completed', 'failed'] as const
/** The agent has ended its turn and never said what became of an unfinished one. */
type ToolStatus = (typeof TOOL_STATUSES)[number] | 'unfinished'

/** All that the page knows of its conversation with one agent. */
export interface AgentChatState {
  readonly status: ChatStatus
  readonly sessionId?: string
  readonly models: readonly ChatModel[]
  readonly selectedModelId?: string
  /** Oldest first. */
  readonly transcript: readonly TranscriptItem[]
  /** There was more, which nobody has kept. */
  readonly isCut: boolean
  /** The agent works on a prompt of the operator. */
  readonly turnBusy: boolean
  /** It has said nothing for so long that it may hang. */
  readonly isSilent: boolean
  /** The latest question that waits for the operator. */
  readonly pendingPermission?: PendingPermission
  readonly usage?: TokenUsage
  /** Why the session failed, or could not be opened. */
  readonly error?: string
}

export interface PendingPermission {
  readonly requestId: string
  /** The one before it, when that waits as well. */
  readonly earlier?: PendingPermission
}

export interface TokenUsage {
  readonly inputTokens?: number
  readonly outputTokens?: number
  readonly totalTokens?: number
}

export type TranscriptItem =
  | TextItem
  | ToolItem
  | PlanItem
  | PermissionItem
  | EarlierItem
  | PartItem
  | (ItemBase & { readonly kind: 'status'; readonly text: string; readonly level: 'info' | 'error' })

interface ItemBase {
  /** Unique among those of its kind: tools and questions have the ids that the agent gave them. */
  readonly id: string
  /** Epoch milliseconds. */
  readonly ts: number
}

export interface TextItem extends ItemBase {
  readonly kind: 'user' | 'assistant' | 'thought'
  readonly text: string
}

/** A picture or a file in an answer. */
export interface PartItem extends ItemBase {
  readonly kind: 'part'
  readonly part: Part
}

/** What a tool works with, as far as the agent tells. */
export interface ToolDetails {
  readonly rawInput?: unknown
  readonly rawOutput?: unknown
  readonly contentText?: string
  readonly changes?: readonly FileChange[]
  /** Pictures and files. */
  readonly parts?: readonly Part[]
}

export interface ToolItem extends ItemBase, ToolDetails {
  readonly kind: 'tool'
  readonly toolCallId: string
  readonly title: string
  readonly status: ToolStatus
}

export interface PlanItem extends ItemBase {
  readonly kind: 'plan'
  readonly entries: readonly PlanEntry[]
}

export interface PlanEntry {
  readonly content: string
  readonly status: string
  readonly priority?: string
}

export interface PermissionOption {
  readonly optionId: string
  readonly label: string
  readonly refuses?: true
}

export interface PermissionItem extends ItemBase, ToolDetails {
  readonly kind: 'permission'
  readonly requestId: string
  readonly title: string
  readonly toolKind?: string
  readonly options: readonly PermissionOption[]
  readonly answeredOptionId?: string
  /** The agent no longer waits for an answer. */
  readonly isOver?: true
}

/** What was said before, and the agent no longer remembers. */
export interface EarlierItem extends ItemBase {
  readonly kind: 'earlier'
  readonly items: readonly TranscriptItem[]
}

export const initialAgentChatState: AgentChatState = {
  status: 'idle',
  models: [],
  transcript: [],
  isCut: false,
  turnBusy: false,
  isSilent: false,
}

export function withoutPermission(
  pending: PendingPermission | undefined,
  requestId: string,
): PendingPermission | undefined {
  if (!pending || pending.requestId === requestId) return pending?.earlier
  return { ...pending, earlier: withoutPermission(pending.earlier, requestId) }
}

export const keyOf = ({ kind, id }: TranscriptItem): string => `${kind} ${id}`

export const isBusyTool = (item: TranscriptItem): boolean =>
  item.kind === 'tool' && (item.status === 'pending' || item.status === 'in_progress')

const isOpenQuestion = (item: TranscriptItem): boolean =>
  item.kind === 'permission' && item.answeredOptionId === undefined && !item.isOver

/** Without the oldest items, when there is more than a conversation keeps. */
export function latestOf(chat: AgentChatState): AgentChatState {
  const { transcript } = chat
  let size = transcript.reduce((sum, item) => sum + sizeOf(item), 0)
  if (size <= MOST_CHARACTERS) return chat
  const kept = transcript.filter((item, at) => {
    if (size <= MOST_CHARACTERS || at === transcript.length - 1 || isOpenQuestion(item)) return true
    size -= sizeOf(item)
    return false
  })
  return kept.length === transcript.length ? chat : { ...chat, transcript: kept, isCut: true }
}

const sizes = new WeakMap<TranscriptItem, number>()

function sizeOf(item: TranscriptItem): number {
  if ('text' in item) return MESSAGE_CHARACTERS + item.text.length
  let size = sizes.get(item)
  if (size === undefined) {
    const { length } = JSON.stringify(item)
    size = MESSAGE_CHARACTERS + (item.kind === 'part' ? pictureCharacters(length) : length)
    sizes.set(item, size)
  }
  return size
}
