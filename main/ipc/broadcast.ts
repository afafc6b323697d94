import type { Platform } from '../../platform/index.ts'
import type { ChannelName } from '../../shared/ipc/channels.ts'
import { isTrustedMainWebContents } from './trusted-sender.ts'

export type Broadcast = (channel: ChannelName, payload: unknown) => void

/** Pushes to the trusted page, wherever it is; without one the event is nobody's. */
export function createBroadcast(platform: Pick<Platform, 'windows'>): Broadcast {
  return (channel, payload) => {
    for (const contents of trustedPageContents(platform)) contents.send(channel, payload)
  }
}

/** For handler groups that push on their own. */
function trustedPageContents(platform: Pick<Platform, 'windows'>) {
  return platform
    .windows()
    .filter((window) => !window.isDestroyed())
    .map((window) => window.contents)
    .filter(isTrustedMainWebContents)
}
