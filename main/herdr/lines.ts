import { StringDecoder } from 'node:string_decoder'

const DEFAULT_MAX_BUFFER_BYTES = 8 * 1024 * 1024

/**
 * Takes text or bytes as they come, and hands on every line that is complete. One that is still open may grow to the
 * limit; complete ones may be of any length.
 */
export function makeLineFeed(
  onLine: (line: string) => void,
  onOverflow: () => void,
  maxBufferBytes = DEFAULT_MAX_BUFFER_BYTES,
): (chunk: string | Buffer) => void {
  const decoder = new StringDecoder('utf8')
  let open = ''
  let openBytes = 0
  return (chunk) => {
    const text = typeof chunk === 'string' ? chunk : decoder.write(chunk)
    let start = 0
    for (let end = text.indexOf('\n'); end !== -1; end = text.indexOf('\n', start)) {
      const line = (open + text.slice(start, end)).trim()
      open = ''
      openBytes = 0
      start = end + 1
      if (line !== '') onLine(line)
    }
    const rest = text.slice(start)
    open += rest
    openBytes += Buffer.byteLength(rest)
    if (openBytes <= maxBufferBytes) return
    open = ''
    openBytes = 0
    onOverflow()
  }
}
