/** Cuts text into lines. Its limit is one of characters, as the two sides have agreed, and not of bytes. */
export class LineReader {
  readonly #limit: number
  #rest = ''

  constructor(limit: number) {
    this.#limit = limit
  }

  /** The lines that are complete now, without the empty ones; nothing when too much has piled up. */
  take(text: string): readonly string[] | undefined {
    const pending = this.#rest + text
    if (pending.length > this.#limit) return undefined
    if (!text.includes('\n')) {
      this.#rest = pending
      return []
    }
    const lines = pending.split('\n')
    this.#rest = lines.pop()!
    return lines.map((line) => line.trim()).filter((line) => line !== '')
  }
}
