import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'

type Drafts = { readonly [about: string]: string | undefined }

const NAME = 'drafts'
/** Drafts that nobody comes back to must not fill the store. */
const MOST_KEPT = 200

/**
 * By what they are about. What was typed and not sent outlasts its panel, since one may have to look something up
 * first, and the page, whose process may die.
 */
const drafts$ = createStore<Drafts>()(() => JSON.parse(localStorage.getItem(NAME) ?? '{}'))

drafts$.subscribe((drafts) => {
  const typed = Object.entries(drafts).filter(([, text]) => text)
  try {
    localStorage.setItem(NAME, JSON.stringify(Object.fromEntries(typed.slice(-MOST_KEPT))))
  } catch {
    // Too long for the store: it lasts as long as the page.
  }
})

/** Nothing as long as nobody has typed anything. */
export function useDraft(about: string): [string | undefined, (text: string | undefined) => void] {
  const draft = useStore(drafts$, (drafts) => drafts[about])
  return [draft, (text) => drafts$.setState({ [about]: text })]
}
