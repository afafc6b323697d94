import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'

type Texts = { readonly [about: string]: string | undefined }

/** Texts that nobody comes back to must not fill the store. */
const MOST_KEPT = 200

/**
 * What was typed and not sent, by what it is about. It outlasts its field, since one may have to look something up
 * first, and the page, whose process may die.
 */
function unsentTexts(name: string) {
  const texts$ = createStore<Texts>()(() => JSON.parse(globalThis.localStorage?.getItem(name) ?? '{}'))
  const set = (about: string, text: string | undefined) => {
    const { [about]: _before, ...others } = texts$.getState()
    const texts = text !== undefined ? { ...others, [about]: text } : others
    texts$.setState(texts, true)
    try {
      const newest = Object.entries(texts)
        .filter(([, typed]) => typed)
        .slice(-MOST_KEPT)
      globalThis.localStorage?.setItem(name, JSON.stringify(Object.fromEntries(newest)))
    } catch {
      // Too long for the store: it lasts as long as the page.
    }
  }
  return {
    /** Nothing as long as nobody has typed anything. */
    useText: (about: string) =>
      [useStore(texts$, (texts) => texts[about]), (text?: string) => set(about, text)] as const,
    /** Puts back what could not be sent, before whatever was typed since. */
    putBack: (about: string, text: string) =>
      set(about, [text, texts$.getState()[about]].filter(Boolean).join('\n\n')),
  }
}

/** About tasks and requests. */
export const unsentWork = unsentTexts('drafts')
/** What stands in the form of a machine, by its id. */
export const unsentMachine = unsentTexts('machine drafts')
/** To an agent, by its key. */
export const unsentChat = unsentTexts('chat drafts')
