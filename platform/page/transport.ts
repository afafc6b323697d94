/**
 * One end of the line between a page and the main process. Its slow way always works; the fast one comes later
 * and may break. Every part has a number, so it arrives once and in its order, whichever way it took.
 *
 * The page's side runs this very function from its source text, so it may use nothing from outside itself.
 */
export function createTransport(sendSlowly: (text: string) => void, receive: (part: string) => void) {
  const CONFIRMED_TOGETHER = 16
  const CONFIRMATION = 0
  let sendFast: ((text: string) => void) | undefined
  let lastSent = 0
  let lastReceived = 0
  /** What the fast way took last. If it breaks, nobody knows how much of that arrived. */
  const unconfirmed: string[] = []
  const early = new Map<number, string>()

  return {
    send(part: string): void {
      const text = `${++lastSent} ${part}`
      if (!sendFast) return sendSlowly(text)
      unconfirmed.push(text)
      sendFast(text)
    },
    arrive(text: string): void {
      const border = text.indexOf(' ')
      const number = Number(text.slice(0, border))
      const part = text.slice(border + 1)
      if (number === CONFIRMATION) {
        unconfirmed.splice(0, unconfirmed.length - (lastSent - Number(part)))
        return
      }
      if (number <= lastReceived) return
      early.set(number, part)
      for (let next = early.get(lastReceived + 1); next !== undefined; next = early.get(lastReceived + 1)) {
        early.delete(++lastReceived)
        if (lastReceived % CONFIRMED_TOGETHER === 0) sendFast?.(`${CONFIRMATION} ${lastReceived}`)
        receive(next)
      }
    },
    /** From now on everything goes this way; without one, the slow way. */
    useFast(send?: (text: string) => void): void {
      sendFast = send
      for (const text of unconfirmed.splice(0)) sendSlowly(text)
    },
  }
}

export type Transport = ReturnType<typeof createTransport>
