import { BROWSER_MAX_SESSION_ID_BYTES, BROWSER_MAX_URL_BYTES } from './limits.ts'
import type { BrowserFailure } from './types.ts'
import { isUtf8WithinLimit } from './utf8.ts'

const PROFILE_ID = /^[a-z0-9][a-z0-9-]{0,62}$/
const SESSION_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]*$/
const REQUEST_ID =
  /^([0-9a-f]{32}|[0-9a-f]{64}|[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12})$/

export const isValidProfileId = (value: unknown): value is string =>
  typeof value === 'string' && PROFILE_ID.test(value)

/** The storage of a profile: cookies, logins, caches. Kept on disk, as the prefix says. */
export const partitionNameForProfile = (profileId: string): string => `persist:orlend-profile-${profileId}`

export const isValidBrowserSessionId = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= BROWSER_MAX_SESSION_ID_BYTES && SESSION_ID.test(value)

export function parseBrowserSessionId(
  value: unknown,
): { readonly ok: true; readonly value: string } | BrowserFailure {
  return isValidBrowserSessionId(value)
    ? { ok: true, value }
    : { ok: false, code: 'invalid', message: 'browser session id must be nonempty, bounded ASCII' }
}

export const isValidControlRequestId = (value: unknown): value is string =>
  typeof value === 'string' && REQUEST_ID.test(value)

/** The one way in which a page's address is written when addresses are compared. */
export function exactBrowserUrl(url: string): string | undefined {
  return exactWebUrl(url)?.href
}

/** Scheme, host and port of a page's address, to be compared as text. */
export function exactBrowserOrigin(url: string): string | undefined {
  return exactWebUrl(url)?.origin
}

function exactWebUrl(url: string): URL | undefined {
  if (!isUtf8WithinLimit(url, BROWSER_MAX_URL_BYTES)) return undefined
  const parsed = URL.parse(url)
  if (parsed === null || (parsed.protocol !== 'http:' && parsed.protocol !== 'https:')) return undefined
  return parsed.username === '' && parsed.password === '' ? parsed : undefined
}
