/** Whoever has not touched a line for so long has left it: it holds up the agent no longer. */
const LEFT_MS = 5 * 60_000

/** What arrives from a terminal: a paste, a key or a report that writes nothing, or one character. */
const INPUT =
  /\x1b\[200~([^]*?)(?:\x1b\[201~|$)|\x1b(?:\[[0-?]*[ -/]*[@-~]|[\]P][^\x07\x1b]*(?:\x07|\x1b\\)|O?[^])|[^]/gu
/** Return sends a line; Ctrl+C and Ctrl+U clear it. */
const ENDS = ['\r', '\x03', '\x15']
const BACKSPACE = '\x7f'

/** What operators have typed to agents and not sent. Whatever was typed after it would become a part of it. */
export function createUnsentLines(onGone: (bindingId: string) => void) {
  const lines = new Map<string, { readonly length: number; readonly timer: NodeJS.Timeout }>()

  const forget = (bindingId: string): void => {
    clearTimeout(lines.get(bindingId)?.timer)
    if (lines.delete(bindingId)) onGone(bindingId)
  }
  return {
    forget,
    isAt: (bindingId: string): boolean => lines.has(bindingId),
    onInput(bindingId: string, text: string): void {
      const line = lines.get(bindingId)
      const length = lengthAfter(line?.length ?? 0, text)
      if (length === 0) return forget(bindingId)
      clearTimeout(line?.timer)
      lines.set(bindingId, { length, timer: setTimeout(forget, LEFT_MS, bindingId).unref() })
    },
  }
}

function lengthAfter(length: number, text: string): number {
  for (const [input, pasted] of text.matchAll(INPUT)) {
    if (pasted !== undefined) length += pasted.length
    else if (ENDS.includes(input)) length = 0
    else if (input === BACKSPACE) length = Math.max(0, length - 1)
    else if (input >= ' ') length++
  }
  return length
}
