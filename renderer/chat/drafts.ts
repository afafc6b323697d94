import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'

/** What was typed to an agent and not sent, by agent key. It outlasts the view, and the agent's session. */
const drafts$ = createStore<{ readonly [agentKey: string]: string | undefined }>()(() => ({}))

export const useDraft = (agentKey: string): string => useStore(drafts$, (drafts) => drafts[agentKey] ?? '')

export const setDraft = (agentKey: string, text: string): void => drafts$.setState({ [agentKey]: text })

/** Puts back what was not sent, before whatever was typed since. */
export function returnToDraft(agentKey: string, text: string): void {
  const typed = drafts$.getState()[agentKey]
  setDraft(agentKey, typed ? `${text}\n\n${typed}` : text)
}
