import type { Writable } from 'node:stream'

const MAX_CHUNK_LENGTH = 256 * 1024

/**
 * Writes commands in the order in which they are given. A short one goes out at once unless something still waits; a
 * long one goes piece by piece, as fast as the reader takes it.
 */
export function makeControlWriter(stdin: Writable, isLive: () => boolean): (payload: string) => void {
  let last: Promise<void> | undefined
  return (payload) => {
    if (!last && payload.length <= MAX_CHUNK_LENGTH) {
      stdin.write(payload)
      return
    }
    const turn = Promise.resolve(last)
      .then(() => (isLive() ? writeChunked(stdin, payload) : undefined))
      .finally(() => {
        if (last === turn) last = undefined
      })
    last = turn
  }
}

async function writeChunked(stdin: Writable, payload: string): Promise<void> {
  let start = 0
  while (start < payload.length && stdin.writable) {
    const end = chunkSliceEnd(payload, start)
    const slice = payload.slice(start, end)
    // What goes wrong is told by the stream itself.
    await new Promise<unknown>((resolve) => void stdin.write(slice, resolve))
    start = end
  }
}

/** Never between the two halves of a character. */
export function chunkSliceEnd(payload: string, start: number): number {
  const end = Math.min(payload.length, start + MAX_CHUNK_LENGTH)
  const isHalf = end < payload.length && (payload.charCodeAt(end - 1) & 0xfc00) === 0xd800
  return isHalf ? end - 1 : end
}
