import type { ViewHost } from '../../../platform/index.ts'
import type { BrowserViewAttachmentTarget } from '../view/attachment-target.ts'

interface Dependencies {
  readonly createHiddenWindow: () => ViewHost
  readonly views: Pick<BrowserViewAttachmentTarget, 'detach' | 'rebind'>
}

export type BrowserCompositionHost = ReturnType<typeof makeBrowserCompositionHost>

/**
 * Decides what holds the pages: the main window while there is one, otherwise a hidden host of its own. So pages live on
 * while the window is closed, and a station without a display has a place for them too.
 */
export function makeBrowserCompositionHost({ createHiddenWindow, views }: Dependencies) {
  let active: { readonly kind: 'hidden' | 'visible'; readonly window: ViewHost } | undefined

  const usable = () => (active?.window.isDestroyed() ? undefined : active)

  function select(kind: 'hidden' | 'visible', window: ViewHost): void {
    const former = usable()
    if (active?.window === window && active.kind === kind) return
    views.detach()
    active = { kind, window }
    views.rebind(window)
    if (former?.kind === 'hidden') former.window.destroy()
  }

  function selectHidden(): ViewHost {
    const window = createHiddenWindow()
    select('hidden', window)
    return window
  }

  return {
    current: (): ViewHost | undefined => usable()?.window,

    ensureHeadlessHost(): ViewHost {
      const bound = usable()
      if (bound?.kind === 'visible') {
        throw new Error('cannot create a headless composition host while a visible host is bound')
      }
      return bound?.window ?? selectHidden()
    },

    bindVisibleWindow(window: ViewHost): void {
      if (window.isDestroyed()) throw new Error('cannot bind a destroyed visible composition host')
      select('visible', window)
    },

    /** The window is closed, or about to be. */
    releaseVisibleWindow(window: ViewHost): void {
      if (active?.kind === 'visible' && active.window === window) selectHidden()
    },

    shutdown(): void {
      const former = usable()
      active = undefined
      views.detach()
      if (former?.kind === 'hidden') former.window.destroy()
    },
  }
}
