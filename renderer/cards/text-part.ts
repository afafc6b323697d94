/** A text of this length is always drawn at once. */
const SHORT_CHARS = 2000
/** Of each key, when the whole text is laid out anew for it. */
const SLOW_MS = 40

/** A stretch of a text that a text field shows and changes without a pause. */
export interface TextPart {
  readonly from: number
  readonly to: number
}

export const isQuickToEdit = (text: string): boolean => partAfter(text, 0).to === text.length

export function partAfter(text: string, from: number): TextPart {
  const length = quickLength(text.length - from, (size) => text.slice(from, from + size))
  const to = from + length
  if (to === text.length) return { from, to }
  const lineEnd = text.lastIndexOf('\n', to - 1) + 1
  return { from, to: lineEnd > from + length / 2 ? lineEnd : wholeCharacter(text, to) }
}

export function partBefore(text: string, to: number): TextPart {
  const length = quickLength(to, (size) => text.slice(to - size, to))
  const from = to - length
  if (from === 0) return { from, to }
  const lineStart = text.indexOf('\n', from) + 1
  return { from: lineStart > 0 && lineStart < to - length / 2 ? lineStart : wholeCharacter(text, from), to }
}

/** Not between the two halves of one. */
const wholeCharacter = (text: string, at: number): number =>
  text.codePointAt(at - 1)! > 0xffff ? at - 1 : at

/**
 * One text takes a thousand times as long as another of the same length, and no rule tells which: a field out of sight
 * gets more and more of it, until the clock says enough.
 */
function quickLength(most: number, part: (size: number) => string): number {
  if (most <= SHORT_CHARS) return most
  const field = document.createElement('textarea')
  field.style.cssText = 'position: fixed; visibility: hidden; width: 800px; font-family: var(--mono)'
  document.body.append(field)
  const timeFor = (text: string) => {
    field.value = ''
    void field.scrollHeight
    const start = performance.now()
    field.value = text
    void field.scrollHeight
    return performance.now() - start
  }
  const isQuick = (size: number) => {
    // Marks at the beginning would be free: they cost as much as they do on a letter.
    const text = `a${part(size)}`
    // A single pause may have another cause.
    return timeFor(text) < SLOW_MS || timeFor(text) < SLOW_MS
  }
  let size = SHORT_CHARS
  while (size < most && isQuick(Math.min(most, 2 * size))) size = Math.min(most, 2 * size)
  field.remove()
  return size
}
