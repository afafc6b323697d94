import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'

const KEPT = 'chat drafts'

/** What was typed to an agent and not sent, by agent key. It outlasts the view, the session and the page. */
const drafts$ = createStore<{ readonly [agentKey: string]: string | undefined }>()(() =>
  JSON.parse(globalThis.localStorage?.getItem(KEPT) ?? '{}'),
)

drafts$.subscribe((drafts) => {
  try {
    globalThis.localStorage?.setItem(KEPT, JSON.stringify(drafts))
  } catch {
    // Too large to be kept: it stays as long as the page does.
  }
})

export const useDraft = (agentKey: string): string => useStore(drafts$, (drafts) => drafts[agentKey] ?? '')

export const setDraft = (agentKey: string, text: string): void => drafts$.setState({ [agentKey]: text })

/** Puts back what was not sent, before whatever was typed since. */
export function returnToDraft(agentKey: string, text: string): void {
  const typed = drafts$.getState()[agentKey]
  setDraft(agentKey, typed ? `${text}\n\n${typed}` : text)
}
