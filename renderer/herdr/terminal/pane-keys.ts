import { isMac } from '../../ui/key-hint.ts'

type Key = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'isComposing'>

const NAMED: Readonly<Record<string, string>> = {
  Enter: '\r',
  Backspace: '\x7f',
  Tab: '\t',
  ArrowUp: '\x1b[A',
  ArrowDown: '\x1b[B',
  ArrowRight: '\x1b[C',
  ArrowLeft: '\x1b[D',
  Home: '\x1b[H',
  End: '\x1b[F',
  PageUp: '\x1b[5~',
  PageDown: '\x1b[6~',
  Delete: '\x1b[3~',
  Escape: '\x1b',
}

/** What a terminal gets for a key press; nothing for the keys that are not its own. */
export function keyEventToPty(event: Key, mac = isMac): string | undefined {
  const { key, ctrlKey, metaKey, altKey, isComposing } = event
  if (isComposing || metaKey) return undefined
  const sent = withoutAlt(event)
  // With Option a Mac's keys have further characters, such as the brackets of a German keyboard.
  const isOptionText = mac && !ctrlKey && key.length === 1
  return sent === undefined || !altKey || isOptionText ? sent : withAlt(sent)
}

function withoutAlt({ key, ctrlKey, shiftKey }: Key): string | undefined {
  if (key === 'Tab' && shiftKey) return '\x1b[Z'
  if (key.length !== 1) return NAMED[key]
  return ctrlKey ? controlCharacter(key) : key
}

/** An escape before the key. One that begins with an escape already has a place for what is held with it. */
const withAlt = (sent: string): string =>
  /^\x1b\[\d*.$/.test(sent)
    ? sent.replace(/(\d*)(.)$/, (_, code, end) => `${code || 1};3${end}`)
    : `\x1b${sent}`

/** The characters from “@” to “_”, capital letters among them, have a control character. */
function controlCharacter(key: string): string | undefined {
  const code = key.toUpperCase().charCodeAt(0)
  return code >= 64 && code <= 95 ? String.fromCharCode(code - 64) : undefined
}
