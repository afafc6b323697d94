/*
 * Answers the session's permission checks and permission requests with one shared decision. Both
 * handlers bring their arguments into the same shape, and the decision combines the permission
 * name, the frame, the window and its present trust with the requesting address.
 */
import type { DesktopWindow, PageContents, Session } from '../../../platform/index.ts'
import { parseAddress, TRUSTED_RENDERER_URL } from '../../../shared/ipc/trusted-page.ts'
import { isTrustedMainWebContents } from '../../ipc/trusted-sender.ts'

interface PermissionAsked {
  readonly contents: PageContents | null
  readonly permission: string
  readonly requestingUrl: string | undefined
  readonly isMainFrame: boolean
}

/** The trusted page may write text to the clipboard. Nobody may do anything else. */
export function installTrustedRendererPermissionPolicy(
  session: Pick<Session, 'setPermissionCheckHandler' | 'setPermissionRequestHandler'>,
  getTrustedWindow: () => DesktopWindow | undefined,
  developmentRendererUrl?: string,
): void {
  // The window is fetched for each question, so a replaced or closed main window takes effect at
  // once.
  const grants = (asked: PermissionAsked) =>
    trustedClipboardRequest(asked, getTrustedWindow(), developmentRendererUrl)

  session.setPermissionCheckHandler((contents, permission, requestingOrigin, details) => {
    // The origin stands in only when the details carry no URL. The request handler below has no
    // such fallback, so there a missing URL stays undefined.
    const { requestingUrl = requestingOrigin, isMainFrame } = details
    return grants({ contents, permission, requestingUrl, isMainFrame })
  })
  session.setPermissionRequestHandler((contents, permission, callback, { requestingUrl, isMainFrame }) =>
    callback(grants({ contents, permission, requestingUrl, isMainFrame })),
  )
}

/**
 * Every condition has to hold. The window is tested for existence before its contents are
 * compared. Trust is read at this moment, so a page whose trust was revoked is denied even in the
 * right window.
 */
function trustedClipboardRequest(
  { contents, permission, requestingUrl, isMainFrame }: PermissionAsked,
  trustedWindow: DesktopWindow | undefined,
  developmentRendererUrl: string | undefined,
): boolean {
  return (
    permission === 'clipboard-sanitized-write' &&
    isMainFrame &&
    contents !== null &&
    trustedWindow !== undefined &&
    !trustedWindow.isDestroyed() &&
    contents === trustedWindow.contents &&
    isTrustedMainWebContents(contents) &&
    [TRUSTED_RENDERER_URL, developmentRendererUrl].some((allowed) => sameAuthority(requestingUrl, allowed))
  )
}

/**
 * Compares protocol and host but not the path. Two addresses that both fail to parse do not count
 * as equal, and one with a user name or password is refused.
 */
function sameAuthority(candidate: string | undefined, allowed: string | undefined): boolean {
  const [asked, known] = [parseAddress(candidate), parseAddress(allowed)]
  return (
    asked !== undefined &&
    known !== undefined &&
    asked.protocol === known.protocol &&
    asked.host === known.host &&
    asked.username === '' &&
    asked.password === ''
  )
}
