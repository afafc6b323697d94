/*
 * Draws one agent's activity mark inline, and redraws only when the selected chat entry changes,
 * not for others.
 */
import { useStore } from 'zustand'
import { ActivityMarkFromSpec } from '../ui/marks/activity-mark.tsx'
import { chatActivityOf, chatCoarse$ } from './chat-coarse.ts'

export function AgentActivityMark({ agentKey }: { agentKey: string }) {
  const chat = useStore(chatCoarse$, (chats) => chats[agentKey])
  return <ActivityMarkFromSpec size="inline" spec={chatActivityOf(chat)} />
}
