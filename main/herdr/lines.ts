import { ByteLines } from '../base/byte-lines.ts'

const MAX_OPEN_BYTES = 8 * 1024 * 1024

/**
 * Hands on every line that is complete and says something. One that is still open may grow to the limit; complete ones
 * may be of any length.
 */
export function makeLineFeed(
  onLine: (line: string) => void,
  onOverflow: () => void,
): (chunk: Buffer) => void {
  let lines = new ByteLines()
  return (chunk) => {
    for (const bytes of lines.take(chunk)) {
      const line = bytes.toString().trim()
      if (line !== '') onLine(line)
    }
    if (lines.openBytes <= MAX_OPEN_BYTES) return
    lines = new ByteLines()
    onOverflow()
  }
}
