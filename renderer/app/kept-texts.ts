import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'

type Texts = { readonly [about: string]: string | undefined }

/** Texts that nobody comes back to must not fill the store. */
const MOST_KEPT = 200

/** Short texts that outlast the page, whose process may die, and the application; by what they are about. */
export function keptTexts(name: string) {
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
    textOf: (about: string) => texts$.getState()[about],
    set,
    /** Nothing as long as nobody has typed anything. */
    useText: (about: string) =>
      [useStore(texts$, (texts) => texts[about]), (text?: string) => set(about, text)] as const,
    /** Puts back what could not be sent, before whatever was typed since. */
    putBack: (about: string, text: string) =>
      set(about, [text, texts$.getState()[about]].filter(Boolean).join('\n\n')),
  }
}
