/*
 * Joins the chats to the rest of the page through one object: how they start, what an agent's card
 * shows, how a chat surface is drawn, labelled and closed, and who answers for agents when nodes
 * are deleted. Facts and labels are hooks on the stores, so cards and surfaces follow each change
 * there.
 */
import { useStore } from 'zustand'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import { dock$ } from '../app/dock.ts'
import { later } from '../app/later.tsx'
import type { PageSubsystem } from '../app/subsystem.ts'
import { useCardTitle } from '../app/use-card-title.ts'
import { withoutKey } from '../app/without-key.ts'
import type { NodeFacts } from '../cards/card-contract.ts'
import { AgentActivityMark } from './agent-activity-mark.tsx'
import { followChats } from './chat-actions.ts'
import { agentKeyOf, chatCoarse$, clueFromChatCoarse, isAtWork } from './chat-coarse.ts'
import { chatAgentKeyOf, openChatSurface } from './chat-surfaces.ts'
import { beginAgentNodeDelete, finishAgentNodeDelete } from './node-delete.ts'

/** Conversations with agents. */
export const chats: PageSubsystem = {
  name: 'chats',
  start: followChats,
  nodes: {
    agent: {
      Mark: ({ node }) => <AgentActivityMark agentKey={agentKeyOf(node) ?? ''} />,
      openChat: openChatSurface,
    },
  },
  useFacts,
  surfaces: {
    chat: { Body: later(async () => (await import('./view/chat-surface.tsx')).ChatSurface), useLabel, close },
  },
  owners: { chat: { isAtWork, beginAgentNodeDelete, finishAgentNodeDelete } },
}

function useFacts(node: CanvasNode): NodeFacts | undefined {
  const key = chatAgentKeyOf(node)
  // The hook has to run without a key as well, since React needs the same hooks on each render.
  const chat = useStore(chatCoarse$, (known) => (key ? known[key] : undefined))
  return chat && { clue: clueFromChatCoarse(chat) }
}

function useLabel(id: string): string {
  // An id without an entry leaves an empty nodeId and no title, which ends in the fixed label.
  const { nodeId = '', title } = useStore(dock$, ({ chatById }) => chatById[id]) ?? {}
  return useCardTitle(nodeId) || title || 'ACP chat'
}

/**
 * Only the dock's entry goes; the state of the conversation is not touched here.
 */
function close(id: string): void {
  dock$.setState(({ chatById }) => ({ chatById: withoutKey(chatById, id) }))
}
