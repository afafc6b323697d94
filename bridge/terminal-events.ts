import type { BridgeContext } from '../shared/ipc/bridge-context.ts'
import { IPC_CHANNELS } from '../shared/ipc/channels.ts'
import type { TerminalEvent } from '../shared/ipc/records/terminal.ts'

/**
 * May answer output with a promise, to have what follows wait until it settles, or with `false`: then it gets no more
 * output. Every listener costs a copy of all that it gets.
 */
type TerminalListener = (event: TerminalEvent) => unknown

interface Entry {
  readonly listener: TerminalListener
  wantsOutput: boolean
}

/** The main process sends no more output than the page can take, and hears here what it has taken. */
export function passOnTerminalEvents({ on, send }: Pick<BridgeContext, 'on' | 'send'>) {
  const listeners = new Set<Entry>()

  on(IPC_CHANNELS.terminalEvent, async (payload) => {
    const event = payload as TerminalEvent
    const isOutput = event.type === 'output'
    const interested = Array.from(listeners).filter(({ wantsOutput }) => wantsOutput || !isOutput)
    await Promise.allSettled(
      interested.map(async (entry) => {
        const answer = await entry.listener(event)
        if (isOutput && answer === false) entry.wantsOutput = false
      }),
    )
    if (!isOutput) return
    const { bindingId, epoch, seq } = event
    send(IPC_CHANNELS.terminalEvent, { bindingId, epoch, seq })
  })

  return {
    onTerminalEvent(listener: TerminalListener) {
      let entry: Entry | undefined = { listener, wantsOutput: true }
      listeners.add(entry)
      return () => {
        if (entry) listeners.delete(entry)
        // The page may keep this function for as long as it has to keep the listener, a whole terminal with it.
        entry = undefined
      }
    },
  }
}
