/** What a terminal tells its program by itself: its focus, its mouse, and answers to what the program has asked it. */
const REPORT = /\x1b(?:\[(?:[IO]|M[^]{3}|[<>?]?[\d;]+\$?[MRcmnty]|\?\d+u)|[\]P_][^\x07\x1b]*(?:\x07|\x1b\\))/g
/** One whose end has not come yet. */
const CUT_REPORT = /\x1b(?:\[(?:M[^]{0,2}|[<>?]?[\d;]*\$?)|[\]P_][^\x07\x1b]*\x1b?)?$/
/** The end comes right behind. */
const END_MS = 100

type Listener = (bindingId: string, text: string) => void

/**
 * Tells what an operator types from what his terminal says by itself. An Escape may be the beginning of either, and counts
 * as his when nothing has followed.
 */
export function typedInput(onTyped: Listener): Listener {
  const cut = new Map<string, { readonly text: string; readonly timer: NodeJS.Timeout }>()
  return (bindingId, piece) => {
    const before = cut.get(bindingId)
    const text = `${before?.text ?? ''}${piece}`.replace(REPORT, '')
    const [rest = ''] = CUT_REPORT.exec(text) ?? []
    // Reports without end put off no Escape.
    if (rest !== before?.text) {
      clearTimeout(before?.timer)
      cut.delete(bindingId)
      const end = () => {
        cut.delete(bindingId)
        onTyped(bindingId, rest)
      }
      if (rest) cut.set(bindingId, { text: rest, timer: setTimeout(end, END_MS).unref() })
    }
    const typed = text.slice(0, text.length - rest.length)
    if (typed) onTyped(bindingId, typed)
  }
}
