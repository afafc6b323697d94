/*
 * Keeps one seat for each agent process, with a capability for the pages that its canvas opens to
 * it. An admission reads the canvas, then renews or issues without awaiting; a change of the
 * canvas takes lost pages away and closes their sessions. Pages are added only by an admission,
 * never by a change. Both paths share the seats and the change counter: each notes the counter
 * before it reads, and discards what it read if its canvas has changed since.
 */
import { isDeepStrictEqual } from 'node:util'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import { admitProcessIdentity, getProcessIdentityMap } from '../../process/index.ts'
import type { ProcessPrincipal } from '../../process/index.ts'
import type { BrowserStationAdmission } from '../profiles/types.ts'
import { connectedPages } from './connected-pages.ts'
import {
  type EdgeScope,
  type EdgeScopeSources,
  findEdgeScope,
  NOT_MINTED,
  NotAdmitted,
} from './edge-scope.ts'
import { BrowserCapabilityIssueDenied } from './errors.ts'
import {
  BROWSER_CAPABILITY_ACTIONS,
  type BrowserCapabilityRegistry,
  type CapabilityPrincipal,
  type CapabilityTarget,
  type EdgeGrantAdmission,
  type EdgeGrantService,
  type EdgeRevocationReceipt,
  type IssuedCapability,
} from './types.ts'

/**
 * Renewing sets the count back, so this limits the uses between two admissions and not those of
 * the agent's whole life.
 */
const EDGE_GRANT_MAX_USES = 4096
const EDGE_GRANT_MAX_IN_FLIGHT = 8
/** How often the canvas may change under one request before it is refused. */
const ADMISSION_ATTEMPTS = 3
/** Agents at work change their tasks many times a second. */
const WORK_CHANGE_PAUSE_MS = 250
const UNREADABLE_PAUSE_MS = 1000

interface Dependencies extends EdgeScopeSources {
  readonly capabilities: Pick<
    BrowserCapabilityRegistry,
    'createPrincipal' | 'issue' | 'renew' | 'revoke' | 'dropTargets'
  >
  /**
   * May reject, which counts as an unclear answer and leaves the grant in place.
   */
  readonly admitStation: () => Promise<BrowserStationAdmission>
  readonly sessions: {
    readonly destroyOwnerTargetSessions: (owner: string, ref: string, reason: string) => number
  }
  readonly processes?: ReturnType<typeof getProcessIdentityMap>
}

/** One agent process, for as long as it runs. */
interface Seat {
  /**
   * Made for the first capability and kept for later ones, so the agent's expectedPrincipal stays
   * the same when its capability is replaced.
   */
  principal?: CapabilityPrincipal
  grant?: Grant
  /**
   * Set once and never cleared. The seat has left the map by then, so a new request of the same
   * process gets a new seat, while an admission still under way sees the mark here.
   */
  isOver?: boolean
}

/**
 * Replaced as a whole and never changed in place, so the grant from before a loss can still tell
 * which canvas and agent a receipt is about.
 */
interface Grant {
  readonly capability: IssuedCapability
  readonly scope: EdgeScope
}

export function makeEdgeGrantService(dependencies: Dependencies): EdgeGrantService {
  const { capabilities, sessions, processes = getProcessIdentityMap() } = dependencies
  const seats = new Map<string, Seat>()
  /** When each canvas changed last, counted in changes. */
  const changedAt = new Map<string, number>()
  const waitingCanvases = new Set<string>()
  let changes = 0
  let receipts: readonly EdgeRevocationReceipt[] = []

  // With the counter noted at 4, a change of another canvas raises it to 5 but leaves this canvas
  // at, say, 3, and 3 > 4 is false. A change of this canvas marks it 5, and what was read is
  // discarded. A canvas without a mark counts as 0.
  const hasChangedSince = (canvasName: string, moment: number) => (changedAt.get(canvasName) ?? 0) > moment

  // ---------------------------------------------------------------------------------------------- giving

  const admitPrincipal = async (principal: ProcessPrincipal): Promise<EdgeGrantAdmission> => {
    const key = processKeyOf(principal)
    const seat: Seat = seats.get(key) ?? {}
    // Stored before the first await, so that requests at once share the seat and the end of the
    // process can reach it.
    seats.set(key, seat)
    try {
      const { capability, scope } = await admit(seat, principal)
      return {
        ok: true,
        secret: capability.secret,
        expectedPrincipal: seat.principal!,
        principal,
        targetCount: scope.targets.length,
        unusable: scope.unusable,
      }
    } catch (error) {
      if (!(error instanceof NotAdmitted)) throw error
      return { ok: false, denial: error.denial, message: error.message }
    }
  }

  const admit = async (seat: Seat, principal: ProcessPrincipal): Promise<Grant> => {
    for (let attempt = 0; attempt < ADMISSION_ATTEMPTS && !seat.isOver; attempt++) {
      // Noted before the first await. Taken later, it would already include a change that the
      // scope has missed.
      const before = changes
      const scope = await findEdgeScope(principal, dependencies)
      const station = await dependencies.admitStation().catch(() => NO_STATION)
      if (!station.ok) {
        if (!station.isUnclear) revoke(seat)
        throw new NotAdmitted('station_not_ready', station.message)
      }
      // Nothing is awaited between this check and the end of renew, so the scope cannot grow old
      // in between.
      if (!seat.isOver && !hasChangedSince(scope.canvasName, before)) return renew(seat, scope)
    }
    // Also the answer when the process ended during the admission.
    throw new NotAdmitted(
      'not_connected',
      'canvas changed during browser edge admission — retry against the current graph',
    )
  }

  /**
   * An agent keeps the pages that are still as they were, and gets the others anew. Nothing is awaited here, so two
   * requests at once get the same.
   */
  const renew = (seat: Seat, scope: EdgeScope): Grant => {
    const had = seat.grant?.scope.targets ?? []
    // Compares whole targets and not refs. If shop now leads to another origin and news is
    // unchanged, only news is kept; shop is dropped with its session and comes back through the
    // renewal.
    const kept = scope.targets.filter((target) => had.some((old) => isDeepStrictEqual(old, target)))
    takeAllBut(new Set(kept.map(({ ref }) => ref)), seat)
    // Read only now, since the step before may have replaced the grant or removed it.
    const { grant } = seat
    if (grant && capabilities.renew(grant.capability.handle, scope.targets)) {
      return (seat.grant = { ...grant, scope })
    }
    // Comes before the issue, so that a refusal there leaves the seat empty and not with a
    // capability that could not be renewed.
    revoke(seat)
    return (seat.grant = { capability: issue(seat, scope.targets), scope })
  }

  const issue = (seat: Seat, targets: readonly CapabilityTarget[]): IssuedCapability => {
    try {
      seat.principal ??= capabilities.createPrincipal()
      return capabilities.issue(seat.principal, {
        actions: BROWSER_CAPABILITY_ACTIONS,
        targets,
        maxUses: EDGE_GRANT_MAX_USES,
        maxInFlight: EDGE_GRANT_MAX_IN_FLIGHT,
      })
    } catch (error) {
      const reason = error instanceof BrowserCapabilityIssueDenied ? error.reason : undefined
      if (reason === 'capacity') throw new NotAdmitted(reason, 'browser authority capacity reached')
      if (reason === 'closed') throw new NotAdmitted(reason, 'browser authority is closed')
      // Errors of other kinds end here too, so the caller sees a denial and no exception.
      throw new NotAdmitted('not_connected', NOT_MINTED)
    }
  }

  // ---------------------------------------------------------------------------------------------- taking

  const revoke = (seat: Seat) => {
    const { grant } = seat
    seat.grant = undefined
    if (grant) capabilities.revoke(grant.capability.handle, 'superseded')
  }

  const dismiss = (seat: Seat) => {
    seat.isOver = true
    revoke(seat)
  }

  /** The pages that are left stay open. */
  const takeAllBut = (kept: ReadonlySet<string>, seat: Seat): readonly EdgeRevocationReceipt[] => {
    const { grant } = seat
    const lost = grant?.scope.targets.filter(({ ref }) => !kept.has(ref)).map(({ ref }) => ref) ?? []
    if (!grant || lost.length === 0) return []
    const { capability, scope } = grant
    const targets = scope.targets.filter(({ ref }) => kept.has(ref))
    // The scope shrinks along with the capability. With no page left the grant goes altogether,
    // and the next admission issues a new one.
    seat.grant = targets.length > 0 ? { capability, scope: { ...scope, targets } } : undefined
    // The registry gives up the targets before their sessions are closed. closePage gets the old
    // grant, as the seat may have none by now.
    return capabilities.dropTargets(capability.handle, lost).map((target) => closePage(target, grant))
  }

  const closePage = (
    { ref, hostId }: CapabilityTarget,
    { capability, scope }: Grant,
  ): EdgeRevocationReceipt => {
    const about = { canvasName: scope.canvasName, pageRef: ref, hostId, callerNodeId: scope.agentId }
    // Sessions can be ended from here only on this station's own host. Elsewhere the capability
    // has lost the page all the same, but the receipt does not claim that its sessions are closed.
    if (hostId !== dependencies.station()?.hostId || !dependencies.admitBrowserHost(hostId).ok) {
      return { ...about, status: 'not_confirmed', detail: `not confirmed on host ${hostId}` }
    }
    // The audit id owns the sessions, so another agent's session on the same page stays open.
    const ended = endSessions(capability.auditId, ref)
    const what = ended > 0 ? `revoked ${ended} session(s)` : 'capability revoked'
    return { ...about, status: 'confirmed', detail: `${what} on host ${hostId}` }
  }

  /** A page that gave no sign of its end is taken from the agent all the same. */
  const endSessions = (owner: string, ref: string) => {
    try {
      return sessions.destroyOwnerTargetSessions(owner, ref, 'browser edge revoked')
    } catch {
      // Throwing would leave the remaining pages and seats of this change unvisited. With 0 the
      // receipt says only that the capability was revoked.
      return 0
    }
  }

  const seatsOn = (canvasName: string) =>
    [...seats.values()].filter(({ grant }) => grant?.scope.canvasName === canvasName)

  /** Without a document the canvas is gone. */
  const apply = (canvasName: string, doc: CanvasDoc | undefined) =>
    seatsOn(canvasName).flatMap((seat) => {
      const pages = doc ? connectedPages({ canvasName, doc }, seat.grant!.scope.agentId) : []
      return takeAllBut(new Set(pages.map(({ ref }) => ref)), seat)
    })

  const lookSoon = (canvasName: string, pauseMs: number) => {
    // A look already planned serves later changes too and is not pushed back, so a steady stream
    // of changes cannot hold it off.
    if (seatsOn(canvasName).length === 0 || waitingCanvases.has(canvasName)) return
    waitingCanvases.add(canvasName)
    setTimeout(() => void lookAgain(canvasName), pauseMs).unref()
  }

  const lookAgain = async (canvasName: string) => {
    // Done before the read, so that a change arriving during it can plan another look and is not
    // lost.
    waitingCanvases.delete(canvasName)
    const before = changes
    const documents = await dependencies.liveDocuments().catch(() => undefined)
    // A change of the canvas itself has been applied by now, and these documents may be older.
    if (hasChangedSince(canvasName, before)) return
    // Only a read that succeeded may take pages. A canvas missing from its answer is gone, whereas
    // a failed read says nothing about it.
    if (documents) apply(canvasName, documents.find((document) => document.canvasName === canvasName)?.doc)
    // Nobody can use the pages meanwhile: each request looks at the canvas itself.
    else lookSoon(canvasName, UNREADABLE_PAUSE_MS)
  }

  processes.subscribe((principal) => {
    const key = processKeyOf(principal)
    const seat = seats.get(key)
    seats.delete(key)
    if (seat) dismiss(seat)
  })

  return {
    admitPrincipal,
    admitSocket: async (socket) => {
      const identity = await admitProcessIdentity(socket, processes)
      return identity.ok ? admitPrincipal(identity.principal) : identity
    },

    callerOf: async (socket) => {
      const identity = await admitProcessIdentity(socket, processes)
      // Both answers are strings. A key is the text of a JSON array and so begins with a bracket.
      return identity.ok ? processKeyOf(identity.principal) : identity.denial
    },

    invalidateCanvas: (canvasName, detail) => {
      if (detail) {
        // The mark makes admissions and looks that began earlier discard the documents they have
        // read.
        changedAt.set(canvasName, ++changes)
        return (receipts = apply(canvasName, detail.next))
      }
      lookSoon(canvasName, WORK_CHANGE_PAUSE_MS)
      // Nothing has been taken yet, and the receipts of an earlier change must not pass for those
      // of this one.
      return (receipts = [])
    },
    clear: () => {
      const all = [...seats.values()]
      // Admissions still under way hold their seat themselves, find it marked as over, and issue
      // nothing.
      seats.clear()
      all.forEach(dismiss)
      receipts = []
    },
    lastRevocationReceipts: () => receipts,
  }
}

const NO_STATION = {
  ok: false,
  message: 'station browser admission is unavailable',
  isUnclear: true,
} as const

/**
 * A field left out becomes null and keeps its place: an agentKey of local:eve alone gives
 * ["local:eve",null,null,null], so the same name in another field makes another key.
 */
const processKeyOf = ({ agentKey, bindingId, canvasName, nodeId }: ProcessPrincipal): string =>
  JSON.stringify([agentKey, bindingId, canvasName, nodeId])
