import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'

/** By what they are about. What was typed and not sent outlasts its panel: one may have to look something up first. */
const drafts$ = createStore<{ readonly [about: string]: string | undefined }>()(() => ({}))

/** Nothing as long as nobody has typed anything. */
export function useDraft(about: string): [string | undefined, (text: string | undefined) => void] {
  const draft = useStore(drafts$, (drafts) => drafts[about])
  return [draft, (text) => drafts$.setState({ [about]: text })]
}
