import type { ChannelListener, Channels, PageContents } from '../../platform/index.ts'

/** Which addresses belong to the trusted page. */
export interface PageOrigin {
  allows(url: string): boolean
}

export class TrustedRendererRefused extends Error {
  override readonly name = 'TrustedRendererRefused'

  constructor() {
    super('renderer IPC refused: sender is not the committed trusted renderer')
  }
}

let trusted: { readonly contents: PageContents; readonly origin: PageOrigin } | undefined

/** Called when a trusted document has committed in the main window; with nothing when that trust ends. */
export function setTrustedMainWebContents(contents?: PageContents, origin?: PageOrigin): void {
  trusted = contents && origin && { contents, origin }
}

/** Asks anew each time: contents that were trusted may have gone, or gone elsewhere. */
export function getTrustedMainWebContents(): PageContents | undefined {
  if (trusted === undefined) return undefined
  const { contents, origin } = trusted
  try {
    return !contents.isDestroyed() && origin.allows(contents.url()) ? contents : undefined
  } catch {
    return undefined
  }
}

export function isTrustedMainWebContents(candidate: unknown): boolean {
  return candidate !== undefined && candidate === getTrustedMainWebContents()
}

export function assertTrustedMainWebContents(candidate: unknown): void {
  if (!isTrustedMainWebContents(candidate)) throw new TrustedRendererRefused()
}

/**
 * The channels as every handler group gets them: what is registered here runs for the trusted page only. A call from
 * elsewhere fails, a one-way message from elsewhere is dropped.
 */
export function trustedRendererIpc(channels: Channels): Channels {
  const guarded = new WeakMap<ChannelListener, ChannelListener>()
  return {
    handle(channel, handler) {
      channels.handle(channel, (event, ...args) => {
        assertTrustedMainWebContents(event.sender)
        return handler(event, ...args)
      })
    },
    removeHandler: (channel) => channels.removeHandler(channel),
    on(channel, listener) {
      const guard = guarded.get(listener) ?? forTrustedSender(listener)
      guarded.set(listener, guard)
      channels.on(channel, guard)
    },
    removeListener: (channel, listener) =>
      channels.removeListener(channel, guarded.get(listener) ?? listener),
  }
}

const forTrustedSender =
  (listener: ChannelListener): ChannelListener =>
  (event, ...args) => {
    if (isTrustedMainWebContents(event.sender)) listener(event, ...args)
  }
