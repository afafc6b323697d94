import type { BridgeContext } from '../shared/ipc/bridge-context.ts'
import { IPC_CHANNELS } from '../shared/ipc/channels.ts'
import type { TerminalEvent } from '../shared/ipc/records/terminal.ts'

/** May answer with a promise, to have further output wait until it settles. */
type TerminalListener = (event: TerminalEvent) => unknown

/** The main process sends no more output than the page can take, and hears here what it has taken. */
export function passOnTerminalEvents({ on, send }: Pick<BridgeContext, 'on' | 'send'>) {
  const listeners = new Set<{ readonly listener: TerminalListener }>()

  on(IPC_CHANNELS.terminalEvent, async (payload) => {
    const event = payload as TerminalEvent
    await Promise.allSettled(Array.from(listeners, async ({ listener }) => listener(event)))
    if (event.type !== 'output') return
    const { bindingId, epoch, seq } = event
    send(IPC_CHANNELS.terminalEvent, { bindingId, epoch, seq })
  })

  return {
    onTerminalEvent(listener: TerminalListener) {
      const entry = { listener }
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
  }
}
