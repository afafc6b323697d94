import { exactBrowserOrigin } from '../rules.ts'
import type { BrowserExactOriginGrant } from '../types.ts'

/** The same text, if it is an origin in the one form in which origins are compared. */
export function canonicalBrowserOrigin(candidate: string): string {
  if (exactBrowserOrigin(candidate) === candidate) return candidate
  throw new TypeError('browser origin must be a canonical HTTP(S) origin')
}

export const isAllowedByBrowserExactOrigin = (url: string, origin: string): boolean =>
  exactBrowserOrigin(url) === origin

/** For a server of our own on this machine, which no page reaches otherwise. */
export function makeBrowserExactOriginGrant(origin: string): BrowserExactOriginGrant {
  const isLoopback = /^http:\/\/127\.0\.0\.1:\d+$/.test(origin) && exactBrowserOrigin(origin) === origin
  if (!isLoopback || Number(new URL(origin).port) < 1024) {
    throw new TypeError('browser origin grant must name an unprivileged port of 127.0.0.1')
  }
  return Object.freeze({ origin })
}

export const isAllowedByBrowserExactOriginGrant = (url: string, grant: BrowserExactOriginGrant): boolean =>
  isAllowedByBrowserExactOrigin(url, grant.origin)
