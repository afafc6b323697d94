import { type ChatEvent, LONGEST_MESSAGE } from '../../shared/ipc/records/chat.ts'

/** Of a page that is drawn sixty times a second. */
const PICTURE_MS = 16

interface Speech {
  readonly kind: string
  readonly pieces: string[]
  length: number
}

/**
 * A fast agent says a few letters at a time, and to tell the page of each takes much longer than to show it: what an
 * agent says within one picture goes out as one piece, unless that is very long. All else goes out at once, in its order.
 */
export function createEventFlow(tell: (event: ChatEvent) => void) {
  /** By agent key. */
  const spoken = new Map<string, Speech>()
  let timer: NodeJS.Timeout | undefined

  const flush = (agentKey: string) => {
    const said = spoken.get(agentKey)
    if (!said) return
    spoken.delete(agentKey)
    const content = { type: 'text', text: said.pieces.join('') }
    tell({ agentKey, kind: said.kind, payload: { sessionUpdate: said.kind, content } })
  }
  const flushAll = () => {
    timer = undefined
    for (const agentKey of spoken.keys()) flush(agentKey)
  }
  return {
    flush,
    tell(event: ChatEvent): void {
      flush(event.agentKey)
      tell(event)
    },
    say(agentKey: string, kind: string, text: string): void {
      if (spoken.get(agentKey)?.kind !== kind) {
        flush(agentKey)
        spoken.set(agentKey, { kind, pieces: [], length: 0 })
      }
      const said = spoken.get(agentKey)!
      said.pieces.push(text)
      said.length += text.length
      if (said.length >= LONGEST_MESSAGE) flush(agentKey)
      else timer ??= setTimeout(flushAll, PICTURE_MS).unref()
    },
  }
}
