/*
 * Works out who sits behind a node from three sources: a terminal's seat, the agent's coarse chat
 * state and the flags on the node. Each source is turned into a clue, and deriveOccupancy reduces
 * a clue and the current time to one state. Clues can be had in two ways: chatActivityFeed answers
 * for a given document from chats and flags alone, while the hook follows the stores for one node
 * and looks at the seat as well.
 */
import { useMemo } from 'react'
import { useStore } from 'zustand'
import { kindOf } from '../../../shared/canvas/kinds.ts'
import type { CanvasDoc, CanvasNode, DevevFlag } from '../../../shared/canvas/types.ts'
import { agentSeat$, clueFromAgentSeat } from '../../app/agent-seats.ts'
import { resolveTerminalBinding } from '../../app/terminals.ts'
import { chatActivity } from '../../ui/marks/activity.ts'
import type { ActivitySpec, ActivityTone } from '../../ui/marks/activity.ts'
import { chatCoarse$ } from './live-facts.ts'
import type { ChatCoarse, ChatCoarseByKey } from './live-facts.ts'

/** Whether somebody sits behind a node, and what they do. */
export type Occupancy =
  | 'empty'
  | 'idle'
  | 'working'
  | 'attention'
  | 'activity_blocked'
  | 'stalled'
  | 'parked'
  | 'gone'

export type OccupancyHarnessState = 'idle' | 'working' | 'blocked' | 'attention' | 'unknown'

/** What one source knows of an occupant. */
export interface OccupancyClue {
  /**
   * Decides first: without an occupant, deriveOccupancy looks at neither activity nor flags.
   */
  readonly hasOccupant: boolean
  readonly activity?: { readonly harness?: OccupancyHarnessState }
  readonly lastSeenAtMs?: number
  readonly flags?: { readonly parked: boolean; readonly attention: boolean }
}

export const DEFAULT_STALL_AFTER_MS = 24 * 60 * 60 * 1000

/**
 * The order of the checks is the ranking: parked hides all else about an occupant, a block
 * outranks a call for attention, and both outrank silence. Even a working occupant turns stalled
 * once it was last seen too long ago.
 */
export function deriveOccupancy({
  hasOccupant,
  activity,
  lastSeenAtMs,
  nowMs,
  stallAfterMs = DEFAULT_STALL_AFTER_MS,
  flags,
}: OccupancyClue & { readonly nowMs: number; readonly stallAfterMs?: number }): Occupancy {
  const harness = activity?.harness
  // A time of last sight proves that somebody was there, hence gone instead of empty.
  if (!hasOccupant) return lastSeenAtMs === undefined ? 'empty' : 'gone'
  if (flags?.parked) return 'parked'
  if (harness === 'blocked') return 'activity_blocked'
  if (flags?.attention || harness === 'attention') return 'attention'
  // Strictly more than the limit: last seen exactly 86,400,000 ms ago is not yet stalled by
  // default. Without a time nothing can stall.
  if (lastSeenAtMs !== undefined && nowMs - lastSeenAtMs > stallAfterMs) return 'stalled'
  return harness === 'working' ? 'working' : 'idle'
}

/**
 * The mapped type asks for an entry for each tone, so a tone added to ActivityTone fails the type
 * check until it is placed here.
 */
const TONE_HARNESS: { readonly [Tone in ActivityTone]: OccupancyHarnessState } = {
  crimson: 'blocked',
  amber: 'attention',
  cyan: 'working',
  green: 'idle',
  steel: 'idle',
}

/**
 * The coarse state only tells whether tools are busy, so a single running entry stands in for
 * however many there are. No chat at all reads as an idle one.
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
 * A running turn counts as an occupant even if the status is closed or error.
 */
export function clueFromChatCoarse(chat: ChatCoarse): OccupancyClue {
  return {
    hasOccupant: chat.status === 'live' || chat.status === 'connecting' || chat.turnBusy,
    activity: { harness: TONE_HARNESS[chatActivityOf(chat).tone] },
  }
}

export function flagsFromDevev(flags: readonly DevevFlag[] | undefined): OccupancyClue['flags'] {
  if (!flags?.length) return undefined
  return { parked: flags.includes('parked'), attention: flags.includes('attention') }
}

/**
 * Flags alone still make a clue, but one without an occupant, which deriveOccupancy reads as
 * empty. The base is spread over that default, and the node's flags replace the base's only if
 * there are some.
 */
function withFlags(
  base: OccupancyClue | undefined,
  flags: readonly DevevFlag[] | undefined,
): OccupancyClue | undefined {
  const marked = flagsFromDevev(flags)
  if (!base && !marked) return undefined
  return { hasOccupant: false, ...base, ...(marked && { flags: marked }) }
}

const agentKeyOf = (node: CanvasNode): string | undefined =>
  kindOf(node) === 'agent' ? node.devev?.entity?.name || undefined : undefined

/** Clues for a whole document at one moment. They never tell when an occupant was last seen. */
export function chatActivityFeed(doc: CanvasDoc, chats: ChatCoarseByKey) {
  const nodes = new Map(doc.nodes.map((node) => [node.id, node]))
  return {
    clueFor: (nodeId: string): OccupancyClue | undefined => {
      const node = nodes.get(nodeId)
      const key = node && agentKeyOf(node)
      const chat = key ? chats[key] : undefined
      return withFlags(chat && clueFromChatCoarse(chat), node?.devev?.flags)
    },
  }
}

/** A terminal's seat knows better than a chat. */
export function useNodeOccupancyClue(node: CanvasNode): OccupancyClue | undefined {
  const agentKey = agentKeyOf(node)
  const bindingId = useNativeBindingId(node)
  const chat = useStore(chatCoarse$, (chats) => (agentKey ? chats[agentKey] : undefined))
  const seat = useStore(agentSeat$, ({ byBindingId }) => (bindingId ? byBindingId[bindingId] : undefined))
  const flags = node.devev?.flags
  // The two clues are not mixed: a chat counts only when the seat gives none. The memo hands out
  // the same object until the chat, the seat or the flags change.
  return useMemo(
    () => withFlags(clueFromAgentSeat(seat) ?? (chat && clueFromChatCoarse(chat)), flags),
    [chat, seat, flags],
  )
}

function useNativeBindingId(node: CanvasNode): string | undefined {
  return useMemo(() => {
    const binding = resolveTerminalBinding(node)
    return binding?.kind === 'native' ? binding.bindingId : undefined
  }, [node])
}
