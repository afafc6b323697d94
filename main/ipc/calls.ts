import type { Channels, PageContents } from '../../platform/index.ts'
import type { CallKey, PushKey } from '../../shared/ipc/channel-uses.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import type { FramletApi, Listener, OrlendRendererApi } from '../../shared/ipc/page-api.ts'

type PageApi = FramletApi & OrlendRendererApi

type Answer<Call> = Call extends (...args: never) => infer Result ? Result | Awaited<Result> : never

/** What the bridge adds to the page's own arguments. */
interface AddedByBridge {
  readonly writeCanvas: [finalWrite?: unknown]
  readonly createCanvas: [finalWrite?: unknown]
}
type Added<Key> = Key extends keyof AddedByBridge ? AddedByBridge[Key] : []

/**
 * The handlers of one part of the page's interface, in the page's own types. They describe what our own page sends:
 * what goes on to a database, a path or a program is still decoded.
 */
export type CallsOf<Api> = {
  readonly [Key in CallKey & keyof Api]: (
    from: PageContents,
    ...args: Api[Key] extends (...args: infer Args) => unknown ? [...Args, ...Added<Key>] : never
  ) => Answer<Api[Key]>
}

/** Every call that the page can make. */
export type Calls = CallsOf<PageApi>

export type PushPayload<Key extends PushKey> = PageApi[`on${Capitalize<Key>}`] extends (
  listener: Listener<infer Payload>,
) => unknown
  ? Payload
  : never

/** Tells the trusted page, wherever it is; without one the event is nobody's. */
export type Push = <Key extends PushKey>(key: Key, payload: PushPayload<Key>) => void

/** For events that are meant for one page alone. Throws when it is gone. */
export function pushTo<Key extends PushKey>(page: PageContents, key: Key, payload: PushPayload<Key>): void {
  page.send(IPC_CHANNELS[key], payload)
}

export function answerCalls(channels: Pick<Channels, 'handle'>, calls: Partial<Calls>): void {
  for (const [key, call] of Object.entries(calls) as [CallKey, (...args: unknown[]) => unknown][]) {
    channels.handle(IPC_CHANNELS[key], ({ sender }, ...args) => call(sender, ...args))
  }
}
