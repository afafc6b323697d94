/*
 * Turns an owner and a page target into a session id, either that of a warm session that still
 * fits or that of a new one. An open is checked first without waiting, then joins a pending
 * attempt or starts its own, which prepares the profile, resolves the target again, makes room and
 * only then builds the view. The attempt object is the shared state: a cancel sets a flag in it,
 * and the run looks at that flag after its waits. From the last such look until the session is
 * added there is no further wait, so nothing can come between.
 */
import { messageOf } from '../../../shared/message-of.ts'
import { admitBrowserHostCapability } from '../profiles/host-admission.ts'
import type { BrowserProfileSnapshot } from '../profiles/types.ts'
import { exactBrowserOrigin } from '../rules.ts'
import {
  BROWSER_UI_SESSION_OWNER,
  type BrowserPageTarget,
  type BrowserResult,
  type BrowserSessionInfo,
} from '../types.ts'
import type { Collaborators } from './collaborators.ts'
import { BrowserOperationFailure, refuse } from './failure.ts'
import type { LiveSessions } from './live-sessions.ts'
import type { Navigations } from './navigations.ts'
import { sameTarget, validateTarget } from './page-target.ts'
import { initialBrowserSession } from './session-state.ts'
import { addressOf, infoOf, isNavigating, type Session } from './session.ts'
import type { UiAdmission } from './ui-admission.ts'
import { boundedWarmSessions, warmPoolEvictions } from './warm-pool.ts'

/** An agent may wait so long for an answer before others may have the room of its page. */
const RESTED_MS = 15 * 60_000

/** Looks the page node up again. */
export type RevalidateTarget = () => Promise<BrowserResult<BrowserPageTarget>>

interface Attempt {
  readonly owner: string
  readonly target: BrowserPageTarget
  readonly signal: AbortSignal | undefined
  readonly revalidate: RevalidateTarget | undefined
  /**
   * Set by #prepare once the gate has given a snapshot. Until then #mustBeCurrent has no profile
   * to compare and skips that part.
   */
  profile?: BrowserProfileSnapshot
  isCancelled: boolean
}

interface Options extends Collaborators {
  readonly sessions: LiveSessions
  readonly navigations: Navigations
  readonly admission: UiAdmission
}

/** Opens pages. Those who ask for the same one at the same time get the same one. */
export class OpenAttempts {
  readonly #options: Options
  /**
   * Keyed by the attempt itself, not by owner and ref, so a cancelled run that ends late removes
   * its own entry and not that of a newer attempt for the same page.
   */
  readonly #pending = new Map<Attempt, Promise<string>>()

  constructor(options: Options) {
    this.#options = options
  }

  /** Answers while the page still loads. */
  async open(
    owner: string,
    target: BrowserPageTarget,
    signal?: AbortSignal,
    revalidate?: RevalidateTarget,
  ): Promise<BrowserSessionInfo> {
    const { sessions, profileGate, isAllowedUrl } = this.#options
    // These checks run for those who join a pending attempt as well, since they come before the
    // lookup.
    validateTarget(target, isAllowedUrl)
    this.#admitHost(target)
    if (owner !== BROWSER_UI_SESSION_OWNER && exactBrowserOrigin(target.url) === undefined) {
      throw new BrowserOperationFailure('forbidden', 'automation target has no exact browser origin')
    }
    if (signal?.aborted) throw cancelled()
    if (profileGate.disposition(target.profile) === 'quiescing') throw profileUnavailable()

    // No wait lies between the lookup and the entry that #start makes, so two calls for the same
    // owner and ref cannot both start a run. Whoever joins shares the signal and the revalidation
    // of the first caller.
    const [attempt, opened] =
      this.#pendingFor(owner, target) ??
      this.#start({ owner, target, signal, revalidate, isCancelled: false })
    const sessionId = await opened
    // Needed although #run checks too: a warm session is answered there without a check, and a
    // cancel may arrive between the end of the run and this line.
    this.#mustBeCurrent(attempt)
    return infoOf(sessions.get(owner, sessionId))
  }

  /** Answers how many. */
  cancel(concerns: (attempt: Pick<Attempt, 'owner' | 'target'>) => boolean): number {
    const attempts = [...this.#pending.keys()].filter(concerns)
    for (const attempt of attempts) {
      // The flag stops the run at its next #mustBeCurrent. The entry goes at once, so that a new
      // open of the same page starts afresh instead of joining a run that is bound to fail.
      attempt.isCancelled = true
      this.#pending.delete(attempt)
    }
    return attempts.length
  }

  #pendingFor(owner: string, target: BrowserPageTarget) {
    const pending = [...this.#pending].find(
      ([attempt]) => attempt.owner === owner && attempt.target.ref === target.ref,
    )
    // The ref is the same but, say, the URL was edited while the first attempt still runs. Joining
    // would hand out a page with the old address.
    if (pending && !sameTarget(pending[0].target, target)) {
      throw invalid('canonical page ref resolved to conflicting page metadata')
    }
    return pending
  }

  #start(attempt: Attempt): [Attempt, Promise<string>] {
    // The callback of finally runs in a later microtask, even when a warm session is found at
    // once, so the entry is set before it is deleted.
    const opened = this.#run(attempt).finally(() => this.#pending.delete(attempt))
    this.#pending.set(attempt, opened)
    return [attempt, opened]
  }

  /** Much can happen at each wait: a wipe, a quit, another address on the canvas. */
  async #run(attempt: Attempt): Promise<string> {
    const { sessions, now } = this.#options
    const { owner, target } = attempt
    const warm = sessions.forRef(owner, target.ref)
    if (warm && !isOutdatedFor(target, warm)) {
      warm.lastActiveAt = now()
      return warm.id
    }

    const { partition, maxWarmSessions } = await this.#prepare(attempt)
    await this.#revalidate(attempt)
    // The host was admitted before the waits, and is judged again here just before anything is
    // destroyed or built.
    this.#admitHost(target)
    this.#mustBeCurrent(attempt)
    // The outdated session lives on through the waits, so a failed preparation or a cancel does
    // not cost the owner the page.
    if (warm) sessions.destroy(warm)
    const id = sessions.mintId()
    this.#makeRoom(owner, id, maxWarmSessions)
    return this.#show(attempt, id, partition)
  }

  async #prepare(attempt: Attempt) {
    const { profiles, profileGate, poolLimits } = this.#options
    const { profile } = attempt.target
    try {
      const partition = await profiles.partitionName(profile)
      this.#mustBeCurrent(attempt)
      // From here on #mustBeCurrent also fails when the gate no longer holds this snapshot for
      // current, which covers the two waits below and the revalidation.
      attempt.profile = profileGate.snapshot(profile)
      if (!attempt.profile) throw profileUnavailable()
      const { maxWarmSessions } = await poolLimits()
      this.#mustBeCurrent(attempt)
      await profiles.touchProfile(profile)
      this.#mustBeCurrent(attempt)
      return { partition, maxWarmSessions: boundedWarmSessions(maxWarmSessions) }
    } catch (error) {
      // A cancel or a refused profile keeps its own code. Other errors, such as one from reading
      // the limits, become 'invalid' with their message.
      if (error instanceof BrowserOperationFailure) throw error
      throw invalid(messageOf(error))
    }
  }

  async #revalidate({ target, revalidate }: Attempt): Promise<void> {
    if (!revalidate) return
    // A rejection becomes a refusal, so that both ways of failing leave through the next line.
    const again = await revalidate().catch(() => refuse('failed', 'page ref resolution failed'))
    if (!again.ok) throw new BrowserOperationFailure(again.code, again.message)
    if (!sameTarget(again.data, target)) {
      throw invalid('canonical page target changed before browser session creation')
    }
  }

  /**
   * The owner's own pages make room for the new one, then those of other agents that have rested for long: the longest
   * untouched first, and none in vain.
   */
  #makeRoom(owner: string, id: string, limit: number): void {
    const { sessions, now } = this.#options
    const pool = sessions
      .ofOwner(owner)
      .map(({ id: key, attached, lastActiveAt }) => ({ key, attached, lastActiveAt }))
    const evictions = warmPoolEvictions(pool, id, limit).map((key) => sessions.get(owner, key))
    const others = sessions.besides(owner).filter((session) => session.owner !== owner)
    // The one added is the new page. With limit 4, three sessions of others, one of the owner's
    // and no eviction, 3 + 1 - 0 + 1 - 4 gives 1, so one rested session has to go. With limit 9 it
    // gives -4: nothing is taken and the check below passes.
    const missing = others.length + pool.length - evictions.length + 1 - limit
    const rested = others
      .filter((session) => session.owner !== BROWSER_UI_SESSION_OWNER && !session.operation)
      .filter(({ lastActiveAt }) => now() - lastActiveAt >= RESTED_MS)
      .toSorted((a, b) => a.lastActiveAt - b.lastActiveAt)
      .slice(0, Math.max(0, missing))
    if (rested.length < missing) {
      throw new BrowserOperationFailure(
        'resource_exhausted',
        `warm browser session capacity reached (${limit}); detach a surface before opening another page`,
      )
    }
    for (const session of [...evictions, ...rested]) sessions.destroy(session, madeRoom())
  }

  #show({ owner, target, signal }: Attempt, id: string, partition: string): string {
    const { adapter, sessions, navigations, now } = this.#options
    const address = addressOf(target.url)
    const isOperators = owner === BROWSER_UI_SESSION_OWNER
    // The view is made while this constant is still being set, so its events get a function that
    // reads the session later. An event fired during the adapter call itself would throw.
    const session: Session = {
      owner,
      id,
      target,
      address,
      record: initialBrowserSession,
      attached: false,
      lastActiveAt: now(),
      view: adapter(
        partition,
        navigations.events(() => session),
        isOperators ? undefined : { exactTopLevelOrigin: address.origin },
      ),
    }
    // For the operator, load hands a wait to the admission that finds the session by owner and id
    // and then looks at its navigation. So adding and beginning must come before loading.
    sessions.add(session)
    try {
      sessions.begin(session, 'navigation', signal)
      sessions.change(session, { type: 'open' })
      navigations.load('open', session, target.url)
    } catch (error) {
      sessions.destroy(session)
      throw error
    }
    return id
  }

  #admitHost({ hostId }: BrowserPageTarget): void {
    const admission = admitBrowserHostCapability(hostId, this.#options.hostAuthority)
    if (!admission.ok) throw new BrowserOperationFailure(admission.code, admission.message)
  }

  /**
   * A quit, a cancel, an aborted signal and a changed profile all end in the same 'cancelled'
   * failure.
   */
  #mustBeCurrent({ isCancelled, signal, profile }: Attempt): void {
    const { admission, profileGate } = this.#options
    const isCurrent = admission.isOpen && !isCancelled && !signal?.aborted
    if (!isCurrent || (profile && !profileGate.isCurrent(profile))) throw cancelled()
  }
}

/**
 * A page is opened afresh when it has another address on the canvas by now. So is the operator's when it never came up,
 * and an agent's when it has left its site, as for a blank page.
 */
function isOutdatedFor(target: BrowserPageTarget, warm: Session): boolean {
  if (!sameTarget(warm.target, target)) return true
  // One that still loads counts as coming up, so a second open does not start it over.
  if (warm.owner === BROWSER_UI_SESSION_OWNER) return !(isNavigating(warm) || warm.view.hasPage())
  // A page that has moved to another path of the same origin is reused where it stands, not sent
  // back to the address of the card.
  return warm.address.origin !== exactBrowserOrigin(target.url)
}

const madeRoom = () =>
  new BrowserOperationFailure(
    'not_found',
    'the page was closed to make room for another one, since it was untouched for longest',
  )
const invalid = (message: string) => new BrowserOperationFailure('invalid', message)
const cancelled = () => new BrowserOperationFailure('cancelled', 'navigation cancelled')
const profileUnavailable = () => new BrowserOperationFailure('forbidden', 'browser profile is unavailable')
