const LINE_FEED = 0x0a

/** Cuts the bytes that arrive over a socket into lines. A long one that comes in pieces is put together once. */
export class ByteLines {
  #pieces: Buffer[] = []
  #openBytes = 0

  /** How much there is of the line that has not ended. Only the caller knows how much is too much. */
  get openBytes(): number {
    return this.#openBytes
  }

  /** The lines that are complete now, without their line feeds. */
  take(chunk: Buffer): readonly Buffer[] {
    const lines: Buffer[] = []
    let start = 0
    for (let end = chunk.indexOf(LINE_FEED); end !== -1; end = chunk.indexOf(LINE_FEED, start)) {
      lines.push(Buffer.concat([...this.#pieces, chunk.subarray(start, end)]))
      this.#pieces = []
      this.#openBytes = 0
      start = end + 1
    }
    if (start < chunk.length) this.#pieces.push(chunk.subarray(start))
    this.#openBytes += chunk.length - start
    return lines
  }
}
