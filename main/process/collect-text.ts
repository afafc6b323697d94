import type { Readable } from 'node:stream'
import { StringDecoder } from 'node:string_decoder'

export interface CollectedText {
  readonly text: () => string
  /** Reads no further and lets go of the stream. */
  readonly stop: () => void
}

/** Gathers what a child prints. The piece that goes beyond the limit is dropped, and nothing is kept after it. */
export function collectText(stream: Readable, limitBytes: number, onOverflow = () => {}): CollectedText {
  const decoder = new StringDecoder('utf8')
  let text = ''
  let bytes = 0
  const collect = (piece: Buffer) => {
    if (bytes > limitBytes) return
    bytes += piece.length
    if (bytes > limitBytes) onOverflow()
    else text += decoder.write(piece)
  }
  stream.on('data', collect)
  stream.once('end', () => (text += decoder.end()))
  return {
    text: () => text,
    stop: () => {
      stream.off('data', collect)
      stream.destroy()
    },
  }
}
