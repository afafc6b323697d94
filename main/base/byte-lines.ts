const LINE_FEED = 0x0a

/** Cuts the bytes that arrive over a socket into lines. A long one that comes in pieces is put together once. */
export class ByteLines {
  readonly #maxPendingBytes: number
  #pieces: Buffer[] = []
  #pendingBytes = 0

  constructor(maxPendingBytes: number) {
    this.#maxPendingBytes = maxPendingBytes
  }

  /** The lines that are complete now, without their line feeds; nothing when too much has piled up. */
  take(chunk: Buffer): readonly Buffer[] | undefined {
    if (this.#pendingBytes + chunk.length > this.#maxPendingBytes) return undefined
    const lines: Buffer[] = []
    let start = 0
    for (let end = chunk.indexOf(LINE_FEED); end !== -1; end = chunk.indexOf(LINE_FEED, start)) {
      lines.push(Buffer.concat([...this.#pieces, chunk.subarray(start, end)]))
      this.#pieces = []
      this.#pendingBytes = 0
      start = end + 1
    }
    if (start < chunk.length) this.#pieces.push(chunk.subarray(start))
    this.#pendingBytes += chunk.length - start
    return lines
  }
}
