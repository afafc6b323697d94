/*
 * Finds out which browser permissions a document gets by putting each name of a fixed list to two
 * handlers that can be set from outside. The check handler comes first and can refuse at once; the
 * request handler then has the last word and answers through a callback.
 */
import type { Protocol } from 'devtools-protocol'
import type { Contents } from '../page/contents.ts'
import type { PermissionCheckHandler, PermissionRequestHandler } from '../types.ts'

/** What a page can ask for, under the browser's names. */
const PERMISSIONS: readonly Protocol.Browser.PermissionType[] = [
  'audioCapture',
  'backgroundSync',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'displayCapture',
  'durableStorage',
  'geolocation',
  'idleDetection',
  'keyboardLock',
  'localFonts',
  'midi',
  'notifications',
  'pointerLock',
  'sensors',
  'speakerSelection',
  'storageAccess',
  'videoCapture',
  'wakeLockScreen',
  'windowManagement',
]

/** The browser wants to know beforehand what a document may do, so the handlers are asked at each new one. */
export class Permissions {
  /**
   * Without a check handler nothing is granted; without a request handler a passed check is
   * enough.
   */
  check: PermissionCheckHandler | undefined
  request: PermissionRequestHandler | undefined

  async grantedTo(contents: Contents): Promise<Protocol.Browser.PermissionType[]> {
    const asked = PERMISSIONS.map((permission) => this.#allows(contents, permission))
    // The answers keep the order of the list, which the filter by index relies on. A request
    // handler that never calls back keeps this waiting.
    const answers = await Promise.all(asked)
    return PERMISSIONS.filter((_, index) => answers[index])
  }

  #allows(contents: Contents, browserName: string): boolean | Promise<boolean> {
    // The handlers get names with hyphens: clipboardReadWrite becomes clipboard-read-write.
    const permission = browserName.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)
    const requestingUrl = contents.url()
    const details = { requestingUrl, isMainFrame: true }
    const request = this.request
    if (!this.check?.(contents, permission, originOf(requestingUrl), details)) return false
    return !request || new Promise((resolve) => request(contents, permission, resolve, details))
  }
}

const originOf = (url: string) => /^[^:]+:\/\/[^/?#]*/.exec(url)?.[0] ?? 'null'
