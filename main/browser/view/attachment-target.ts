/*
 * Keeps every registered view in one set beside the window host that is current, so that a change
 * of window reaches them all in one call. The adapter adds a view by register and takes it out by
 * the function it gets back; detach and rebind walk the set.
 */
import type { ViewHost, Views } from '../../../platform/index.ts'
import type { BrowserViewAdapter } from '../types.ts'
import { type AttachableView, makeShellViewAdapter } from './view-adapter.ts'

export interface BrowserViewAttachmentTarget {
  readonly adapter: BrowserViewAdapter
  /** Takes every view off its window. Each remembers whether it is to be seen. */
  detach(): void
  rebind(host: ViewHost): void
}

/** Once for each process. */
export function makeShellBrowserViewAttachmentTarget(views: Views): BrowserViewAttachmentTarget {
  const attachable = new Set<AttachableView>()
  let currentHost: ViewHost | undefined

  const adapter = makeShellViewAdapter(views, {
    // A destroyed host counts as none, even before detach has been called.
    current: () => (currentHost?.isDestroyed() ? undefined : currentHost),
    register(view) {
      attachable.add(view)
      return () => attachable.delete(view)
    },
  })

  return Object.freeze({
    adapter,
    detach() {
      for (const view of attachable) view.detachFromHost()
      currentHost = undefined
    },
    rebind(host: ViewHost) {
      currentHost = host
      for (const view of attachable) view.attachTo(host)
    },
  })
}
