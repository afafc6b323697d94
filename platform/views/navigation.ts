import type { EventEmitter } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { OpenPage } from '../browser/browser.ts'
import { CancellableEvent } from '../events.ts'
import { ABORTED, LoadError } from './net-errors.ts'
import type { ViewEvents } from './types.ts'

/** One new document of the main frame, from its start to its end. */
interface Load {
  readonly id: string
  url: string
  /** Nobody hears of it before its first request was let through. */
  told: boolean
  committed: boolean
  finished?: true
  readonly end: PromiseWithResolvers<void>
}

/** The address of a mail, a call, a meeting: the browser hands it to another program, and a hidden one to nobody. */
export const isForProgram = (url: string): boolean =>
  /^(?!(https?|about|blob|data|file|filesystem|javascript|chrome[\w-]*|view-source):)[a-z][\w+.-]*:/i.test(
    url,
  )

/** A page may think better of it without a word. */
const LONGEST_START_MS = 1000

/** Turns what the browser tells of a page into the events of its view, and asks whether the page may go where it wants. */
export class Navigation {
  url = ''
  title = ''
  readonly #page: OpenPage
  readonly #emitter: EventEmitter<ViewEvents>
  readonly #readTitle: () => Promise<string>
  #load: Load | undefined
  /** What the application asked for, until that load starts. */
  #wanted: string | undefined
  /** There from the wish to go elsewhere until that has been told, or has come to nothing. */
  #start: PromiseWithResolvers<void> | undefined

  constructor(page: OpenPage, emitter: EventEmitter<ViewEvents>, readTitle: () => Promise<string>) {
    this.#page = page
    this.#emitter = emitter
    this.#readTitle = readTitle
    const { id, session } = page
    session.on('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
      if (frameId === id && disposition === 'currentTab') this.#start ??= Promise.withResolvers()
    })
    session.on('Page.frameStartedNavigating', ({ frameId, url, loaderId, navigationType }) => {
      if (frameId !== id || /samedocument/i.test(navigationType)) return
      // The page stays, and may still be loading.
      if (!isForProgram(url)) this.#starts(loaderId, url)
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.#commits(frame)
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== id) return
      this.url = url
      this.#emitter.emit('did-start-navigation', url, true)
      this.#emitter.emit('did-navigate-in-page', url)
    })
    session.on('Page.loadEventFired', () => void this.#finishes())
    session.on('Network.loadingFailed', ({ requestId, errorText }) => {
      if (this.#load?.id === requestId) this.#fails(this.#load, errorText)
    })
    // Some loads end before they ask for anything, and some pages stop their own.
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== id || !this.#load) return
      if (this.#load.committed) void this.#finishes()
      else this.#fails(this.#load, ABORTED)
    })
  }

  async load(url: string): Promise<void> {
    this.#wanted = withoutFragment(url)
    const { loaderId, errorText } = await this.#page.session.send('Page.navigate', { url })
    if (errorText) throw new LoadError(url, errorText)
    // Without a new document the page has only gone to another place in the present one.
    if (!loaderId) return
    if (this.#load?.id !== loaderId) throw new LoadError(url, ABORTED)
    await this.#load.end.promise
  }

  /** Whether a new document was asked for and has not come yet. */
  get isWaiting(): boolean {
    return this.#load?.committed === false
  }

  /** Whether this request for a document may leave. */
  allows({ frameId, networkId, redirectedRequestId, request }: Protocol.Fetch.RequestPausedEvent): boolean {
    const url = request.url + (request.urlFragment ?? '')
    if (frameId !== this.#page.id) {
      const asked = new CancellableEvent()
      this.#emitter.emit(redirectedRequestId ? 'will-redirect' : 'will-navigate', asked, url, false)
      return !asked.defaultPrevented
    }
    const load = this.#load
    if (!load || load.id !== networkId) return false
    const event = new CancellableEvent()
    if (redirectedRequestId) {
      this.#emitter.emit('will-redirect', event, url, true)
      if (event.defaultPrevented) return false
      load.url = url
      this.#emitter.emit('did-redirect-navigation', url)
      return true
    }
    if (this.#wanted !== withoutFragment(url)) this.#emitter.emit('will-navigate', event, url, true)
    this.#wanted = undefined
    if (event.defaultPrevented) this.#load = undefined
    else this.#tell(load)
    this.#startIsKnown()
    return !event.defaultPrevented
  }

  /** Waits for the start of a load that the page has already asked for. */
  async begun(): Promise<void> {
    if (!this.#start) return
    await Promise.race([this.#start.promise, sleep(LONGEST_START_MS, undefined, { ref: false })])
    this.#startIsKnown()
  }

  #startIsKnown(): void {
    this.#start?.resolve()
    this.#start = undefined
  }

  end(): void {
    this.#load?.end.reject(new LoadError(this.#load.url, ABORTED))
  }

  #starts(id: string, url: string): void {
    this.end()
    const end = Promise.withResolvers<void>()
    // Only `load` waits for it.
    end.promise.catch(() => {})
    this.#load = { id, url, told: false, committed: false, end }
    this.#start ??= Promise.withResolvers()
  }

  #tell(load: Load): void {
    if (load.told) return
    load.told = true
    this.#emitter.emit('did-start-navigation', load.url, false)
  }

  #commits(frame: Protocol.Page.Frame): void {
    const load = this.#load
    if (!load || frame.loaderId !== load.id) return
    // Blank pages and the like are not asked for.
    this.#tell(load)
    this.#startIsKnown()
    if (frame.unreachableUrl) return this.#fails(load, 'net::ERR_FAILED')
    load.committed = true
    if (this.url === '') this.#page.session.post('Page.resetNavigationHistory')
    this.url = frame.url + (frame.urlFragment ?? '')
    this.title = ''
    this.#emitter.emit('did-navigate', this.url)
  }

  async #finishes(): Promise<void> {
    const load = this.#load
    if (!load?.committed || load.finished) return
    load.finished = true
    const title = await this.#readTitle().catch(() => '')
    if (this.#load !== load) return
    this.title = title
    load.end.resolve()
    this.#emitter.emit('did-finish-load')
  }

  #fails(load: Load, description: string): void {
    this.#load = undefined
    const error = new LoadError(load.url, description)
    load.end.reject(error)
    if (load.told) this.#emitter.emit('did-fail-load', error.code, error.description, load.url)
    this.#startIsKnown()
  }
}

function withoutFragment(url: string): string {
  const { href, hash } = URL.parse(url) ?? { href: url, hash: '' }
  return href.slice(0, href.length - hash.length)
}
