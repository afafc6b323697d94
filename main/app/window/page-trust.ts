import type { Channels, ChannelListener, DesktopWindow } from '../../../platform/index.ts'
import { IPC_CHANNELS } from '../../../shared/ipc/channels.ts'
import { setTrustedMainWebContents } from '../../ipc/trusted-sender.ts'
import { createTrustedRendererNavigation, guardNavigation } from './navigation-guard.ts'
import { createRendererSurfaceReadiness } from './surface-readiness.ts'
import type { TrustedRendererOrigin } from './trusted-origin.ts'

interface Options {
  readonly channels: Pick<Channels, 'on' | 'removeListener'>
  readonly origin: TrustedRendererOrigin
  readonly timeoutMs: number
  /** This is still the main window. */
  readonly isCurrent: () => boolean
  readonly onReady: () => void
  /** An Escape has stopped the page after it took the place of the last one. */
  readonly onStopped: () => void
  readonly onTimeout: (phase: 'load' | 'mount') => void
}

/**
 * Trusts the window's page while its document is ours, and watches that the page comes up. Ends with the window.
 * Answers whether the page is up.
 */
export function trustPage(window: DesktopWindow, options: Options): () => boolean {
  const { channels, origin, timeoutMs, isCurrent, onReady, onStopped, onTimeout } = options
  const { contents } = window
  const available = () => !window.isDestroyed() && !contents.isDestroyed()
  const trust = () => setTrustedMainWebContents(contents, origin)
  const revoke = () => {
    if (isCurrent()) setTrustedMainWebContents()
  }
  const challengePage = (challenge: string | undefined) => {
    if (challenge !== undefined) contents.send(IPC_CHANNELS.rendererSurfaceChallenge, challenge)
  }

  const readiness = createRendererSurfaceReadiness({
    timeoutMs,
    onTimeout(phase) {
      console.error(`[window] trusted renderer ${phase} did not complete before the readiness deadline`)
      revoke()
      onTimeout(phase)
    },
  })

  guardNavigation(
    contents,
    createTrustedRendererNavigation({
      origin,
      currentUrl: () => contents.url(),
      available,
      trust,
      revoke,
      documentStarted: readiness.documentStarted,
      documentStopped: onStopped,
      committedDocumentRestored: () => challengePage(readiness.committedDocumentRestored()),
      trustedDocumentCommitted: () => challengePage(readiness.trustedDocumentCommitted()),
      rejectCommittedUrl(url) {
        console.error(`[window] trusted renderer rejected loaded URL: ${url}`)
        window.destroy()
      },
    }),
  )

  const onReceipt: ChannelListener = ({ sender }, challenge) => {
    if (sender !== contents || !available() || !origin.allows(contents.url())) return
    if (readiness.acknowledge(challenge)) onReady()
  }
  channels.on(IPC_CHANNELS.rendererSurfaceReady, onReceipt)
  window.once('closed', () => {
    channels.removeListener(IPC_CHANNELS.rendererSurfaceReady, onReceipt)
    revoke()
    readiness.dispose()
  })

  // The first load has its deadline too.
  readiness.documentStarted()
  return readiness.ready
}
