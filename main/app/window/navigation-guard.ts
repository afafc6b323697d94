import type { Cancellable, PageContents } from '../../../platform/index.ts'
import type { PageOrigin } from '../../ipc/trusted-sender.ts'

interface Options {
  readonly origin: PageOrigin
  readonly currentUrl: () => string
  /** Neither the window nor its contents are destroyed. */
  readonly available: () => boolean
  readonly trust: () => void
  readonly revoke: () => void
  readonly documentStarted?: () => void
  readonly committedDocumentRestored?: () => void
  /** The document that has taken the place of the last one will never be complete. */
  readonly documentStopped?: () => void
  readonly trustedDocumentCommitted?: () => void
  readonly rejectCommittedUrl: (url: string) => void
}

type NavigationGuard = ReturnType<typeof createTrustedRendererNavigation>

/**
 * The page is trusted exactly as long as its committed document has an allowed address. Trust comes with the commit,
 * before the document's first scripts run; the rest waits until the document has loaded.
 */
export function createTrustedRendererNavigation(options: Options) {
  const { origin, available, revoke } = options
  let mainDocumentPending = false
  let hasCommittedDocument = false
  /** The committed document is still loading. A stop leaves it so for ever, also one that is meant for the next document. */
  let isIncomplete = false

  /** The window stays on the trusted document that it had. */
  const restore = () => {
    const wasPending = mainDocumentPending
    mainDocumentPending = false
    if (!wasPending || !hasCommittedDocument || !available() || !origin.allows(options.currentUrl())) return
    options.trust()
    options.committedDocumentRestored?.()
  }

  const stopped = () => {
    if (!mainDocumentPending || !isIncomplete || !available()) return restore()
    mainDocumentPending = false
    options.documentStopped?.()
  }

  const admit = (url: string): boolean => {
    if (origin.allows(url)) {
      options.trust()
      hasCommittedDocument = true
      return true
    }
    mainDocumentPending = false
    revoke()
    options.rejectCommittedUrl(url)
    return false
  }

  return {
    willNavigate(event: Cancellable, url: string): void {
      if (origin.allows(url)) return
      event.preventDefault()
      restore()
    },
    didStartNavigation(inPlace: boolean, isMainFrame: boolean): void {
      if (!isMainFrame || inPlace) return
      mainDocumentPending = true
      revoke()
      options.documentStarted?.()
    },
    willRedirect(event: Cancellable, isMainFrame: boolean): void {
      event.preventDefault()
      if (isMainFrame) restore()
    },
    didNavigate(url: string): void {
      if (available()) isIncomplete = admit(url)
    },
    didFinishLoad(): void {
      if (!available()) return
      mainDocumentPending = false
      isIncomplete = false
      if (admit(options.currentUrl())) options.trustedDocumentCommitted?.()
    },
    didFailLoad(isMainFrame: boolean): void {
      if (isMainFrame) stopped()
    },
    didStopLoading: stopped,
    documentLost(): void {
      mainDocumentPending = false
      hasCommittedDocument = false
      revoke()
      options.documentStarted?.()
    },
  }
}

export function guardNavigation(contents: PageContents, guard: NavigationGuard): void {
  contents.on('will-navigate', guard.willNavigate)
  contents.on('did-start-navigation', (_url, inPlace, isMainFrame) =>
    guard.didStartNavigation(inPlace, isMainFrame),
  )
  contents.on('will-redirect', (event, _url, _inPlace, isMainFrame) => guard.willRedirect(event, isMainFrame))
  contents.on('did-navigate', guard.didNavigate)
  contents.on('did-finish-load', guard.didFinishLoad)
  contents.on('did-fail-load', (_error, _url, isMainFrame) => guard.didFailLoad(isMainFrame))
  contents.on('did-stop-loading', guard.didStopLoading)
  contents.on('render-process-gone', guard.documentLost)
  contents.on('bridge-script-error', guard.documentLost)
}
