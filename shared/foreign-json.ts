/** Twice as deep as any value that we keep. */
const MOST_LEVELS = 512
/** With more of them the blanks before each line would make hundreds of megabytes of one. */
const MOST_INDENTED = 16

/**
 * For what somebody else has written. The system's parser takes a second for each megabyte of opening brackets, and
 * nothing else happens meanwhile.
 */
export function parseForeignJson(text: string): unknown {
  if (isDeeperThan(MOST_LEVELS, text)) throw new SyntaxError('it is nested too deeply')
  return JSON.parse(text)
}

/** For people. */
export function readableJson(value: unknown): string {
  const text = JSON.stringify(value)
  return isDeeperThan(MOST_INDENTED, text) ? text : JSON.stringify(value, null, 2)
}

function isDeeperThan(levels: number, text: string): boolean {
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
        if (!isInText && ++level > levels) return true
        break
      case 0x5d: // ]
      case 0x7d: // }
        if (!isInText) level--
    }
  }
  return false
}
