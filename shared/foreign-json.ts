/** Twice as deep as any value that we keep. */
const MOST_LEVELS = 512

/**
 * For what somebody else has written. The system's parser takes a second for each megabyte of opening brackets, and
 * nothing else happens meanwhile.
 */
export function parseForeignJson(text: string): unknown {
  let level = 0
  let isInText = false
  for (let at = 0; at < text.length; at++) {
    switch (text.charCodeAt(at)) {
      case 0x22: // "
        isInText = !isInText
        break
      case 0x5c: // \
        at++
        break
      case 0x5b: // [
      case 0x7b: // {
        if (!isInText && ++level > MOST_LEVELS) throw new SyntaxError('it is nested too deeply')
        break
      case 0x5d: // ]
      case 0x7d: // }
        if (!isInText) level--
    }
  }
  return JSON.parse(text)
}
