import { createStore } from 'zustand/vanilla'
import type { DevevHerdr } from '../../../shared/canvas/types.ts'
import type { AgentIdentity } from '../../../shared/ipc/records/chat.ts'
import { getOrlendApi } from '../../app/bridge.ts'

// What other parts of the page report of the things behind the nodes. They write it; the cards only read.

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

export interface HerdrFacts {
  readonly byNodeId: {
    readonly [nodeId: string]: { readonly agentStatus?: string; readonly connection?: string } | undefined
  }
  readonly actions?: HerdrActions
}

/** What the toolbar of a herdr node can do. */
export interface HerdrActions {
  readonly open: (nodeId: string, binding: DevevHerdr, title: string) => void
  readonly killPane: (nodeId: string, binding: DevevHerdr) => void
  readonly killTab: (nodeId: string, binding: DevevHerdr) => void
  readonly recreatePane: (nodeId: string, binding: DevevHerdr) => void
}

export const herdrFacts$ = createStore<HerdrFacts>()(() => ({ byNodeId: {} }))

/** The node whose tasks, requests or artifacts are to open. Its card opens them and empties this. */
export const workDetailOpen$ = createStore<{ readonly nodeId: string }>()(() => ({ nodeId: '' }))

export const openWorkDetail = (nodeId: string): void => workDetailOpen$.setState({ nodeId })

/** One question for each key and page life; a failure counts as "none". */
function askedOnce<Answer>(ask: (key: string) => Promise<Answer | null> | undefined) {
  const answers = new Map<string, Promise<Answer | null>>()
  return (key: string): Promise<Answer | null> => {
    const known = answers.get(key) ?? (ask(key) ?? Promise.resolve(null)).catch(() => null)
    answers.set(key, known)
    return known
  }
}

/** A data URI. */
export const getAgentAvatar = askedOnce<string>((key) => getOrlendApi()?.agentAvatar?.(key))
export const getAgentIdentity = askedOnce<AgentIdentity>((key) => getOrlendApi()?.agentIdentity?.(key))
