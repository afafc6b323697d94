import type { BridgeContext } from '../shared/ipc/bridge-context.ts'
import { IPC_CHANNELS } from '../shared/ipc/channels.ts'
import type { HerdrStreamEvent } from '../shared/ipc/records/herdr.ts'
import type { TermHostEvent } from '../shared/ipc/records/terminal.ts'

type Context = Pick<BridgeContext, 'on' | 'send'>

/**
 * May answer output with a promise, to have what follows wait until it settles, or with `false`: then it gets no more
 * output. Every listener costs a copy of all that it gets.
 */
type TerminalListener<Event> = (event: Event) => unknown

interface Entry<Event> {
  readonly listener: TerminalListener<Event>
  wantsOutput: boolean
}

/** The main process sends no more output than the page can take, and hears here what it has taken. */
export function passOnTerminalEvents(context: Context) {
  return {
    onTerminalEvent: passOn<TermHostEvent>(context, IPC_CHANNELS.terminalEvent, (event) => {
      if (event.type !== 'output') return undefined
      const { bindingId, epoch, seq } = event
      return { bindingId, epoch, seq }
    }),
    onHerdrStreamEvent: passOn<HerdrStreamEvent>(context, IPC_CHANNELS.herdrStreamEvent, (event) =>
      event.type === 'frame' ? { streamId: event.streamId, size: event.bytes.length } : undefined,
    ),
  }
}

/** Only what has a receipt is output. */
export function passOn<Event>(
  { on, send }: Context,
  channel: string,
  receiptOf: (event: Event) => object | undefined,
) {
  const listeners = new Set<Entry<Event>>()

  on(channel, async (payload) => {
    const event = payload as Event
    const receipt = receiptOf(event)
    const interested = Array.from(listeners).filter(({ wantsOutput }) => wantsOutput || !receipt)
    await Promise.allSettled(
      interested.map(async (entry) => {
        const answer = await entry.listener(event)
        if (receipt && answer === false) entry.wantsOutput = false
      }),
    )
    if (receipt) send(channel, receipt)
  })

  return (listener: TerminalListener<Event>) => {
    let entry: Entry<Event> | undefined = { listener, wantsOutput: true }
    listeners.add(entry)
    return () => {
      if (entry) listeners.delete(entry)
      // The page may keep this function for as long as it has to keep the listener, a whole terminal with it.
      entry = undefined
    }
  }
}
