/*
 * Boils an agent's chat down to a few fields and turns them into what cards show. The store holds
 * one record per agent key; chat-state.ts writes it and skips the write when no field differs, so
 * subscribers do not wake for every word. A clue goes from the record through chatActivityOf,
 * whose tone is then mapped to a harness state. The feed does this for a node once it has found
 * the node's agent key.
 */
import { createStore } from 'zustand/vanilla'
import { nodeKind } from '../../shared/canvas/kinds.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import { withFlags } from '../cards/occupancy.ts'
import type { OccupancyClue, OccupancyHarnessState } from '../cards/occupancy.ts'
import type { ActivityFeed } from '../cards/occupancy-sources.ts'
import { chatActivity } from '../ui/marks/activity.ts'
import type { ActivitySpec, ActivityTone } from '../ui/marks/activity.ts'

/** An agent's chat session, as far as those who do not show the chat care. */
export interface ChatCoarse {
  readonly status: 'idle' | 'connecting' | 'live' | 'closed' | 'error'
  /** A permission that waits for the operator. */
  readonly pendingPermissionId?: string
  readonly turnBusy: boolean
  readonly hasBusyTools: boolean
}

export type ChatCoarseByKey = { readonly [agentKey: string]: ChatCoarse | undefined }

/** Agents that never had a chat are missing. */
export const chatCoarse$ = createStore<ChatCoarseByKey>()(() => ({}))

const TONE_HARNESS: { readonly [Tone in ActivityTone]: OccupancyHarnessState } = {
  crimson: 'blocked',
  amber: 'attention',
  cyan: 'working',
  green: 'idle',
  steel: 'idle',
}

/**
 * The record knows just whether some tool is busy, so one made-up tool in progress stands for them
 * all.
 */
export function chatActivityOf(chat: ChatCoarse | undefined): ActivitySpec {
  return chatActivity({
    status: chat?.status ?? 'idle',
    pendingPermission: Boolean(chat?.pendingPermissionId),
    tools: chat?.hasBusyTools ? [{ status: 'in_progress' }] : [],
    sending: chat?.turnBusy ?? false,
  })
}

/**
 * The status plays no part: a chat in error whose turn still runs is at work.
 */
export function isAtWork(agentKey: string): boolean {
  const chat = chatCoarse$.getState()[agentKey]
  return chat !== undefined && (chat.turnBusy || chat.hasBusyTools || chat.pendingPermissionId !== undefined)
}

export function clueFromChatCoarse(chat: ChatCoarse): OccupancyClue {
  // A running turn counts as an occupant even after an error; a busy tool alone does not.
  return {
    hasOccupant: chat.status === 'live' || chat.status === 'connecting' || chat.turnBusy,
    activity: { harness: TONE_HARNESS[chatActivityOf(chat).tone] },
  }
}

/**
 * An empty name gives undefined too, so it is never used as a key.
 */
export const agentKeyOf = (node: CanvasNode): string | undefined =>
  nodeKind(node) === 'agent' ? node.devev?.entity?.name || undefined : undefined

/** Clues for a whole document at one moment. They never tell when an occupant was last seen. */
export function chatActivityFeed(doc: CanvasDoc, chats: ChatCoarseByKey): ActivityFeed {
  const nodes = new Map(doc.nodes.map((node) => [node.id, node]))
  return {
    clueFor: (nodeId) => {
      const node = nodes.get(nodeId)
      const key = node && agentKeyOf(node)
      const chat = key ? chats[key] : undefined
      // A node without a chat still passes through here, since its flags alone can make a clue.
      return withFlags(chat && clueFromChatCoarse(chat), node?.devev?.flags)
    },
  }
}
