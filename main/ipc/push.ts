/*
 * Pushes to a live window whose contents are the registered main page at that moment; without such
 * a window the push is dropped, not queued.
 */
import type { Platform } from '../../platform/index.ts'
import type { Push } from './calls.ts'
import { pushTo } from './calls.ts'
import { isTrustedMainWebContents } from './trusted-sender.ts'

export function createPush(platform: Pick<Platform, 'windows'>): Push {
  return (key, payload) => {
    for (const window of platform.windows()) {
      if (!window.isDestroyed() && isTrustedMainWebContents(window.contents)) {
        pushTo(window.contents, key, payload)
      }
    }
  }
}
