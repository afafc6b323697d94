// What an agent's tool was given or gave, as a text to read.

/** Nobody reads more, and the page would stand still over it. */
const LONGEST = 50_000
const ROOM_FOR_NOTE = 50

/** The text with a note of what is left out. What was cut before stays as it is. */
export function beginningOf(text: string): string {
  if (text.length <= LONGEST) return text
  const shown = text.slice(0, LONGEST - ROOM_FOR_NOTE)
  return `${shown}\n⋯ ${(text.length - shown.length).toLocaleString()} more characters`
}

/** Messages hold their text, and tools hold blocks that hold theirs in a content of their own. */
export function contentText(content: unknown, between = ''): string | undefined {
  if (typeof content === 'string') return content
  if (typeof content !== 'object' || content === null) return undefined
  if (Array.isArray(content)) {
    const texts = content.map((block) => contentText(block, between)).filter((text) => text !== undefined)
    return texts.length > 0 ? texts.join(between) : undefined
  }
  const { text, content: inner } = content as { readonly [name: string]: unknown }
  return typeof text === 'string' ? text : contentText(inner, between)
}
