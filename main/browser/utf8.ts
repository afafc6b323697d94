export const utf8ByteLength = (text: string): number => Buffer.byteLength(text)

export const isUtf8WithinLimit = (text: string, limit: number): boolean =>
  Number.isInteger(limit) && limit >= 0 && utf8ByteLength(text) <= limit

/** The text, or as many of its first characters as fit. No character is cut in two. */
export function clampUtf8Bytes(text: string, maxBytes: number): string {
  if (!Number.isInteger(maxBytes) || maxBytes <= 0) return ''
  if (utf8ByteLength(text) <= maxBytes) return text
  let bytes = 0
  let end = 0
  for (const character of text) {
    bytes += utf8ByteLength(character)
    if (bytes > maxBytes) break
    end += character.length
  }
  return text.slice(0, end)
}
