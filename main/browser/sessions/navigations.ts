import { BROWSER_MAX_ERROR_BYTES, BROWSER_MAX_METADATA_BYTES, BROWSER_MAX_TITLE_BYTES } from '../limits.ts'
import { exactBrowserUrl } from '../rules.ts'
import {
  BROWSER_UI_SESSION_OWNER,
  type BrowserNavigationStart,
  type BrowserSessionInfo,
  type BrowserViewEvents,
} from '../types.ts'
import { clampUtf8Bytes } from '../utf8.ts'
import { BrowserOperationFailure } from './failure.ts'
import type { LiveSessions } from './live-sessions.ts'
import { addressOf, infoOf, isNavigating, type Session } from './session.ts'
import type { UiAdmission } from './ui-admission.ts'

/** A page may try it again and again; the last time is told in the end. */
const NOT_OPENED_AGAIN_MS = 1000

/** Follows where the pages go, by order and by themselves. */
export class Navigations {
  readonly #sessions: LiveSessions
  readonly #admission: UiAdmission

  constructor(sessions: LiveSessions, admission: UiAdmission) {
    this.#sessions = sessions
    this.#admission = admission
  }

  /** For the view of a session, which is made just before the session. */
  events(sessionOfView: () => Session): BrowserViewEvents {
    const sessions = this.#sessions
    let notOpenedAgain: NodeJS.Timeout | undefined
    /** Does nothing for a document that the page no longer shows. */
    const whileAt = (sessionId: string, action: (session: Session) => void) => {
      const session = sessionOfView()
      if (session.id === sessionId && sessions.isCurrent(session)) action(session)
    }
    return {
      onNavigationStart: (start) => this.#started(sessionOfView(), start),
      onNavigationUrl: (sessionId, url) => whileAt(sessionId, (session) => this.#moved(session, url)),
      onLoadOk: (sessionId, title) =>
        whileAt(sessionId, (session) =>
          sessions.finishNavigation(session, {
            type: 'load_ok',
            ...(title && { title: clampUtf8Bytes(title, BROWSER_MAX_TITLE_BYTES) }),
          }),
        ),
      onLoadFail: (sessionId, message) =>
        whileAt(sessionId, (session) =>
          sessions.finishNavigation(session, {
            type: 'load_fail',
            message: clampUtf8Bytes(message, BROWSER_MAX_ERROR_BYTES),
          }),
        ),
      onWindowWanted: (url) => {
        const session = sessionOfView()
        // Some open an empty window first, and fill it only when they have it.
        const wanted = exactBrowserUrl(url) ?? session.address.url
        if (wanted) session.wantsToOpen = wanted
        delete session.notOpened
        sessions.tell(session)
      },
      onNotOpened: (url) => {
        const session = sessionOfView()
        // Cut first: to count the bytes of each of a thousand long ones takes too long.
        const begin = url.slice(0, BROWSER_MAX_METADATA_BYTES)
        session.notOpened = clampUtf8Bytes(begin, BROWSER_MAX_METADATA_BYTES)
        delete session.wantsToOpen
        if (notOpenedAgain) return
        sessions.tell(session)
        notOpenedAgain = setTimeout(() => {
          notOpenedAgain = undefined
          sessions.tell(session)
        }, NOT_OPENED_AGAIN_MS).unref()
      },
      onUnexpectedTermination: () => {
        const session = sessionOfView()
        if (!sessions.isCurrent(session)) return
        const message = 'browser renderer terminated unexpectedly'
        sessions.destroy(session, new BrowserOperationFailure('failed', message))
      },
    }
  }

  /** Waits until the page has loaded, wherever its own scripts send it meanwhile. */
  async finished(owner: string, sessionId: string, signal?: AbortSignal): Promise<BrowserSessionInfo> {
    const cancelled = new BrowserOperationFailure('cancelled', 'navigation cancelled')
    if (signal?.aborted) throw cancelled
    const session = this.#sessions.get(owner, sessionId)
    if (session.operation?.kind === 'navigation') {
      const cancel = () => this.#sessions.destroy(session, cancelled)
      signal?.addEventListener('abort', cancel)
      try {
        return (await session.operation.over.promise) ?? infoOf(session)
      } finally {
        signal?.removeEventListener('abort', cancel)
      }
    }
    const { state, lastError } = session.record
    if (state === 'failed') throw new BrowserOperationFailure('failed', lastError ?? 'navigation failed')
    return infoOf(session)
  }

  goto(session: Session, url: string, signal?: AbortSignal): void {
    const sessions = this.#sessions
    sessions.begin(session, 'navigation', signal)
    if (session.view.hasPage() && isPlaceInPage(session.address.url, url)) {
      sessions.end(session)
      session.address = addressOf(url)
      // A load that led nowhere before says nothing about this one.
      if (session.record.state === 'failed') sessions.change(session, { type: 'load_ok' })
      this.#admission.retain('goto', () => session.view.loadUrl(url, session.id))
      return
    }
    try {
      sessions.rotate(session, url)
      const { origin } = session.address
      if (session.owner !== BROWSER_UI_SESSION_OWNER && origin) session.view.setTopLevelOriginGuard(origin)
      sessions.change(session, { type: 'reload' })
      this.load('goto', session, url)
    } catch (error) {
      sessions.destroy(session)
      throw error
    }
  }

  load(kind: 'open' | 'goto', session: Session, url: string): void {
    const loading = session.view.loadUrl(url, session.id)
    this.#admission.retain(kind, () => loading)
    this.#retain(kind, session)
  }

  /** A quit waits for what the operator has set going. */
  #retain(kind: 'open' | 'goto', { owner, id }: Session): void {
    if (owner !== BROWSER_UI_SESSION_OWNER) return
    this.#admission.retain(kind, () => this.finished(owner, id)).catch(() => undefined)
  }

  /** Answers the id of the session that the navigation belongs to. */
  #started(session: Session, start: BrowserNavigationStart): string | undefined {
    const { url, isSameDocument, expectedSessionId } = start
    if (!this.#sessions.isCurrent(session) || !this.#admission.isOpen) return undefined
    if (isSameDocument) {
      this.#moved(session, url)
      return session.id
    }
    if (expectedSessionId !== undefined && expectedSessionId !== session.id) return undefined
    try {
      if (expectedSessionId === undefined) this.#takeOver(session, url)
      else if (isNavigating(session)) session.address = addressOf(url)
      else throw new Error('nobody has asked for this load')
    } catch {
      this.#sessions.destroy(session)
      return undefined
    }
    this.#sessions.change(session, { type: 'load_start' })
    return session.id
  }

  /** The page goes elsewhere by itself, perhaps while it still loads, or because of what somebody does in it. */
  #takeOver(session: Session, url: string): void {
    this.#sessions.rotate(session, url)
    if (isNavigating(session)) {
      this.#sessions.restartDeadline(session)
      return
    }
    this.#sessions.end(session)
    this.#sessions.begin(session, 'navigation')
    this.#retain('goto', session)
  }

  #moved(session: Session, url: string): void {
    session.address = addressOf(url)
    this.#sessions.tell(session)
  }
}

/** Whether the address names a place in the page that is shown. Without a place, the browser loads the page anew. */
function isPlaceInPage(shown: string | undefined, address: string): boolean {
  const [page, place] = (URL.parse(address)?.href ?? '').split('#', 2)
  return place !== undefined && shown?.split('#', 1)[0] === page
}
