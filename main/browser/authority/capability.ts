import { BROWSER_CAPABILITY_MAX_RECENT_REQUEST_IDS } from '../limits.ts'
import type { LeaseAbortReason } from './errors.ts'
import { normalizeUseTarget } from './targets.ts'
import type {
  BrowserCapabilityAction,
  CapabilityEnd,
  CapabilityHandle,
  CapabilityTarget,
  CapabilityUseTarget,
  IssuedCapability,
} from './types.ts'

/** The capabilities of one principal are void once its number has changed. */
export interface PrincipalRecord {
  revocationGeneration: number
}

export interface UseInFlight {
  readonly target: CapabilityUseTarget | undefined
  readonly abort: (reason: LeaseAbortReason) => void
}

type End = (outcome: CapabilityEnd, abortReason?: LeaseAbortReason) => void

/** What one agent may do right now: actions on pages, for a time and a number of uses. */
export class Capability {
  readonly handle: CapabilityHandle
  readonly principal: PrincipalRecord
  readonly revocationGeneration: number
  readonly actions: readonly BrowserCapabilityAction[]
  readonly maxInFlight: number
  /** Ends the capability, whatever the cause. Later causes find nothing to end. */
  readonly end: End
  readonly uses = new Set<UseInFlight>()
  /** The session that the agent has open on each page. */
  readonly generations = new Map<string, string>()
  expiresAt = 0
  remainingUses = 0

  readonly #ttlMs: number
  readonly #maxUses: number
  readonly #requestIds = new Set<string>()
  #monotonicDeadline = 0
  #targets: readonly CapabilityTarget[] = []
  #timer: NodeJS.Timeout | undefined

  constructor(issued: IssuedCapability, principal: PrincipalRecord, end: End) {
    this.handle = issued.handle
    this.principal = principal
    this.revocationGeneration = issued.revocationGeneration
    this.actions = issued.actions
    this.maxInFlight = issued.maxInFlight
    this.end = end
    this.#ttlMs = issued.expiresAt - issued.issuedAt
    this.#maxUses = issued.maxUses
    this.renew(issued.targets, issued.issuedAt)
    this.#endInTime()
  }

  /** Starts its time and its uses anew, for these pages. */
  renew(targets: readonly CapabilityTarget[], now = Date.now()): void {
    this.#targets = targets
    this.expiresAt = now + this.#ttlMs
    this.#monotonicDeadline = performance.now() + this.#ttlMs
    this.remainingUses = this.#maxUses
  }

  get targets(): readonly CapabilityTarget[] {
    return this.#targets
  }

  /** Whichever clock comes first: one may be set back, and the other may stand still while the machine sleeps. */
  get isExpired(): boolean {
    return this.#timeLeft <= 0
  }

  get #timeLeft(): number {
    return Math.min(this.expiresAt - Date.now(), this.#monotonicDeadline - performance.now())
  }

  #endInTime(): void {
    if (this.#ttlMs === Infinity) return
    this.#timer = setTimeout(
      () => (this.isExpired ? this.end('expired', 'expired') : this.#endInTime()),
      Math.max(0, Math.ceil(this.#timeLeft)),
    ).unref()
  }

  stopClock(): void {
    clearTimeout(this.#timer)
  }

  hasAdmitted(requestId: string): boolean {
    return this.#requestIds.has(requestId)
  }

  /** Counts one use. Very old requests are forgotten. */
  admit(requestId: string): void {
    this.remainingUses--
    this.#requestIds.add(requestId)
    const [oldest] = this.#requestIds
    if (this.#requestIds.size > BROWSER_CAPABILITY_MAX_RECENT_REQUEST_IDS) this.#requestIds.delete(oldest!)
  }

  targetOf(ref: string): CapabilityTarget | undefined {
    return this.#targets.find((target) => target.ref === ref)
  }

  /** The page as the action may have it, or nothing if it may not. */
  authorizeTarget(
    action: BrowserCapabilityAction,
    presented: CapabilityUseTarget,
  ): CapabilityUseTarget | undefined {
    const target = isListAction(action) ? undefined : normalizeUseTarget(presented)
    const granted = target && this.targetOf(target.ref)
    if (!target || !granted || !covers(granted, target)) return undefined
    if (action === 'stop' && target.generation === undefined) return target
    const open = this.generations.get(target.ref)
    return target.generation === open && (open !== undefined || action === 'open') ? target : undefined
  }

  /** Takes pages away and aborts what is under way on them. */
  drop(lost: readonly CapabilityTarget[]): void {
    const refs = new Set(lost.map(({ ref }) => ref))
    for (const use of this.uses) if (use.target && refs.has(use.target.ref)) use.abort('revoked')
    for (const ref of refs) this.generations.delete(ref)
    this.#targets = this.#targets.filter(({ ref }) => !refs.has(ref))
  }
}

export const isListAction = (action: BrowserCapabilityAction): boolean =>
  action === 'profiles' || action === 'pages' || action === 'sessions'

const covers = (granted: CapabilityTarget, { hostId, profile, exactOrigins }: CapabilityTarget): boolean =>
  granted.hostId === hostId &&
  granted.profile === profile &&
  exactOrigins.every((origin) => granted.exactOrigins.includes(origin))
