/*
 * Decides what the main window loads and which addresses are trusted: one fixed address for a
 * packaged build, or every path on the origin of a configured loopback server.
 */
import { isLoopbackAuthority, parseAddress, TRUSTED_RENDERER_URL } from '../../../shared/ipc/trusted-page.ts'
import type { PageOrigin } from '../../ipc/trusted-sender.ts'

/** The environment variable that holds the address of a development server for the page. */
export const DEVELOPMENT_RENDERER_URL = 'ORLEND_RENDERER_URL'

export interface TrustedRendererOrigin extends PageOrigin {
  /** What the main window loads. */
  readonly initialUrl: string
}

export function resolveTrustedRendererOrigin(
  isPackaged: boolean,
  configuredDevelopmentUrl: string | undefined,
): TrustedRendererOrigin {
  if (isPackaged) {
    return { initialUrl: TRUSTED_RENDERER_URL, allows: (url) => url === TRUSTED_RENDERER_URL }
  }
  const initial = developmentRoot(configuredDevelopmentUrl)
  return {
    initialUrl: initial.href,
    allows(url) {
      const candidate = parseAddress(url)
      return candidate !== undefined && isLoopbackAuthority(candidate) && candidate.origin === initial.origin
    },
  }
}

function developmentRoot(configured: string | undefined): URL {
  const url = parseAddress(configured)
  const root = url && isLoopbackAuthority(url) && url.href === `${url.origin}/`
  if (root && (configured === url.href || `${configured}/` === url.href)) return url
  throw new Error(
    `${DEVELOPMENT_RENDERER_URL} must be an exact http(s) localhost or 127.0.0.1 root URL with an explicit port`,
  )
}
