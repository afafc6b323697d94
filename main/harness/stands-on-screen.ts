/** What follows tells no prompt from another. */
const MOST_WORDS = 30

/** Whether a text stands on a screen. Its tool breaks the lines as it likes, and may put the time behind one. */
export function standsOnScreen(screen: string, text: string): boolean {
  const shown = screen.replace(/[^\p{L}\p{N}]/gu, '')
  const words = text.match(/[\p{L}\p{N}]+/gu) ?? []
  let at = 0
  return words.slice(0, MOST_WORDS).every((word) => {
    const found = shown.indexOf(word, at)
    at = found + word.length
    return found >= 0
  })
}
