import type { BrowserViewEvents } from '../types.ts'

/** A load that `loadUrl` asked for. */
export interface RequestedLoad {
  readonly url: string
  readonly sessionId: string
}

interface Navigation {
  readonly url: string
  readonly sessionId: string
  readonly load: RequestedLoad | undefined
}

export const ABORTED = -3
const NO_PAGE =
  'no new page: it was a download, an empty answer or for another program, or the load was stopped'

/** Says which session each step of the top-level page's way belongs to. */
export class NavigationTracker {
  readonly #events: BrowserViewEvents
  /** The address of the page that is shown. */
  readonly #shownUrl: () => string
  /** Asked for, but not begun. */
  #expected: RequestedLoad | undefined
  /** Begun, but not ended. */
  #active: Navigation | undefined
  #currentSessionId: string | undefined
  /** Why a load was stopped that had not begun. */
  #refusal: string | undefined

  constructor(events: BrowserViewEvents, shownUrl: () => string) {
    this.#events = events
    this.#shownUrl = shownUrl
  }

  expect(url: string, sessionId: string): RequestedLoad {
    this.#refusal = undefined
    this.#expected = { url: normalizeUrl(url), sessionId }
    return this.#expected
  }

  started(startedUrl: string, isSameDocument: boolean): void {
    const url = normalizeUrl(startedUrl)
    const load = this.#expected?.url === url ? this.#expected : undefined
    // A page may rewrite its address between the call and the start that it asks for.
    if (load || !isSameDocument) this.#expected = undefined
    const sessionId = this.#events.onNavigationStart({
      url,
      isSameDocument,
      ...(load && { expectedSessionId: load.sessionId }),
    })
    this.#currentSessionId = sessionId
    // Takes the place of one that has not ended: the page thought better of it.
    if (!isSameDocument && sessionId !== undefined) this.#active = { url, sessionId, load }
  }

  /** Redirected by a server, or come to its document. */
  moved(newUrl: string): void {
    if (!this.#active) return
    const url = normalizeUrl(newUrl)
    this.#active = { ...this.#active, url }
    this.#events.onNavigationUrl(this.#active.sessionId, url)
  }

  /** Pages also rewrite their address while they still load. */
  movedInPage(newUrl: string): void {
    if (this.#currentSessionId === undefined) return
    const url = normalizeUrl(newUrl)
    if (this.#active?.sessionId === this.#currentSessionId) this.#active = { ...this.#active, url }
    this.#events.onNavigationUrl(this.#currentSessionId, url)
  }

  finished(title: string): void {
    const active = this.#active
    if (!active || normalizeUrl(this.#shownUrl()) !== active.url) return
    this.#active = undefined
    this.#events.onLoadOk(active.sessionId, title || undefined)
  }

  failed(code: number, description: string, url: string): void {
    const active = this.#active
    if (!active || normalizeUrl(url) !== active.url) return
    if (code === ABORTED) return this.#staysWhereItWas(active, NO_PAGE)
    this.#active = undefined
    this.#events.onLoadFail(active.sessionId, `${description || 'load failed'} (${code})`)
  }

  blocked(reason: string, url: string): void {
    const active = this.#active
    const message = `navigation blocked by browser policy (${reason})`
    if (!active) {
      // Perhaps the page itself wanted to go there. If it was the expected load, its call fails next.
      this.#refusal = message
      if (!this.#expected) this.#events.onNotOpened?.(url)
      return
    }
    this.#expected = undefined
    this.#currentSessionId = active.sessionId
    this.#staysWhereItWas(active, message)
  }

  /**
   * The call for a load has failed. Whether an aborted one was replaced by a newer load is known only later, from the
   * events.
   */
  loadRejected(load: RequestedLoad, error: unknown): void {
    const isActive = this.#active?.load === load
    const isExpected = this.#expected === load
    if (isExpected) this.#expected = undefined
    if (isExpected && this.#refusal) return this.#staysWhereItWas(load, this.#refusal)
    if (isAbortedLoadError(error) || !(isActive || isExpected)) return
    if (isActive) this.#active = undefined
    if (this.#currentSessionId === load.sessionId) this.#currentSessionId = undefined
    this.#events.onLoadFail(load.sessionId, loadErrorMessage(error))
  }

  /** What leads to no new page leaves the one before it in its place, with all that was typed into it. */
  #staysWhereItWas({ sessionId }: Pick<Navigation, 'sessionId'>, message: string): void {
    this.#active = undefined
    const url = this.#shownUrl()
    if (url !== '') this.#events.onNavigationUrl(sessionId, normalizeUrl(url))
    this.#events.onLoadFail(sessionId, message)
  }
}

const normalizeUrl = (url: string): string => URL.parse(url)?.href ?? url

const isAbortedLoadError = (error: unknown): boolean =>
  error instanceof Error && error.message.includes('ERR_ABORTED')

const loadErrorMessage = (error: unknown): string =>
  error instanceof Error && error.message !== '' ? error.message : 'load failed'
