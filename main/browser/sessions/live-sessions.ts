import {
  BROWSER_CAPTURE_TIMEOUT_MS,
  BROWSER_EVAL_TIMEOUT_MS,
  BROWSER_MAX_ACTIVE_OPERATIONS,
  BROWSER_MAX_ACTIVE_OPERATIONS_PER_SESSION,
  BROWSER_NAVIGATION_TIMEOUT_MS,
} from '../limits.ts'
import { isValidBrowserSessionId } from '../rules.ts'
import { BROWSER_UI_SESSION_OWNER, type BrowserSessionInfo } from '../types.ts'
import type { Collaborators } from './collaborators.ts'
import { BrowserOperationFailure, noSession } from './failure.ts'
import { reduceBrowserSession, type BrowserSessionEvent } from './session-state.ts'
import { addressOf, infoOf, isNavigating, type Session, type SessionOperation } from './session.ts'
import { quietly, type ViewTeardowns, type ViewWitness } from './view-teardowns.ts'

const TIMEOUT_MS = {
  navigation: BROWSER_NAVIGATION_TIMEOUT_MS,
  eval: BROWSER_EVAL_TIMEOUT_MS,
  screenshot: BROWSER_CAPTURE_TIMEOUT_MS,
}
/** A page that was told to stop loading is ready at once, unless it hangs itself. */
const STOP_MS = 2000
const MINT_ATTEMPTS = 32

export type LoadEnd = Extract<BrowserSessionEvent, { type: 'load_ok' | 'load_fail' }>

interface Options extends Pick<Collaborators, 'generateSessionId' | 'push'> {
  /** An id that a stopped page had. */
  readonly wasUsed: (sessionId: string) => boolean
  readonly teardowns: ViewTeardowns
  /** Hears of every page that comes, goes, shows or leaves the window. */
  readonly changed: () => void
}

/** All pages that are open, what they are busy with, and the one way in which they end. */
export class LiveSessions {
  readonly #options: Options
  readonly #byId = new Map<string, Session>()
  /** Why pages of agents have ended that they had not ended themselves, by owner and then by reference. */
  readonly #ends = new Map<string, Map<string, string>>()

  constructor(options: Options) {
    this.#options = options
  }

  /** The one whose document changed last comes last. */
  all(): readonly Session[] {
    return [...this.#byId.values()]
  }

  ofOwner(owner: string): readonly Session[] {
    return this.all().filter((session) => session.owner === owner)
  }

  /** Those that a page of this owner has to share with. Agents take nothing from the operator, but what he has closed. */
  besides(owner: string): readonly Session[] {
    if (owner === BROWSER_UI_SESSION_OWNER) return this.ofOwner(owner)
    return this.all().filter((session) => session.owner !== BROWSER_UI_SESSION_OWNER || session.attached)
  }

  forRef(owner: string, ref: string): Session | undefined {
    return this.ofOwner(owner).find(({ target }) => target.ref === ref)
  }

  /** Another owner's page is as good as none. */
  get(owner: string, sessionId: string): Session {
    const session = this.#byId.get(sessionId)
    if (session?.owner !== owner) throw noSession(sessionId)
    return session
  }

  isCurrent(session: Session): boolean {
    return this.#byId.get(session.id) === session
  }

  /** Nothing for a page that is open, was never open or was ended on purpose. */
  whyEnded(owner: string, ref: string): string | undefined {
    return this.#ends.get(owner)?.get(ref)
  }

  /** The owner is gone, and nobody will ask for him any more. */
  forget(owner: string): void {
    this.#ends.delete(owner)
  }

  add(session: Session): void {
    this.#ends.get(session.owner)?.delete(session.target.ref)
    this.#byId.set(session.id, session)
    this.#options.changed()
  }

  mintId(): string {
    for (let attempt = 0; attempt < MINT_ATTEMPTS; attempt++) {
      const id = this.#options.generateSessionId()
      if (isValidBrowserSessionId(id) && !this.#byId.has(id) && !this.#options.wasUsed(id)) return id
    }
    throw new BrowserOperationFailure('failed', 'could not mint a unique browser session id')
  }

  /** Another document: whoever knew the page by its old id has to look again. */
  rotate(session: Session, url: string): void {
    const id = this.mintId()
    this.#byId.delete(session.id)
    session.id = id
    session.address = addressOf(url)
    delete session.wantsToOpen
    delete session.notOpened
    this.#byId.set(id, session)
  }

  change(session: Session, event: BrowserSessionEvent): void {
    if (!this.isCurrent(session)) return
    const record = reduceBrowserSession(session.record, event)
    if (record === session.record) return
    session.record = record
    this.tell(session)
  }

  tell(session: Session): void {
    if (session.owner === BROWSER_UI_SESSION_OWNER && this.isCurrent(session)) {
      this.#options.push(infoOf(session))
      this.#options.changed()
    }
  }

  /** The page does one thing at a time, and a session ends with what takes too long or is called off. */
  begin(session: Session, kind: SessionOperation['kind'], signal?: AbortSignal): SessionOperation {
    if (!this.isCurrent(session)) throw noSession(session.id)
    const cancelled = new BrowserOperationFailure('cancelled', `${kind} cancelled`)
    if (signal?.aborted) {
      this.destroy(session, cancelled)
      throw cancelled
    }
    if (session.operation) {
      throw exhausted(
        `session already has ${BROWSER_MAX_ACTIVE_OPERATIONS_PER_SESSION} powerful operation in flight`,
      )
    }
    const busy = this.besides(session.owner).filter(({ operation }) => operation)
    if (busy.length >= BROWSER_MAX_ACTIVE_OPERATIONS) {
      throw exhausted(`browser operation capacity reached (${BROWSER_MAX_ACTIVE_OPERATIONS})`)
    }
    const cancel = () => this.destroy(session, cancelled)
    signal?.addEventListener('abort', cancel, { once: true })
    const operation: SessionOperation = {
      kind,
      timer: this.#deadline(session, kind),
      forgetSignal: () => signal?.removeEventListener('abort', cancel),
      over: Promise.withResolvers(),
    }
    // Not everybody who begins something waits for it here.
    operation.over.promise.catch(() => undefined)
    session.operation = operation
    return operation
  }

  /** The whole time again, for a navigation that another one has replaced. */
  restartDeadline(session: Session): void {
    const { operation } = session
    if (!operation) return
    clearTimeout(operation.timer)
    operation.timer = this.#deadline(session, operation.kind)
  }

  /** Lets the page do the next thing. Answers those who wait for this one. */
  end(session: Session, outcome?: BrowserSessionInfo | BrowserOperationFailure): void {
    const { operation } = session
    if (!operation) return
    delete session.operation
    clearTimeout(operation.timer)
    operation.forgetSignal()
    if (outcome instanceof Error) operation.over.reject(outcome)
    else operation.over.resolve(outcome)
  }

  /** The page is there, or it is not: the session lives on either way. */
  finishNavigation(session: Session, event: LoadEnd): void {
    if (!isNavigating(session)) return
    this.change(session, event)
    const failure = event.type === 'load_fail' && new BrowserOperationFailure('failed', event.message)
    this.end(session, failure || infoOf(session))
  }

  /** The one way in which a session ends. What its profile keeps stays. */
  destroy(session: Session, failure?: BrowserOperationFailure): ViewWitness {
    if (this.isCurrent(session)) {
      const { owner, target } = session
      // What was called off is known to whoever did it.
      if (failure && failure.code !== 'cancelled' && owner !== BROWSER_UI_SESSION_OWNER) {
        this.#ends.set(owner, (this.#ends.get(owner) ?? new Map()).set(target.ref, failure.message))
      }
      this.end(session, failure ?? noSession(session.id))
      quietly(() => this.change(session, { type: 'destroy' }))
      this.#byId.delete(session.id)
      this.#options.changed()
      if (session.attached) quietly(() => session.view.detach())
    }
    return this.#options.teardowns.end(session.view)
  }

  /** The operator sees that his page still loads, and ends it himself. A form that is cut off is sent twice. */
  #deadline(session: Session, kind: SessionOperation['kind']): NodeJS.Timeout | undefined {
    if (kind === 'navigation' && session.owner === BROWSER_UI_SESSION_OWNER) return undefined
    const ms = TIMEOUT_MS[kind]
    const message = `${kind} timed out after ${ms}ms`
    const giveUp = () => void this.destroy(session, new BrowserOperationFailure('timeout', message))
    const late = () => {
      const { operation, view } = session
      if (kind !== 'navigation' || !operation || !view.hasArrived()) return giveUp()
      // One thing that hangs is no reason to lose all the rest.
      quietly(() => view.stopLoading())
      operation.timer = setTimeout(giveUp, STOP_MS)
    }
    return setTimeout(late, ms)
  }
}

const exhausted = (message: string) => new BrowserOperationFailure('resource_exhausted', message)
