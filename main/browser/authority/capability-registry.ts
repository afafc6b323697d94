/*
 * Issues, checks and ends the capabilities by which principals act on web pages, all held in the
 * closure of one function. `issue` files a capability under the digest of its secret; `preflight`
 * and `authorize` find it again through `lookUp`, and `authorize` then admits the request and
 * opens a lease. Each capability gets a callback into the inner `end`, which takes it out of the
 * map, logs it, aborts its uses and tells the outside. Principals and handles are known by object
 * identity, so callers must keep the very objects that they were given.
 */
import { byCodeUnits } from '../../../shared/canvas/text-order.ts'
import {
  BROWSER_CAPABILITY_MAX_AUDIT_EVENTS,
  BROWSER_CAPABILITY_MAX_IN_FLIGHT,
  BROWSER_CAPABILITY_MAX_PER_PRINCIPAL,
  BROWSER_CAPABILITY_MAX_REGISTRY_SIZE,
  BROWSER_CAPABILITY_MAX_TARGETS,
  BROWSER_CAPABILITY_MAX_TTL_MS,
  BROWSER_CAPABILITY_MAX_USES,
} from '../limits.ts'
import { makeBrowserProfileGate } from '../profiles/profile-gate.ts'
import type { BrowserProfileGate } from '../profiles/types.ts'
import { isValidControlRequestId, isValidProfileId } from '../rules.ts'
import { CapabilityAuditLog } from './audit-log.ts'
import { Capability, type PrincipalRecord } from './capability.ts'
import {
  BrowserCapabilityDenied,
  BrowserCapabilityIssueDenied,
  BrowserCapabilityStateDenied,
  denialFor,
  type DenialReason,
  type LeaseAbortReason,
} from './errors.ts'
import { openLease } from './lease.ts'
import { digestOf, isCanonicalSecret, newId, newSecret } from './secrets.ts'
import { normalizeTarget, normalizeUseTarget } from './targets.ts'
import {
  BROWSER_CAPABILITY_ACTIONS,
  type BrowserCapabilityRegistry,
  type CapabilityEnd,
  type CapabilityHandle,
  type CapabilityPrincipal,
  type CapabilitySpec,
  type CapabilityTarget,
  type CapabilityTermination,
  type CapabilityUse,
} from './types.ts'

const DEFAULT_REGISTRY_SIZE = 256
const DEFAULT_PER_PRINCIPAL = 8
const DEFAULT_AUDIT_EVENTS = 1024

interface Options {
  readonly maxCapabilities?: number
  readonly maxCapabilitiesPerPrincipal?: number
  readonly auditCapacity?: number
  readonly profileGate?: Pick<BrowserProfileGate, 'snapshot'>
  /** Called once for each capability that has ended. */
  readonly onTerminate?: (termination: CapabilityTermination) => void
  /** While it answers false, no capability is issued or used, and those that live end. */
  readonly primaryCredentialHealth?: () => boolean
}

/** All that agents may do with web pages, for as long as the application runs. Whoever holds a secret may use it. */
export function makeBrowserCapabilityRegistry(options: Options = {}): BrowserCapabilityRegistry {
  const {
    maxCapabilities = DEFAULT_REGISTRY_SIZE,
    maxCapabilitiesPerPrincipal = DEFAULT_PER_PRINCIPAL,
    auditCapacity = DEFAULT_AUDIT_EVENTS,
    profileGate = makeBrowserProfileGate(),
    onTerminate = () => {},
    primaryCredentialHealth = () => true,
  } = options
  // Checked before anything is built: zero, a fraction or a number above the maximum gives
  // `invalid`, and no registry comes about.
  const areLimitsValid =
    isCount(maxCapabilities, BROWSER_CAPABILITY_MAX_REGISTRY_SIZE) &&
    isCount(maxCapabilitiesPerPrincipal, BROWSER_CAPABILITY_MAX_PER_PRINCIPAL) &&
    isCount(auditCapacity, BROWSER_CAPABILITY_MAX_AUDIT_EVENTS)
  if (!areLimitsValid) throw new BrowserCapabilityIssueDenied('invalid')

  const audit = new CapabilityAuditLog(auditCapacity)
  // Keyed by the object, so a copy with the same ids is a stranger. Being weak, the map keeps no
  // principal alive that nobody else holds.
  const principals = new WeakMap<CapabilityPrincipal, PrincipalRecord>()
  /** By the digest of the secret. The secret itself is not kept. */
  const live = new Map<string, Capability>()
  let isClosed = false

  const isHealthy = () => {
    // A health check that throws counts as a bad answer.
    try {
      return primaryCredentialHealth()
    } catch {
      return false
    }
  }

  // ------------------------------------------------------------------------------------------------ ends

  const end = (digest: string, outcome: CapabilityEnd, abortReason?: LeaseAbortReason) => {
    const capability = live.get(digest)
    // Whoever is no longer in the map has ended already. This is what makes the log entry and the
    // callback come once, even when two causes meet.
    if (!capability) return
    // Leaves the map before its uses are aborted and the outside is told, so that a call coming
    // back in from there no longer finds it.
    live.delete(digest)
    capability.stopClock()
    const ended = { ...capability.handle, revocationGeneration: capability.revocationGeneration }
    audit.add({ kind: 'lifecycle', outcome, ...ended })
    // An end that gives no abort reason leaves the uses alone.
    if (abortReason) for (const use of capability.uses) use.abort(abortReason)
    try {
      onTerminate({ ...ended, reason: outcome })
    } catch {
      // Logged and not thrown on, because `endAll` still has other capabilities to end after this
      // one.
      audit.add({ kind: 'lifecycle', outcome: 'termination_callback_failed', ...ended })
    }
  }

  const endAll = (
    isMeant: (capability: Capability) => boolean,
    outcome: CapabilityEnd,
    abortReason: LeaseAbortReason,
  ) => {
    // Picked out before the first one ends, since each end deletes from the map. The answer counts
    // these.
    const ending = [...live.values()].filter(isMeant)
    for (const capability of ending) capability.end(outcome, abortReason)
    return ending.length
  }

  const reapExpired = () => endAll(({ isExpired }) => isExpired, 'expired', 'expired')

  // One page whose profile the gate answers nothing for holds back the whole set.
  const areProfilesOpen = (pages: readonly CapabilityTarget[]) =>
    pages.every(({ profile }) => profileGate.snapshot(profile))

  // The map is keyed by digest and a handle does not carry one, so this walks through all that
  // live. A copied handle finds nothing.
  const liveOf = (handle: CapabilityHandle) =>
    [...live.values()].find((capability) => capability.handle === handle)

  // ------------------------------------------------------------------------------------------------ uses

  /** Notes the refusal in the log and answers it to be thrown. */
  const denied = (reason: DenialReason, { action, target }: CapabilityUse, capability?: Capability) => {
    // A target that normalizes to nothing is still logged as refused, only without tags. The same
    // goes for the ids when no capability was found.
    const tags = audit.tagsOf(target && normalizeUseTarget(target))
    audit.add({ kind: 'admission', outcome: `denied_${reason}`, ...capability?.handle, action, ...tags })
    return new BrowserCapabilityDenied(reason)
  }

  /** Throws what speaks against the secret, whatever it is to be used for. */
  const lookUp = (secret: string, use: CapabilityUse): Capability => {
    // Asked before anything else, at each look as well as each use. One bad answer ends all that
    // live, so they do not come back when the health does; new ones have to be issued.
    if (!isHealthy()) {
      endAll(() => true, 'revoked_operator', 'revoked')
      throw new BrowserCapabilityDenied('credential')
    }
    if (isClosed) throw denied('closed', use)
    // A secret that is not in canonical form is not even hashed, and is refused in the same way as
    // an unknown one.
    const capability = isCanonicalSecret(secret) ? live.get(digestOf(secret)) : undefined
    if (!capability) throw denied('credential', use)
    if (capability.isExpired) {
      // The refusal is made first and thrown last, so that the log shows it before the end of the
      // capability.
      const expired = denied('expired', use, capability)
      capability.end('expired', 'expired')
      throw expired
    }
    // The capability carries the number that its principal had at issue. If that was 0 and the
    // principal has been revoked since, the record says 1 and the capability is out of date.
    if (capability.revocationGeneration !== capability.principal.revocationGeneration) {
      const revoked = denied('credential', use, capability)
      capability.end('revoked_principal_closed', 'revoked')
      throw revoked
    }
    return capability
  }

  // Without an expected principal the secret and the action are enough. With one, its record must
  // be the one that the capability was issued to; an unknown principal yields `undefined`, which
  // matches no record.
  const allows = (
    { principal, actions }: Capability,
    { action }: CapabilityUse,
    expected?: CapabilityPrincipal,
  ) => actions.includes(action) && (expected === undefined || principals.get(expected) === principal)

  return {
    // Asks about the secret, scope and limits but admits nothing, so no use is spent. It is not
    // without effect, though: refusals are logged, and an expired capability ends here. A yes
    // holds only for this moment, as `authorize` checks again.
    preflight: (secret, action, expectedPrincipal) => {
      const use = { action }
      try {
        const capability = lookUp(secret, use)
        if (!allows(capability, use, expectedPrincipal)) throw denied('scope', use, capability)
        if (capability.remainingUses === 0) throw denied('exhausted', use, capability)
        if (capability.uses.size >= capability.maxInFlight) throw denied('concurrency', use, capability)
        return { ok: true }
      } catch (error) {
        return { ok: false, denial: denialFor(error as BrowserCapabilityDenied) }
      }
    },

    authorize: (secret, use, { requestId, expectedPrincipal }) => {
      const capability = lookUp(secret, use)
      // Stays undefined when the use names no target, which is allowed: the lease can be tied to a
      // page later. If one was named and still nothing comes back, the use is out of scope.
      const target = use.target && capability.authorizeTarget(use.action, use.target)
      const isInScope =
        allows(capability, use, expectedPrincipal) &&
        (target !== undefined || use.target === undefined) &&
        isValidControlRequestId(requestId)
      if (!isInScope) throw denied('scope', use, capability)
      // Comes before the two limits, so a repeated request is called a replay even when no use is
      // left.
      if (capability.hasAdmitted(requestId)) throw denied('replay', use, capability)
      if (capability.uses.size >= capability.maxInFlight) throw denied('concurrency', use, capability)
      if (capability.remainingUses === 0) throw denied('exhausted', use, capability)
      // Only now is the id remembered and a use spent. None of the refusals above costs one.
      capability.admit(requestId)
      return openLease(capability, { action: use.action, target }, audit)
    },

    // ------------------------------------------------------------------------------- issue and revocation

    createPrincipal: () => {
      if (isClosed) throw new BrowserCapabilityIssueDenied('closed')
      const principal = Object.freeze({
        ownerId: newId('owner'),
        principalId: newId('principal'),
        jobId: newId('job'),
      })
      // The principal is frozen, so the number that changes with each revocation lives in a record
      // beside it.
      principals.set(principal, { revocationGeneration: 0 })
      return principal
    },

    issue: (principal, spec) => {
      if (isClosed) throw new BrowserCapabilityIssueDenied('closed')
      if (!isHealthy()) throw new BrowserCapabilityIssueDenied('credential')
      const record = principals.get(principal)
      const scope = normalizeSpec(spec)
      // An unknown principal, a bad spec and a profile that is not open all give the same reason.
      if (!record || !scope || !areProfilesOpen(scope.targets))
        throw new BrowserCapabilityIssueDenied('invalid')

      // Expired ones would count against both limits below, and could keep out a new one for no
      // cause.
      reapExpired()
      const ofPrincipal = [...live.values()].filter((capability) => capability.principal === record)
      if (live.size >= maxCapabilities || ofPrincipal.length >= maxCapabilitiesPerPrincipal) {
        throw new BrowserCapabilityIssueDenied('capacity')
      }

      const secret = newSecret()
      const digest = digestOf(secret)
      // This very object is what `renew`, `revoke` and `dropTargets` ask for later.
      const handle = Object.freeze({ ...principal, auditId: newId('audit') })
      const issuedAt = Date.now()
      const { revocationGeneration } = record
      // Without `ttlMs` the sum is `Infinity`, so no moment reaches `expiresAt`. Issued at 1 000
      // with a life of 60 000, it is 61 000.
      const issued = Object.freeze({
        ...handle,
        ...scope,
        secret,
        handle,
        issuedAt,
        expiresAt: issuedAt + (spec.ttlMs ?? Infinity),
        revocationGeneration,
        maxUses: spec.maxUses,
        maxInFlight: spec.maxInFlight,
      })
      live.set(digest, new Capability(issued, record, (...cause) => end(digest, ...cause)))
      const targetTags = scope.targets.map((target) => audit.tagsOf(target).targetTag!)
      audit.add({ kind: 'issued', outcome: 'issued', ...handle, targetTags, revocationGeneration })
      return issued
    },

    renew: (handle, targets) => {
      const capability = liveOf(handle)
      const pages = normalizePages(targets)
      // Nothing has been changed up to here, so a refused renewal leaves the capability with the
      // pages it had.
      if (!capability || capability.isExpired || !pages || !areProfilesOpen(pages)) return false
      // Has to be worked out before the renewal, after which the new pages would no longer stand
      // out. One that holds A and B and is handed B and C gains C, and only C is logged.
      const gained = pages.filter(({ ref }) => !capability.targetOf(ref))
      capability.renew(pages)
      if (gained.length > 0) {
        const { revocationGeneration } = capability
        const targetTags = gained.map((target) => audit.tagsOf(target).targetTag!)
        audit.add({ kind: 'issued', outcome: 'issued', ...handle, targetTags, revocationGeneration })
      }
      return true
    },

    revoke: (handle, reason = 'operator') => {
      const capability = liveOf(handle)
      capability?.end(`revoked_${reason}`, 'revoked')
      return capability !== undefined
    },

    dropTargets: (handle, refs) => {
      const capability = liveOf(handle)
      // Refs that the capability does not hold are passed over. When none is left, nothing is
      // changed or logged.
      const lost = capability?.targets.filter(({ ref }) => refs.includes(ref)) ?? []
      if (!capability || lost.length === 0) return []
      capability.drop(lost)
      // A capability without pages has no purpose left and ends, and `end` writes the log entry.
      // While pages remain, the entry for the lost ones is written here.
      if (capability.targets.length === 0) {
        capability.end('revoked_superseded', 'revoked')
      } else {
        const { revocationGeneration } = capability
        const targetTags = lost.map((target) => audit.tagsOf(target).targetTag!)
        const outcome = 'revoked_superseded'
        audit.add({ kind: 'lifecycle', outcome, ...handle, targetTags, revocationGeneration })
      }
      return lost
    },

    revokeByProfile: (profile, reason) => {
      // A wrong id or reason throws, so that it is not mistaken for a wipe that met no capability
      // and answers 0.
      if (!isValidProfileId(profile) || reason !== 'profile_wipe') throw new BrowserCapabilityStateDenied()
      // One page on the profile is enough: the whole capability ends, along with its rights to
      // pages on other profiles.
      const isOnProfile = ({ targets }: Capability) => targets.some((target) => target.profile === profile)
      return endAll(isOnProfile, 'revoked_profile_wipe', 'revoked')
    },

    revokePrincipal: (principal, reason = 'principal_closed') => {
      const record = principals.get(principal)
      if (!record) return 0
      // Raised before the ends, so that `lookUp` refuses whatever was issued under the old number.
      // The record stays, and a later `issue` takes the new number.
      record.revocationGeneration++
      return endAll((capability) => capability.principal === record, `revoked_${reason}`, 'revoked')
    },

    reapExpired,
    reapAfterResume: reapExpired,

    close: () => {
      // Set first, so that a callback run by one of the ends cannot have a new capability issued.
      // A second call finds an empty map and answers 0.
      isClosed = true
      return endAll(() => true, 'app_closed', 'app_close')
    },

    // --------------------------------------------------------------------------------------------- reports

    stats: () => {
      // Counts what is in the map without reaping, so one that has expired but not yet been ended
      // is still included.
      const capabilities = [...live.values()]
      return {
        closed: isClosed,
        activeCapabilities: capabilities.length,
        activeLeases: capabilities.reduce((sum, { uses }) => sum + uses.size, 0),
        principalsWithCapabilities: new Set(capabilities.map(({ principal }) => principal)).size,
        auditEvents: audit.size,
      }
    },
    auditSnapshot: () => audit.snapshot(),
  }
}

/** Sorted, or nothing if any part of it is not allowed. */
function normalizeSpec({ actions, targets, ttlMs, maxUses, maxInFlight }: CapabilitySpec) {
  const pages = normalizePages(targets)
  const isValid =
    actions.length > 0 &&
    new Set(actions).size === actions.length &&
    actions.every((action) => BROWSER_CAPABILITY_ACTIONS.includes(action)) &&
    (ttlMs === undefined || isCount(ttlMs, BROWSER_CAPABILITY_MAX_TTL_MS)) &&
    isCount(maxUses, BROWSER_CAPABILITY_MAX_USES) &&
    isCount(maxInFlight, BROWSER_CAPABILITY_MAX_IN_FLIGHT)
  if (!isValid || !pages) return undefined
  // Filtering the full list gives the actions its order, whatever order they were asked in.
  return {
    actions: BROWSER_CAPABILITY_ACTIONS.filter((action) => actions.includes(action)),
    targets: pages,
  }
}

function normalizePages(targets: readonly CapabilityTarget[]): readonly CapabilityTarget[] | undefined {
  const pages = targets.map(normalizeTarget).filter((page) => page !== undefined)
  // Pages that did not normalize have been filtered out, so comparing with the original length
  // catches both faults: of three targets, one malformed or one repeated leaves two refs, and 2 is
  // not 3. An empty list fails the count, which starts at 1.
  const isValid =
    isCount(targets.length, BROWSER_CAPABILITY_MAX_TARGETS) &&
    new Set(pages.map(({ ref }) => ref)).size === targets.length
  // Compared by code units, so the order does not hang on the language of the system.
  return isValid ? pages.toSorted((a, b) => byCodeUnits(a.ref, b.ref)) : undefined
}

/**
 * `NaN`, `Infinity` and fractions fail the first test, so no limit can be set that a comparison
 * would never reach.
 */
const isCount = (value: number, max: number): boolean =>
  Number.isSafeInteger(value) && value >= 1 && value <= max
