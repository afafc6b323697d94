/*
 * Gives callers one front for opening, steering, reading and ending browser pages that belong to
 * an owner. A call on a page finds its session by owner and id, checks its input, then works on
 * the view; a `BrowserOperationFailure` thrown on the way comes back as a refusal with the same
 * code. Evaluations and screenshots hold the session's single operation slot while they run.
 * Ending pages by owner, by profile or on quit cancels the matching open attempts first and then
 * goes through `#destroy`. A quit closes the admission before it drains.
 */
import type {
  BrowserOverview,
  BrowserProfileRow,
  BrowserStopReceipt,
  BrowserSurfaceConfig,
  BrowserWipeReceipt,
} from '../../../shared/ipc/records/browser.ts'
import {
  BROWSER_MAX_EVAL_CODE_BYTES,
  BROWSER_MAX_SCREENSHOT_BYTES,
  BROWSER_MAX_URL_BYTES,
} from '../limits.ts'
import { admitBrowserHostCapability } from '../profiles/host-admission.ts'
import { BrowserProfileError } from '../profiles/profile-error.ts'
import type { BrowserHostAdmission, StationIdentity } from '../profiles/types.ts'
import { isValidProfileId } from '../rules.ts'
import {
  BROWSER_UI_SESSION_OWNER,
  type BrowserAuthorizationSnapshot,
  type BrowserBounds,
  type BrowserPageTarget,
  type BrowserResult,
  type BrowserSessionInfo,
  type BrowserUiDrainReceipt,
  type BrowserUiShutdownPrecommit,
} from '../types.ts'
import { isUtf8WithinLimit } from '../utf8.ts'
import type { Collaborators } from './collaborators.ts'
import { decodeEvalEnvelope } from './eval-envelope.ts'
import { answer, answerNow, BrowserOperationFailure, refuse } from './failure.ts'
import { LiveSessions } from './live-sessions.ts'
import { Navigations } from './navigations.ts'
import { OpenAttempts, type RevalidateTarget } from './open-attempts.ts'
import { urlNotAllowed } from './page-target.ts'
import type { BrowserSessionEvent } from './session-state.ts'
import { Overview } from './overview.ts'
import { addressOf, authorizationOf, infoOf, isNavigating, type Session } from './session.ts'
import { Stops } from './stops.ts'
import { shuttingDown, UiAdmission, type UiOperation } from './ui-admission.ts'
import { ViewTeardowns, type ViewWitness, whenViewsAreGone } from './view-teardowns.ts'

interface QuiescenceSummary {
  readonly pendingOpensInvalidated: number
  readonly sessionsDestroyed: number
  readonly viewsDestroyed: number
}

/** What a script gave, or where the page goes that it has sent elsewhere. */
export type BrowserEvaluation = { readonly result: unknown } | { readonly navigated: BrowserSessionInfo }

/** Some pages gave no sign of their end. They are no longer anybody's all the same. */
export class BrowserOwnerSessionTeardownFailure extends Error {
  readonly code = 'browser_owner_session_teardown_failed'
  /**
   * Counts sessions whose view gave no witness. They are already out of the live sessions, so a
   * second call for the same owner does not find them again.
   */
  readonly failureCount: number

  constructor(failureCount: number) {
    super('browser owner session teardown did not complete cleanly')
    this.failureCount = failureCount
  }
}

/**
 * All live pages of this machine: those that the operator sees and those of the agents. Each belongs to one owner, and
 * for all others it does not exist. An operation that fails says so in its result.
 */
export class BrowserSessionService {
  readonly #options: Collaborators
  readonly #admission = new UiAdmission()
  readonly #teardowns = new ViewTeardowns(this.#admission)
  readonly #sessions: LiveSessions
  readonly #navigations: Navigations
  readonly #opens: OpenAttempts
  readonly #stops: Stops
  readonly #overview: Overview
  #drain: Promise<BrowserUiDrainReceipt> | undefined

  constructor(options: Collaborators) {
    this.#options = options
    // The two closures below read `#stops` and `#overview`, which get their values only further
    // down. That works because `LiveSessions` merely stores its options when it is built; calling
    // either closure before the constructor is through would hit an undefined field.
    this.#sessions = new LiveSessions({
      ...options,
      // Keeps `mintId` from giving a new page the id of a stopped one, which
      // `stoppedAuthorizationSnapshotForOwner` still looks up by that id.
      wasUsed: (id) => this.#stops.has(id),
      teardowns: this.#teardowns,
      changed: () => this.#overview.look(),
    })
    this.#overview = new Overview({ ...options, sessions: this.#sessions })
    this.#stops = new Stops(this.#sessions)
    this.#navigations = new Navigations(this.#sessions, this.#admission)
    this.#opens = new OpenAttempts({
      ...options,
      sessions: this.#sessions,
      navigations: this.#navigations,
      admission: this.#admission,
    })
  }

  // ------------------------------------------------------------------------------------------ one page

  /** Answers while the page still loads. A page that is open already is answered as it is. */
  openForOwner(
    owner: string,
    target: BrowserPageTarget,
    signal?: AbortSignal,
    revalidate?: RevalidateTarget,
  ): Promise<BrowserResult<BrowserSessionInfo>> {
    return this.#admission.run('open', () =>
      answer(() => this.#opens.open(owner, target, signal, revalidate)),
    )
  }

  /** The answer carries the session's new id, if the address leads to another document. */
  gotoForOwner(
    owner: string,
    sessionId: string,
    url: string,
    signal?: AbortSignal,
  ): BrowserResult<BrowserSessionInfo> {
    return this.#whileOpen(() => {
      const session = this.#sessions.get(owner, sessionId)
      // Counts UTF-8 bytes, not characters, and comes before the checks that have to read the
      // address.
      if (!isUtf8WithinLimit(url, BROWSER_MAX_URL_BYTES)) {
        throw invalid('navigation URL exceeds the hard limit')
      }
      if (!this.#options.isAllowedUrl(url)) throw urlNotAllowed(url)
      // An address can pass `isAllowedUrl` and still have no origin, so this is a check of its
      // own.
      if (addressOf(url).origin === undefined) {
        throw new BrowserOperationFailure('forbidden', `url has no exact browser origin: ${url}`)
      }
      if (isNavigating(session)) throw invalid('a top-level navigation is already in flight')
      // Set only after every check has passed: a refused navigation does not make the page look
      // recently used.
      session.lastActiveAt = this.#options.now()
      // Nothing is awaited here. The answer describes the session just after the start, and the
      // end of loading is learned through `awaitNavigationTerminalForOwner`.
      this.#navigations.goto(session, url, signal)
      return infoOf(session)
    })
  }

  /** Waits until the page has loaded. */
  awaitNavigationTerminalForOwner(
    owner: string,
    sessionId: string,
    signal?: AbortSignal,
  ): Promise<BrowserResult<BrowserSessionInfo>> {
    return answer(() => this.#navigations.finished(owner, sessionId, signal))
  }

  /** Runs a script in the page and brings back what it gives, as JSON, or where it has sent the page. */
  evalForOwner(
    owner: string,
    sessionId: string,
    source: string,
    signal?: AbortSignal,
  ): Promise<BrowserResult<BrowserEvaluation>> {
    return this.#admitted('eval', async () => {
      const session = this.#sessions.get(owner, sessionId)
      // `begin` would refuse an occupied slot with `resource_exhausted`. Asking here first gives a
      // running navigation the code `invalid`, and leaves the session as it was.
      if (isNavigating(session)) throw invalid('cannot evaluate while top-level navigation is in flight')
      if (!isUtf8WithinLimit(source, BROWSER_MAX_EVAL_CODE_BYTES)) {
        throw invalid('eval source exceeds the hard limit')
      }
      const run = await this.#inPage(session, 'eval', signal, () => session.view.executeScript(source))
      // `run` is a wrapper, so a script that gives nothing is not mistaken for a page that has
      // left. `LiveSessions.rotate` changes the id on this same session object, so `infoOf`
      // reports the new one.
      return run ? decodeEvalEnvelope(run.value) : { navigated: infoOf(session) }
    })
  }

  screenshotForOwner(
    owner: string,
    sessionId: string,
    signal?: AbortSignal,
  ): Promise<BrowserResult<{ readonly png: Uint8Array }>> {
    return this.#admitted('screenshot', async () => {
      const session = this.#sessions.get(owner, sessionId)
      if (isNavigating(session)) throw invalid('cannot capture while top-level navigation is in flight')
      const shot = await this.#inPage(session, 'screenshot', signal, () => session.view.capturePagePng())
      if (!shot) throw new BrowserOperationFailure('cancelled', 'the page went elsewhere meanwhile')
      const png = shot.value
      // A picture of exactly the limit still passes. One that is too large is dropped, but the
      // session stays open.
      if (png.length > BROWSER_MAX_SCREENSHOT_BYTES) {
        throw new BrowserOperationFailure('result_too_large', 'screenshot exceeds the hard result limit')
      }
      if (png.length === 0) {
        throw new BrowserOperationFailure(
          'failed',
          `capture produced no pixels — session ${sessionId} is detached; open its surface and retry`,
        )
      }
      return { png }
    })
  }

  /** Ends the page. What its profile keeps stays. */
  stopForOwner(owner: string, sessionId: string): Promise<BrowserResult<BrowserStopReceipt>> {
    return this.#admitted('stop', () => this.#stops.stop(owner, sessionId))
  }

  /** Takes the page off the window. It runs on. */
  closeForOwner(owner: string, sessionId: string): BrowserResult<BrowserSessionInfo> {
    // Does not ask the admission, unlike `setBounds`, so a page can still be taken off the window
    // once a quit has begun.
    return answerNow(() => {
      const session = this.#sessions.get(owner, sessionId)
      if (session.attached) session.view.detach()
      // Cleared before `change`, which may tell listeners, and because `besides` counts the
      // operator's pages by this flag. If `detach` throws, the flag stays true and the caller gets
      // a refusal.
      session.attached = false
      session.lastActiveAt = this.#options.now()
      this.#sessions.change(session, { type: 'detach' })
      return infoOf(session)
    })
  }

  /** Shows the operator's page at this place of the window. */
  setBounds(sessionId: string, bounds: BrowserBounds): BrowserResult<BrowserSessionInfo> {
    return this.#whileOpen(() => {
      // The owner is fixed, so an agent's session id is answered with `not_found` here.
      const session = this.#sessions.get(BROWSER_UI_SESSION_OWNER, sessionId)
      session.lastActiveAt = this.#options.now()
      if (session.attached) {
        session.view.setBounds(bounds)
      } else {
        // Attached before the flag is set: if this throws, the next call tries to attach again
        // instead of only moving a view that is not in the window.
        session.view.attach(bounds)
        session.attached = true
        this.#sessions.change(session, comeBack(session))
        // `change` stays silent when the event leaves the record as it is, yet the page has come
        // into the window. When the record does change, the listener hears twice, so it has to
        // bear a repeat.
        this.#sessions.tell(session)
      }
      return infoOf(session)
    })
  }

  /**
   * Leaves `lastActiveAt` alone, so asking for the state does not count as use.
   */
  stateForOwner(owner: string, sessionId: string): BrowserResult<BrowserSessionInfo> {
    return answerNow(() => infoOf(this.#sessions.get(owner, sessionId)))
  }

  /**
   * An owner without pages gets an empty list, not a refusal. The order is that of
   * `LiveSessions.all`.
   */
  listForOwner(owner: string): BrowserResult<readonly BrowserSessionInfo[]> {
    return { ok: true, data: this.#sessions.ofOwner(owner).map(infoOf) }
  }

  sessionIdForRefForOwner(owner: string, ref: string): string | undefined {
    return this.#sessions.forRef(owner, ref)?.id
  }

  /** Why a page that the agent had open is there no more, unless it has ended it itself. */
  whyEndedForOwner(owner: string, ref: string): string | undefined {
    return this.#sessions.whyEnded(owner, ref)
  }

  authorizationSnapshotForOwner(
    owner: string,
    sessionId: string,
  ): BrowserResult<BrowserAuthorizationSnapshot> {
    return answerNow(() => authorizationOf(this.#sessions.get(owner, sessionId)))
  }

  /**
   * Asks `#stops`, because `authorizationSnapshotForOwner` answers `not_found` as soon as the
   * session is no longer live.
   */
  stoppedAuthorizationSnapshotForOwner(
    owner: string,
    sessionId: string,
  ): BrowserResult<BrowserAuthorizationSnapshot> {
    return answerNow(() => this.#stops.snapshot(owner, sessionId))
  }

  // ------------------------------------------------------------------------------- profiles and machine

  listProfiles(): Promise<BrowserResult<readonly BrowserProfileRow[]>> {
    return this.#admitted('profiles-read', async () => {
      const { profiles, defaultProfile } = await this.#options.profiles.readState()
      // Fields that do not apply are left out rather than set to undefined or false. A profile `a`
      // with an empty label that is also the default becomes `{ id: 'a', default: true }`.
      return profiles.map(({ id, label }) => ({
        id,
        ...(label && { label }),
        ...(id === defaultProfile && { default: true }),
      }))
    })
  }

  async wipeProfile(profileId: string): Promise<BrowserResult<BrowserWipeReceipt>> {
    // Checked before the admission is asked, so a bad id gets `invalid` even during a quit.
    if (!isValidProfileId(profileId)) return refuse('invalid', 'invalid browser profile id')
    return this.#admitted('profile-wipe', async () => {
      // Translated here because `answer` knows only `BrowserOperationFailure` and would turn a
      // profile error into plain `failed`, losing its code.
      const { status } = await this.#options.profiles.wipeProfile(profileId).catch((error: unknown) => {
        throw wipeFailure(error)
      })
      return status === 'complete'
        ? { profileId, status, recovery: 'complete' }
        : { profileId, status, recovery: 'pending_restart' }
    })
  }

  surfaceConfig(): Promise<BrowserResult<BrowserSurfaceConfig>> {
    return this.#admitted('surface-config', async () => {
      // Picks the two fields by name, so anything else the limits may carry does not reach the
      // caller.
      const { maxVisibleSurfaces, maxWarmSessions } = await this.#options.poolLimits()
      return { maxVisibleSurfaces, maxWarmSessions }
    })
  }

  overview(): Promise<BrowserOverview> {
    return this.#overview.read()
  }

  /** For a limit that is another one now. */
  poolLimitsChanged(): void {
    this.#overview.look()
  }

  stationIdentity(): StationIdentity | undefined {
    return this.#options.hostAuthority.station()
  }

  /** Whether pages of this host run on this machine. */
  admitAutomationHost(hostId: string): BrowserHostAdmission {
    return admitBrowserHostCapability(hostId, this.#options.hostAuthority)
  }

  // ----------------------------------------------------------------------------------------- many pages

  /** Closes a profile before its wipe. Answers at once; `completion` tells when its pages are really gone. */
  beginProfileQuiescence(profile: string, reason = 'browser profile quiesced') {
    // The gate is asked first: if it refuses, no open attempt has been cancelled and no page has
    // ended.
    const block = this.#options.profileGate.begin(profile)
    if (!block.ok) return BLOCK_REFUSALS[block.code]
    const pendingOpensInvalidated = this.#opens.cancel(({ target }) => target.profile === profile)
    const sessions = this.#sessions.all().filter(({ target }) => target.profile === profile)
    const lingering = this.#stops.lingering(profile)
    // Pages stopped earlier may still have a view on its way out, and the profile is not free
    // until those are gone too. With two live sessions and one lingering view, `sessionsDestroyed`
    // is 2 and `viewsDestroyed` is 3.
    const witnesses = [...this.#destroy(sessions, reason), ...lingering]
    const summary: QuiescenceSummary = Object.freeze({
      pendingOpensInvalidated,
      sessionsDestroyed: sessions.length,
      viewsDestroyed: witnesses.length,
    })
    // Wrapped in `answer`, so it does not reject: a view that fails to go shows up as a refusal
    // that the caller must look at. The counts are fixed now, before the views are gone.
    const completion = answer(() => whenViewsAreGone(witnesses).then(() => summary))
    // The block passes to the caller; nothing in this class lifts it.
    return {
      ok: true,
      data: Object.freeze({ block: block.data, completion }),
    } as const
  }

  /** Answers how many pages ended, or throws a `BrowserOwnerSessionTeardownFailure`. */
  destroyOwnerSessions(owner: string, reason = 'browser authority revoked'): number {
    this.#opens.cancel((attempt) => attempt.owner === owner)
    try {
      // Throws only after all sessions of the owner have been destroyed, so a failure does not
      // leave the rest running.
      return this.#tearDown(this.#sessions.ofOwner(owner), reason)
    } finally {
      // Runs after a failed teardown too, or the end reasons kept for this owner would outlive
      // him.
      this.#sessions.forget(owner)
    }
  }

  /** The same for one page node; the owner's other pages stay. */
  destroyOwnerTargetSessions(owner: string, ref: string, reason = 'browser edge revoked'): number {
    // Reasons for earlier ends are kept here, since the owner lives on and may still ask
    // `whyEndedForOwner`.
    this.#opens.cancel((attempt) => attempt.owner === owner && attempt.target.ref === ref)
    const sessions = this.#sessions.ofOwner(owner).filter(({ target }) => target.ref === ref)
    return this.#tearDown(sessions, reason)
  }

  // ---------------------------------------------------------------------------------------------- quit

  /** False from the moment when a quit begins. */
  get isUiAdmissionOpen(): boolean {
    return this.#admission.isOpen
  }

  /** A quit waits for this as well. */
  retainUiIngress<Value>(kind: UiOperation, operation: () => Promise<Value>): Promise<Value> {
    return this.#admission.retain(kind, operation)
  }

  /** Nothing new begins from here on. Called again without harm. */
  beginUiShutdown(): BrowserUiShutdownPrecommit {
    // Attempts still under way are called off as well; closing the admission concerns what would
    // come later.
    this.#opens.cancel(() => true)
    return this.#admission.close(this.#options.now())
  }

  /** Ends every page and waits for all that is under way. */
  drainUiOnQuit(reason = 'browser UI shutdown'): Promise<BrowserUiDrainReceipt> {
    this.beginUiShutdown()
    // Calls that overlap share one drain, and the reason given by the first one counts. The field
    // is cleared once the drain settles, so a later call drains afresh.
    this.#drain ??= this.#drainOnce(reason).finally(() => (this.#drain = undefined))
    return this.#drain
  }

  async #drainOnce(reason: string): Promise<BrowserUiDrainReceipt> {
    this.#teardowns.endAgain()
    // The sessions are listed when the admission calls back, not before, so pages added up to that
    // moment are ended as well.
    const drained = await this.#admission.drain(() => this.#destroy(this.#sessions.all(), reason).length)
    // Read after the wait, to include views that failed during the drain. One such failure makes
    // the receipt unclean even if `drained.clean` is true.
    const teardownWitnessFailures = this.#teardowns.failures
    return Object.freeze({
      ...drained,
      clean: drained.clean && teardownWitnessFailures === 0,
      teardownWitnessFailures,
    })
  }

  // ------------------------------------------------------------------------------------------ inner parts

  #admitted<Data>(kind: UiOperation, operation: () => Promise<Data>): Promise<BrowserResult<Data>> {
    // `answer` sits inside `run`, so the admission sees a promise that resolves to a result even
    // when the operation fails.
    return this.#admission.run(kind, () => answer(operation))
  }

  /**
   * For work that is done when it returns, so there is nothing for a quit to wait for and a look
   * at `isOpen` is enough.
   */
  #whileOpen<Data>(operation: () => Data): BrowserResult<Data> {
    return this.#admission.isOpen ? answerNow(operation) : shuttingDown()
  }

  /** Nothing when the page has gone elsewhere meanwhile: the answer counts only if it is still the one that was asked. */
  async #inPage<Value>(
    session: Session,
    kind: 'eval' | 'screenshot',
    signal: AbortSignal | undefined,
    run: () => Promise<Value>,
  ): Promise<{ readonly value: Value } | undefined> {
    session.lastActiveAt = this.#options.now()
    // Takes the slot before the script or capture starts. If it throws, nothing has run in the
    // page; a signal that is already aborted also destroys the session.
    const operation = this.#sessions.begin(session, kind, signal)
    // Resolves to undefined when the operation is ended without a failure from elsewhere. A
    // timeout, an abort or a teardown rejects `over`, and the race passes that failure on.
    const left = operation.over.promise.then(() => undefined)
    // The admission holds the run itself, not the race, so a quit still waits for a script whose
    // caller has been answered already.
    const done = this.#admission.retain(kind, run).then((value) => ({ value }))
    try {
      return await Promise.race([done, left])
    } finally {
      // By now the operation may have been ended from elsewhere and the slot taken by a newer one.
      // Without this comparison the newer one would be ended in its place.
      if (session.operation === operation) this.#sessions.end(session)
    }
  }

  #destroy(sessions: readonly Session[], reason: string): readonly ViewWitness[] {
    // With the code `cancelled`, `LiveSessions.destroy` notes no end reason, so `whyEndedForOwner`
    // does not report these ends.
    const failure = new BrowserOperationFailure('cancelled', reason)
    return sessions.map((session) => this.#sessions.destroy(session, failure))
  }

  #tearDown(sessions: readonly Session[], reason: string): number {
    // An undefined witness means that the view gave no sign of its end. Of three sessions with one
    // such view, all three are gone and the error carries a count of 1.
    const unseen = this.#destroy(sessions, reason).filter((witness) => witness === undefined)
    if (unseen.length > 0) throw new BrowserOwnerSessionTeardownFailure(unseen.length)
    return sessions.length
  }
}

/** A page that still loads, or never came up, is not ready because it shows again. */
function comeBack(session: Session): BrowserSessionEvent {
  const { state, lastError } = session.record
  // A plain `reattach` would pass over the load that is still running.
  if (state === 'detached' && isNavigating(session)) return { type: 'load_start' }
  // Needs both an error and a view without a page. If an older page is still there, it can be
  // shown, and the session reattaches. The old message goes along so that it is not lost.
  if (state === 'detached' && lastError && !session.view.hasPage()) {
    return { type: 'load_fail', message: lastError }
  }
  return { type: 'reattach' }
}

/**
 * Keyed by the codes of `profileGate.begin`. A second quiescence of the same profile gives `busy`,
 * which callers see as `resource_exhausted`.
 */
const BLOCK_REFUSALS = {
  invalid: refuse('invalid', 'browser profile is invalid'),
  busy: refuse('resource_exhausted', 'browser profile is already quiescing'),
  deleted: refuse('forbidden', 'browser profile is unavailable'),
}

const invalid = (message: string) => new BrowserOperationFailure('invalid', message)

/**
 * Text of an unknown error is replaced by a general message. Of the profile codes, `pending_wipe`,
 * `io` and `corrupt` are translated and the others pass unchanged, so a new one must also be a
 * `BrowserErrorCode`.
 */
function wipeFailure(error: unknown): BrowserOperationFailure {
  if (!(error instanceof BrowserProfileError)) {
    return new BrowserOperationFailure('failed', 'browser profile wipe failed')
  }
  const { code, message } = error
  if (code === 'pending_wipe') return new BrowserOperationFailure('resource_exhausted', message)
  return new BrowserOperationFailure(code === 'io' || code === 'corrupt' ? 'failed' : code, message)
}
