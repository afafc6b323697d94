/*
 * Routes what pages send to functions registered under a channel's name. An 'invoke' goes to the
 * one handler of its channel and is answered through reply, under the call number that came with
 * it; a 'send' goes to the channel's listeners and gets no answer. The result of receive tells
 * only whether the kind was one of these two, not whether anybody was registered.
 */
import type { PageMessage, Reply } from './page/contents.ts'
import type { ChannelEvent, ChannelHandler, ChannelListener, Channels, PageContents } from './types.ts'

export class ChannelRegistrar implements Channels {
  readonly #handlers = new Map<string, ChannelHandler>()
  readonly #listeners = new Map<string, Set<ChannelListener>>()

  handle(channel: string, handler: ChannelHandler): void {
    if (this.#handlers.has(channel)) throw new Error(`The channel ${channel} has a handler already.`)
    this.#handlers.set(channel, handler)
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel)
  }

  on(channel: string, listener: ChannelListener): void {
    const listeners = this.#listeners.get(channel) ?? new Set()
    this.#listeners.set(channel, listeners.add(listener))
  }

  removeListener(channel: string, listener: ChannelListener): void {
    this.#listeners.get(channel)?.delete(listener)
  }

  /** False when the message is not for a channel. */
  receive(sender: PageContents, [kind, ...details]: PageMessage, reply: Reply): boolean {
    const event: ChannelEvent = { sender }
    if (kind === 'invoke') {
      const [call, channel, args] = details as unknown as [number, string, unknown[]]
      void this.#answer(event, call, channel, args, reply)
    } else if (kind === 'send') {
      const [channel, args] = details as unknown as [string, unknown[]]
      // Goes through a copy, so that listeners added or removed meanwhile do not change who hears
      // this message; without any, the copy is empty.
      for (const listener of new Set(this.#listeners.get(channel))) listener(event, ...args)
    } else {
      return false
    }
    return true
  }

  async #answer(
    event: ChannelEvent,
    call: number,
    channel: string,
    args: unknown[],
    reply: Reply,
  ): Promise<void> {
    try {
      const handler = this.#handlers.get(channel)
      // Thrown inside the try, so that a missing handler is answered as a failure too.
      if (!handler) throw new Error('nothing answers on this channel')
      reply('result', call, await handler(event, ...args))
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error)
      reply('failure', call, new Error(`${channel}: ${message}`))
    }
  }
}
