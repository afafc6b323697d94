import { Subscribers } from '../base/subscribers.ts'

/** Whoever has not touched a line for so long has left it: it holds up the agent no longer. */
const LEFT_MS = 5 * 60_000

/** What arrives from a terminal: a paste, a key or a report that writes nothing, text, or another key. */
const INPUT =
  /\x1b\[200~([^]*?)(?:\x1b\[201~|$)|\x1b(?:\[[0-?]*[ -/]*[@-~]|[\]P][^\x07\x1b]*(?:\x07|\x1b\\)|O?[^])|[^\x00-\x1f\x7f]+|[^]/gu
/** Return sends a line; Ctrl+C and Ctrl+U clear it. */
const ENDS = ['\r', '\x03', '\x15']
const BACKSPACE = '\x7f'
/** Ctrl+W, and Backspace with Alt. */
const WORD_BACKSPACES = ['\x17', '\x1b\x7f']
const BEFORE_LAST_WORD = /^[^]*[^\p{L}\p{N}](?=[\p{L}\p{N}])/u

/** What operators have typed to agents and not sent. Whatever was typed after it would become a part of it. */
export function createUnsentLines() {
  const subscribers = new Subscribers<string>('[unsent-lines] listener failed:')
  const lines = new Map<string, { readonly text: string; readonly timer: NodeJS.Timeout }>()

  const forget = (bindingId: string): void => {
    clearTimeout(lines.get(bindingId)?.timer)
    if (lines.delete(bindingId)) subscribers.tell(bindingId)
  }
  return {
    forget,
    /** Called when one was sent, cleared or left. */
    onGone: (listener: (bindingId: string) => void) => subscribers.add(listener),
    isAt: (bindingId: string): boolean => lines.has(bindingId),
    onInput(bindingId: string, input: string): void {
      const line = lines.get(bindingId)
      const text = lineAfter(line?.text ?? '', input)
      // A terminal also reports by itself: that it is looked at, or where the pointer is.
      if (text === (line?.text ?? '')) return
      if (text === '') return forget(bindingId)
      clearTimeout(line?.timer)
      lines.set(bindingId, { text, timer: setTimeout(forget, LEFT_MS, bindingId).unref() })
    },
  }
}

export const unsentLines = createUnsentLines()

function lineAfter(line: string, typed: string): string {
  for (const [input, pasted] of typed.matchAll(INPUT)) {
    if (pasted !== undefined) line += pasted
    else if (ENDS.includes(input)) line = ''
    else if (input === BACKSPACE) line = line.replace(/[^]$/u, '')
    else if (WORD_BACKSPACES.includes(input)) line = BEFORE_LAST_WORD.exec(line)?.[0] ?? ''
    else if (input >= ' ') line += input
  }
  return line
}
