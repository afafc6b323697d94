/** Where the page of the main window lives. Only the main process answers this scheme. */
export const TRUSTED_RENDERER_SCHEME = 'orlend-app'
export const TRUSTED_RENDERER_HOST = 'renderer'
export const TRUSTED_RENDERER_URL = `${TRUSTED_RENDERER_SCHEME}://${TRUSTED_RENDERER_HOST}/index.html`

/** Where a development server may serve the page from. */
const LOOPBACK_DEV_HOSTS: ReadonlySet<string> = new Set(['localhost', '127.0.0.1'])

/** Parsers disagree about a backslash, so an address that holds one is none. */
export function parseAddress(text: string | undefined): URL | undefined {
  if (text === undefined || text.includes('\\')) return undefined
  return URL.parse(text) ?? undefined
}

/** A port that is the scheme's own default counts as not written, so it is refused too. */
export function isLoopbackAuthority(url: URL): boolean {
  return (
    (url.protocol === 'http:' || url.protocol === 'https:') &&
    LOOPBACK_DEV_HOSTS.has(url.hostname) &&
    url.username === '' &&
    url.password === '' &&
    Number(url.port) >= 1
  )
}
