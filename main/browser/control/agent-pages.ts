/*
 * Carries out what an agent asks of its pages: listing them, opening, steering, scripting,
 * photographing, closing and stopping. Two records have to agree, the session service's view of
 * which session is on a page and the lease's note of which session (its generation) the agent was
 * given. Open and goto bring the lease up to date, while close and stop take the note away. An
 * action first compares the session's snapshot with the lease, then calls the service, and looks
 * again where a wait has passed and content is to be handed out. Failed service results become a
 * ControlRefusal in `taken`, so the methods read as straight lines.
 */
import type {
  ControlEvaluation,
  ControlPage,
  ControlPicture,
} from '../../../shared/browser/control-protocol.ts'
import { addressNotAllowed } from '../../../shared/browser/refused-address.ts'
import { parseNodeRef } from '../../../shared/canvas/node-ref.ts'
import type { BrowserProfileRow, BrowserStopReceipt } from '../../../shared/ipc/records/browser.ts'
import type { BrowserLease, CapabilityTarget, CapabilityUseTarget } from '../authority/types.ts'
import { exactBrowserOrigin } from '../rules.ts'
import type { BrowserSessionService } from '../sessions/browser-session-service.ts'
import { type PageTargetResolver, sameTarget } from '../sessions/page-target.ts'
import type {
  BrowserAuthorizationSnapshot,
  BrowserPageTarget,
  BrowserResult,
  BrowserSessionInfo,
} from '../types.ts'
import { ControlRefusal } from './envelope.ts'
import { capabilityDenied, type Use } from './lease.ts'
import { leavePicture } from './pictures.ts'

export interface AgentPagesOptions {
  readonly sessions: BrowserSessionService
  readonly resolvePageTarget: PageTargetResolver
  /**
   * The control server prepares this folder before it starts to listen.
   */
  readonly pictureFolder: string
}

/**
 * What agents do with their pages. An agent's sessions are owned by its capability, so it never meets those of others;
 * and since anything can change at each wait, the page is checked against the lease before it is touched and before
 * anything of it is given away.
 */
export class AgentPages {
  readonly #options: AgentPagesOptions
  readonly #sessions: BrowserSessionService

  constructor(options: AgentPagesOptions) {
    this.#options = options
    this.#sessions = options.sessions
  }

  // --------------------------------------------------------------------------------------------- what there is

  async profiles({ lease }: Use): Promise<readonly BrowserProfileRow[]> {
    const profiles = taken(await this.#sessions.listProfiles())
    // A profile is named only if a page in scope uses it, so an empty scope gives an empty list.
    return profiles.filter(({ id }) => lease.scope.some(({ profile }) => profile === id))
  }

  async sessions({ lease }: Use): Promise<readonly BrowserSessionInfo[]> {
    const sessions = taken(this.#sessions.listForOwner(lease.auditId))
    // A session that the lease does not know yet, such as one that began when a script followed a
    // link, stays out of the list until the agent opens the page again.
    return sessions.filter(({ ref, sessionId }) => this.#openOn(lease, ref) === sessionId)
  }

  /** With those that cannot be opened, so that the agent learns why. */
  async pages({ lease, unusable }: Use): Promise<readonly ControlPage[]> {
    const found = await Promise.all(lease.scope.map(({ ref }) => this.#options.resolvePageTarget(ref)))
    // The canvas may have changed since the lease was given. A page that no longer resolves, or
    // now has another host, profile or origin, is left out without failing the list.
    const usable = found.flatMap((page) => (page.ok && isInScope(lease.scope, page.data) ? page.data : []))
    return [
      ...usable.flatMap((page) =>
        shownPage(
          page,
          this.#openOn(lease, page.ref),
          this.#sessions.whyEndedForOwner(lease.auditId, page.ref),
        ),
      ),
      ...unusable.flatMap((page) => shownPage(page)),
    ]
  }

  /** The session that the agent has open on a page, as long as the page is still where the agent left it. */
  #openOn(lease: BrowserLease, ref: string): string | undefined {
    // With the lease on session A and the page moved on to session B, the answer is undefined. It
    // is undefined as well when neither side knows a session.
    const sessionId = this.#sessions.sessionIdForRefForOwner(lease.auditId, ref)
    return sessionId === lease.boundGenerationInScope(ref) ? sessionId : undefined
  }

  // ------------------------------------------------------------------------------------------ going somewhere

  async open({ ref }: { readonly ref: string }, use: Use): Promise<BrowserSessionInfo> {
    const { lease, unusable } = use
    // Looked for before the scope, because the agent should hear that the address is the trouble
    // and not just that it has no right.
    const refused = unusable.find((page) => page.ref === ref)
    if (refused) throw new ControlRefusal('forbidden', addressNotAllowed(refused.url))
    if (!lease.scope.some((target) => target.ref === ref)) throw capabilityDenied()
    // Kept as a function because the target is looked up anew after the waits; the service is
    // given it too.
    const resolve = () => this.#options.resolvePageTarget(ref)
    const target = taken(await resolve())
    if (target.ref !== ref) throw capabilityDenied()
    // On a first open the lease has no generation for the page, and `useOf` then leaves that field
    // out.
    lease.checkTarget(useOf(target, [target.url], lease.boundGenerationInScope(ref)))

    // Read before opening, as this is the only way to tell later whether the page was already
    // there.
    const before = this.#sessions.sessionIdForRefForOwner(lease.auditId, ref)
    const opened = await this.#sessions.openForOwner(lease.auditId, target, use.signal, resolve)
    if (!opened.ok) {
      // If only the room for another page is missing, the agent keeps the one that it has.
      if (opened.code !== 'resource_exhausted') this.#end(lease, ref, 'browser open failed closed')
      // The result is a failure here, so `taken` throws and nothing is returned.
      return taken(opened)
    }
    // Without an earlier session `before` is undefined, which equals no session id, so the page
    // counts as new.
    const wasOpen = opened.data.sessionId === before
    try {
      // A page that was there before a link led nowhere is still there.
      if (!wasOpen) mustHaveLoaded(await this.#settled(ref, use))
      // The node may have been pointed elsewhere during the load. Its target must still equal the
      // one that was checked against the lease.
      const isSamePage = sameTarget(taken(await resolve()), target)
      // Looking up the target took time in which the page may have moved on, so it has to come to
      // rest once more before its snapshot is judged.
      const page = await this.#settled(ref, use)
      // Only the origin is compared, not the whole address: a site may send its visitor from / to
      // /welcome, but not to another site.
      const { hostId, profile, origin } = this.#snapshot(lease, page.sessionId)
      const isAsAsked =
        hostId === target.hostId && profile === target.profile && origin === exactBrowserOrigin(target.url)
      if (!isSamePage || !isAsAsked) throw capabilityDenied()
      return page
    } catch (error) {
      // A page that was there before survives a refusal such as a timeout or a failed lookup. It
      // is ended if the refusal is `forbidden` or the error is of another kind, and a new page is
      // ended on any error.
      const isAccident = wasOpen && error instanceof ControlRefusal && error.tag !== 'forbidden'
      if (!isAccident) this.#end(lease, ref, 'browser open authorization failed')
      throw error
    }
  }

  async goto(
    { sessionId, url }: { readonly sessionId: string; readonly url: string },
    use: Use,
  ): Promise<BrowserSessionInfo> {
    // The destination is checked together with the present origin before anything is loaded.
    const { ref } = this.#pin(use.lease, sessionId, url)
    const gone = taken(this.#sessions.gotoForOwner(use.lease.auditId, sessionId, url, use.signal))
    // Going elsewhere can replace the session. The lease must learn the new id at once, or the
    // agent would be locked out of its own page.
    this.#note(use.lease, ref, gone.sessionId)
    return mustHaveLoaded(await this.#settled(ref, use))
  }

  /** Waits until the page rests, and notes its session. Many pages send their visitor on as soon as they are there. */
  async #settled(ref: string, { lease, signal }: Use): Promise<BrowserSessionInfo> {
    const owner = lease.auditId
    for (;;) {
      // Asked anew in each round, because a redirect can put another session on the same page
      // while this one waits.
      const sessionId = this.#sessions.sessionIdForRefForOwner(owner, ref)
      if (sessionId === undefined) throw new ControlRefusal('not_found', 'the page has ended')
      if (!this.#snapshot(lease, sessionId).navigationInFlight) {
        this.#note(lease, ref, sessionId)
        return taken(this.#sessions.stateForOwner(owner, sessionId))
      }
      const end = await this.#sessions.awaitNavigationTerminalForOwner(owner, sessionId, signal)
      const isThere = this.#sessions.sessionIdForRefForOwner(owner, ref) !== undefined
      // A navigation that failed while the page still has a session is no reason to give up: the
      // next round finds either a newer navigation or a resting page whose state says `failed`.
      // Any other failure, cancelling among them, is thrown.
      if (!end.ok && !(end.code === 'failed' && isThere)) taken(end)
    }
  }

  #note(lease: BrowserLease, ref: string, sessionId: string): void {
    const known = lease.boundGeneration(ref)
    // Nothing known: bind. Known A and now B: roll from A to B. Known A and still A: leave it.
    if (known === undefined) lease.bindGeneration(ref, sessionId)
    else if (known !== sessionId) lease.rollGeneration(ref, known, sessionId)
  }

  /** What becomes of one page says nothing about the others. */
  #end({ auditId }: BrowserLease, ref: string, reason: string): void {
    this.#sessions.destroyOwnerTargetSessions(auditId, ref, reason)
  }

  // --------------------------------------------------------------------------------------------- in the page

  async eval(
    { sessionId, code }: { readonly sessionId: string; readonly code: string },
    { lease, signal }: Use,
  ): Promise<ControlEvaluation> {
    this.#pin(lease, sessionId)
    const evaluation = taken(await this.#sessions.evalForOwner(lease.auditId, sessionId, code, signal))
    // The script may have run for long, so the right is tested again before its result leaves. If
    // the page went elsewhere instead, there is no result to protect, and the old session is no
    // longer the one to compare with.
    if ('result' in evaluation) this.#pin(lease, sessionId)
    return evaluation
  }

  async screenshot(
    { sessionId }: { readonly sessionId: string },
    { lease, signal }: Use,
  ): Promise<ControlPicture> {
    this.#pin(lease, sessionId)
    const { png } = taken(await this.#sessions.screenshotForOwner(lease.auditId, sessionId, signal))
    // Handed to `leavePicture`, so that the right is tested where the file is made and no picture
    // stays behind for an agent that has lost the page meanwhile.
    const mayKeep = () => {
      signal.throwIfAborted()
      this.#pin(lease, sessionId)
    }
    const path = await leavePicture(this.#options.pictureFolder, png, mayKeep).catch((error: unknown) => {
      // File system errors carry a text such as ENOSPC as their code. Those are logged and
      // answered in general words; refusals and aborts, whose code is not a text, pass through
      // unchanged.
      if (typeof (error as NodeJS.ErrnoException).code !== 'string') throw error
      console.error('[browser-control] screenshot:', error)
      throw new ControlRefusal('failed', 'screenshot persistence failed')
    })
    return { path, bytes: png.length }
  }

  /** The agent lets go of the page, which stays as it is until it is opened again. */
  async close({ sessionId }: { readonly sessionId: string }, { lease }: Use): Promise<BrowserSessionInfo> {
    const { ref } = this.#pin(lease, sessionId)
    const closed = taken(this.#sessions.closeForOwner(lease.auditId, sessionId))
    // Comes after the service has agreed. If closing throws, the agent still holds the page.
    lease.unbindGeneration(ref, sessionId)
    return closed
  }

  async stop({ sessionId }: { readonly sessionId: string }, { lease }: Use): Promise<BrowserStopReceipt> {
    const owner = lease.auditId
    const live = this.#sessions.authorizationSnapshotForOwner(owner, sessionId)
    // A stopped session is still accepted, so that stopping twice gives a receipt both times. If
    // it is in neither place, the error of the live lookup is the one thrown.
    const stopped = live.ok ? live : this.#sessions.stoppedAuthorizationSnapshotForOwner(owner, sessionId)
    const snapshot = taken(stopped.ok ? stopped : live)
    // The lease may have no note of a session that has already stopped, so a generation is only
    // demanded of a live one.
    lease.checkTarget(useOf(snapshot, [snapshot.origin], live.ok ? snapshot.generation : undefined))
    const receipt = taken(await this.#sessions.stopForOwner(owner, sessionId))
    // The agent may have opened the page afresh since this session stopped. The note of the newer
    // session must then stay.
    if (lease.boundGeneration(snapshot.ref) === sessionId) lease.unbindGeneration(snapshot.ref, sessionId)
    return receipt
  }

  /** The page must be the one that the agent has open, at an address that it was given. */
  #pin(lease: BrowserLease, sessionId: string, destination?: string): BrowserAuthorizationSnapshot {
    const snapshot = this.#snapshot(lease, sessionId)
    // An absent destination is left out and not passed as undefined, which `useOf` would refuse.
    const addresses = [snapshot.origin, ...(destination === undefined ? [] : [destination])]
    lease.checkTarget(useOf(snapshot, addresses, snapshot.generation))
    return snapshot
  }

  /**
   * The owner is part of the lookup, so the id of another's session is answered as if there were
   * none.
   */
  #snapshot({ auditId }: BrowserLease, sessionId: string): BrowserAuthorizationSnapshot {
    return taken(this.#sessions.authorizationSnapshotForOwner(auditId, sessionId))
  }
}

/**
 * Gives a list of one page, or of none if its ref cannot be read, to suit `flatMap`. An undefined
 * session id becomes null through the default and so survives in JSON.
 */
function shownPage(page: BrowserPageTarget, sessionId: string | null = null, closed?: string): ControlPage[] {
  const { ref, nodeId, hostId, url, profile } = page
  const node = parseNodeRef(ref)
  if (!node.ok) return []
  const { canvasName: canvas } = node.value
  return [{ ref, sessionId, canvas, nodeId, hostId, url, profile, ...(closed && { closed }) }]
}

function taken<Data>(result: BrowserResult<Data>): Data {
  if (result.ok) return result.data
  throw new ControlRefusal(result.code, result.message)
}

function mustHaveLoaded(page: BrowserSessionInfo): BrowserSessionInfo {
  if (page.state !== 'failed') return page
  throw new ControlRefusal('failed', page.lastError ?? 'navigation failed')
}

function useOf(
  { ref, hostId, profile }: Pick<BrowserPageTarget, 'ref' | 'hostId' | 'profile'>,
  addresses: readonly (string | undefined)[],
  generation?: string,
): CapabilityUseTarget {
  // A single address without an exact origin refuses the whole use.
  const origins = addresses.map((address) => exactBrowserOrigin(address ?? '') ?? refuse())
  // Two addresses of one site give one entry, and sorting makes the list the same in whatever
  // order they came.
  const exactOrigins = [...new Set(origins)].toSorted()
  return { ref, hostId, profile, exactOrigins, ...(generation !== undefined && { generation }) }
}

/**
 * A function, because `throw` cannot stand to the right of `??`.
 */
function refuse(): never {
  throw capabilityDenied()
}

/**
 * One grant has to match in everything: the ref of one and the origin of another do not add up.
 */
const isInScope = (scope: readonly CapabilityTarget[], page: BrowserPageTarget): boolean =>
  scope.some(
    ({ ref, hostId, profile, exactOrigins }) =>
      ref === page.ref &&
      hostId === page.hostId &&
      profile === page.profile &&
      exactOrigins.includes(exactBrowserOrigin(page.url) ?? ''),
  )
