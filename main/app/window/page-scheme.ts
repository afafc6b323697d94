/*
 * Registers a privileged scheme and answers its requests from one folder. The handler reads the
 * regular files of that folder into memory when it is created, then takes each request through
 * method, address and content type checks before it looks for a file. What is not in memory is
 * looked up on disk, with links resolved and the result checked against the root again. Refusals
 * and files leave through the same response builder, so they carry the same set of headers.
 */
import { lstat, readdir, readFile, realpath } from 'node:fs/promises'
import { extname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import type { Application, ProtocolRegistry, SchemeHandler, SchemeResponse } from '../../../platform/index.ts'
import { TRUSTED_RENDERER_HOST, TRUSTED_RENDERER_SCHEME } from '../../../shared/ipc/trusted-page.ts'

/** The only files that the scheme serves. */
const MIME_TYPES = new Map([
  ['.css', 'text/css; charset=utf-8'],
  ['.gif', 'image/gif'],
  ['.glb', 'model/gltf-binary'],
  ['.html', 'text/html; charset=utf-8'],
  ['.ico', 'image/x-icon'],
  ['.jpeg', 'image/jpeg'],
  ['.jpg', 'image/jpeg'],
  ['.js', 'text/javascript; charset=utf-8'],
  ['.json', 'application/json; charset=utf-8'],
  ['.map', 'application/json; charset=utf-8'],
  ['.mp3', 'audio/mpeg'],
  ['.png', 'image/png'],
  ['.svg', 'image/svg+xml'],
  ['.ttf', 'font/ttf'],
  ['.webp', 'image/webp'],
  ['.woff', 'font/woff'],
  ['.woff2', 'font/woff2'],
])

/**
 * Tested before decoding, because afterwards "%2f" could not be told from a real slash:
 * "..%2Fsecret.css" would turn into two segments.
 */
const ENCODED_SEPARATOR = /%(?:2f|5c)/i
/**
 * Tested after the single decoding, so it finds what was encoded twice. It also rules out a file
 * whose real name holds a percent sign followed by two hex digits.
 */
const RECURSIVE_ENCODING = /%[0-9a-f]{2}/i
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/
const WINDOWS_ABSOLUTE_PATH = /^[a-z]:/i

/** Has to run while the main script loads. */
export function registerTrustedRendererScheme(registry: Pick<Application, 'registerPrivilegedScheme'>): void {
  registry.registerPrivilegedScheme(TRUSTED_RENDERER_SCHEME, {
    standard: true,
    secure: true,
    supportFetchAPI: true,
    bypassCSP: false,
    allowServiceWorkers: false,
    corsEnabled: false,
    stream: false,
    codeCache: false,
    allowExtensions: false,
  })
}

/**
 * Builds the handler before registering it, so a root that cannot be read rejects here and leaves
 * the scheme without a handler.
 */
export async function installTrustedRendererProtocol(
  protocol: ProtocolRegistry,
  rendererRoot: string,
): Promise<void> {
  if (protocol.isHandled(TRUSTED_RENDERER_SCHEME)) {
    throw new Error('trusted renderer protocol already has a handler')
  }
  protocol.handle(TRUSTED_RENDERER_SCHEME, await createTrustedRendererHandler(rendererRoot))
  if (!protocol.isHandled(TRUSTED_RENDERER_SCHEME)) {
    throw new Error('trusted renderer protocol handler was not installed')
  }
}

/**
 * Serves the page's own files, and nothing that a path or a link could reach beside them. They are read before the
 * first request: a new version may be installed while this one runs, and its page is another one.
 */
export async function createTrustedRendererHandler(rendererRoot: string): Promise<SchemeHandler> {
  // Later checks compare resolved file paths with this root. If the root itself were reached
  // through a link and left unresolved, files inside it would seem to lie outside.
  const root = await realpath(rendererRoot)
  if (!(await lstat(root)).isDirectory()) throw new Error('trusted renderer root is not a directory')
  // Entries describe links as links, so isFile() is false for them and they stay out of the map.
  // The handler resolves them per request instead.
  const entries = await readdir(root, { recursive: true, withFileTypes: true })
  const paths = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
  // The keys are absolute paths below the real root, the same form that resolve() gives in the
  // handler. One failed read rejects the whole creation.
  const files = new Map(await Promise.all(paths.map(async (path) => [path, await readFile(path)] as const)))

  return async ({ url, method }) => {
    const refuse = (status: number) => fixedError(status, method)
    if (method !== 'GET' && method !== 'HEAD') return refuse(405)
    const path = requestPath(url)
    if (path === undefined) return refuse(400)
    // Decided from the requested name, before any lookup: "UPPER.PNG" counts as ".png", and
    // "plain" has no extension and gets 415 although it exists.
    const contentType = MIME_TYPES.get(extname(path).toLowerCase())
    if (contentType === undefined) return refuse(415)
    const named = resolve(root, path)
    if (!isDescendant(root, named)) return refuse(403)
    const kept = files.get(named)
    if (kept !== undefined) return answer(200, method, contentType, kept)
    try {
      // Reached by links, directories, missing names and files added after the start. A link
      // inside the root may point out of it, so the resolved path needs its own check.
      const file = await realpath(named)
      if (!isDescendant(root, file)) return refuse(403)
      if (!(await lstat(file)).isFile()) return refuse(404)
      return answer(200, method, contentType, await readFile(file))
    } catch {
      // A missing file makes realpath throw, and a failed read ends here too.
      return refuse(404)
    }
  }
}

/**
 * The relative path that a request names, or nothing. The address is read as text: a URL parser would already have
 * resolved the dots that are to be refused.
 */
function requestPath(requestUrl: string): string | undefined {
  const authority = `${TRUSTED_RENDERER_SCHEME}://${TRUSTED_RENDERER_HOST}`
  if (!requestUrl.startsWith(`${authority}/`)) return undefined
  const encoded = requestUrl.slice(authority.length)
  if (/[\\?#]/.test(encoded) || ENCODED_SEPARATOR.test(encoded)) return undefined

  let path: string
  try {
    path = decodeURIComponent(encoded)
  } catch {
    return undefined
  }
  if (path === '/') return 'index.html'
  if (path.includes('\\') || CONTROL_CHARACTER.test(path) || RECURSIVE_ENCODING.test(path)) return undefined
  const relativePath = path.slice(1)
  const segments = relativePath.split('/')
  // Whole segments are compared, so "..odd.css" passes while "a//b.css" fails on its empty
  // segment.
  if (segments.some((segment) => segment === '' || segment === '.' || segment === '..')) return undefined
  return WINDOWS_ABSOLUTE_PATH.test(relativePath) ? undefined : relativePath
}

/**
 * The root itself gives an empty relative path and does not count. The separator after the dots
 * matters, since a child may be called "..odd.css". On Windows a path on another drive comes back
 * absolute, hence the last test.
 */
function isDescendant(root: string, candidate: string): boolean {
  const path = relative(root, candidate)
  return path !== '' && path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path)
}

function fixedError(status: number, method: string): SchemeResponse {
  return answer(status, method, 'text/plain; charset=utf-8', Buffer.from('request rejected\n'))
}

function answer(status: number, method: string, contentType: string, body: Uint8Array): SchemeResponse {
  const headers = {
    'Cache-Control': 'no-store',
    'Content-Length': String(body.byteLength),
    'Content-Type': contentType,
    'Cross-Origin-Resource-Policy': 'same-origin',
    'Referrer-Policy': 'no-referrer',
    'X-Content-Type-Options': 'nosniff',
  }
  // A HEAD response keeps the length of the body it leaves out.
  return method === 'HEAD' ? { status, headers } : { status, headers, body }
}
