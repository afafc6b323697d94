/*
 * Carries one admitted use of a capability from its admission entry in the audit log to its
 * completion entry. `openLease` puts the use into `capability.uses` and returns a lease whose
 * methods share the page in `pinned`, the flag `isOver` and the `generations`, which belong to the
 * capability and not to the lease. Access to a generation passes through `grantedPage` or
 * `pinnedPage`, so a lease that was released or aborted can neither read nor change one.
 */
import { isDeepStrictEqual } from 'node:util'
import { isValidBrowserSessionId } from '../rules.ts'
import type { CapabilityAuditLog } from './audit-log.ts'
import { type Capability, isListAction, type UseInFlight } from './capability.ts'
import {
  BrowserCapabilityDenied,
  BrowserCapabilityLeaseAbort,
  BrowserCapabilityStateDenied,
} from './errors.ts'
import { newId } from './secrets.ts'
import { normalizeUseTarget } from './targets.ts'
import type { BrowserLease, CapabilityAuditOutcome, CapabilityTarget, CapabilityUse } from './types.ts'

/** Begins a use that has been admitted. */
export function openLease(
  capability: Capability,
  { action, target }: CapabilityUse,
  audit: CapabilityAuditLog,
): BrowserLease {
  const { handle, generations } = capability
  const about = { ...handle, useId: newId('use'), action }
  const controller = new AbortController()
  let pinned = target
  let isOver = false

  const use: UseInFlight = {
    // A getter, because `checkTarget` may set `pinned` later and a copied value would stay at the
    // target of admission.
    get target() {
      return pinned
    },
    // Settles before it aborts the signal: a listener that calls `release` then finds `isOver` set
    // and writes no second completion.
    abort: (reason) => {
      settle(`aborted_${reason}`)
      controller.abort(new BrowserCapabilityLeaseAbort(reason))
    },
  }
  capability.uses.add(use)
  audit.add({ kind: 'admission', outcome: 'admitted', ...about, ...audit.tagsOf(target) })

  // The use leaves `uses` before the size is tested. With no uses remaining and two in flight, the
  // first to settle leaves one behind, and the second ends the capability.
  const settle = (outcome: CapabilityAuditOutcome) => {
    isOver = true
    capability.uses.delete(use)
    audit.add({ kind: 'completion', outcome, ...about, ...audit.tagsOf(pinned) })
    if (capability.remainingUses === 0 && capability.uses.size === 0) capability.end('exhausted')
  }

  const release: BrowserLease['release'] = (outcome = 'success') => {
    if (!isOver) settle(outcome)
  }

  const grantedPage = (ref: string): CapabilityTarget => {
    // `isOver` is read anew after this, since an ending that calls `use.abort` sets it.
    if (!isOver && capability.isExpired) capability.end('expired', 'expired')
    const page = isOver ? undefined : capability.targetOf(ref)
    if (!page) throw new BrowserCapabilityStateDenied()
    return page
  }

  const pinnedPage = (ref: string): CapabilityTarget => {
    const page = grantedPage(ref)
    demand(pinned?.ref === ref)
    return page
  }

  const note = (outcome: CapabilityAuditOutcome, page: CapabilityTarget, generation: string) =>
    audit.add({ kind: 'generation', outcome, ...about, ...audit.tagsOf({ ...page, generation }) })

  return {
    ...handle,
    action,
    target,
    scope: capability.targets,
    expiresAt: capability.expiresAt,
    remainingUses: capability.remainingUses,
    signal: controller.signal,

    checkTarget: (presented) => {
      if (isOver) throw new BrowserCapabilityDenied('scope')
      const deny = (reason: 'expired' | 'scope') => {
        const tags = audit.tagsOf(normalizeUseTarget(presented))
        audit.add({ kind: 'admission', outcome: `denied_${reason}`, ...handle, action, ...tags })
        return new BrowserCapabilityDenied(reason)
      }
      // The denial is logged before `end`, so it precedes whatever the ending adds to the log.
      if (capability.isExpired) {
        const denied = deny('expired')
        capability.end('expired', 'expired')
        throw denied
      }
      const page = capability.authorizeTarget(action, presented)
      // A pinned page must come back deeply equal, so the same `ref` with other origins is refused
      // too. The refusal settles the lease as failed, and later checks stop at `isOver`.
      if (!page || (pinned && !isDeepStrictEqual(page, pinned))) {
        const denied = deny('scope')
        release('failed')
        throw denied
      }
      pinned = page
      return page
    },

    boundGeneration: (ref) => generations.get(pinnedPage(ref).ref),
    // Unlike `boundGeneration`, this reads any granted page, pinned or not, which is why the
    // action is restricted.
    boundGenerationInScope: (ref) => {
      demand(action === 'open' || isListAction(action))
      return generations.get(grantedPage(ref).ref)
    },
    bindGeneration: (ref, generation) => {
      const page = pinnedPage(ref)
      demand(action === 'open' && !generations.has(ref) && isValidBrowserSessionId(generation))
      generations.set(ref, generation)
      note('generation_bound', page, generation)
    },
    // A compare and swap: while A is stored, rolling from A to B works, and repeating the same
    // call fails because B is stored by then.
    rollGeneration: (ref, expected, next) => {
      const page = pinnedPage(ref)
      demand(action === 'goto' || action === 'open')
      demand(generations.get(ref) === expected && next !== expected && isValidBrowserSessionId(next))
      generations.set(ref, next)
      note('generation_rolled', page, next)
    },
    unbindGeneration: (ref, expected) => {
      const page = pinnedPage(ref)
      demand((action === 'close' || action === 'stop') && generations.get(ref) === expected)
      generations.delete(ref)
      note('generation_unbound', page, expected)
    },
    release,
  }
}

function demand(isAllowed: boolean): void {
  if (!isAllowed) throw new BrowserCapabilityStateDenied()
}
