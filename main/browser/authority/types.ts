import type { Socket } from 'node:net'
import type { CanvasChangeDetail } from '../../canvas/index.ts'
import type { ProcessPrincipal } from '../../process/index.ts'
import type { BrowserPageTarget } from '../types.ts'
import type { LeaseAbortReason } from './errors.ts'

/** What an agent may do with its pages. The first three list things and name no page. */
export const BROWSER_CAPABILITY_ACTIONS = [
  'profiles',
  'pages',
  'sessions',
  'open',
  'goto',
  'eval',
  'screenshot',
  'close',
  'stop',
] as const

export type BrowserCapabilityAction = (typeof BROWSER_CAPABILITY_ACTIONS)[number]

// -------------------------------------------------------------------------------------------- who is asking

/** Gives each agent the pages that the edges of its canvas join to it, and nothing else. */
export interface EdgeGrantService {
  /** Finds out which agent is at the other end, without asking it, and what it may do right now. */
  readonly admitSocket: (socket: Socket) => Promise<EdgeGrantAdmission>
  readonly admitPrincipal: (principal: ProcessPrincipal) => Promise<EdgeGrantAdmission>
  /** The same text for all connections of one agent, and one for those that belong to none. */
  readonly callerOf: (socket: Socket) => Promise<string>
  /** Takes from the agents what a change of their canvas has taken. Work changes come without a detail. */
  readonly invalidateCanvas: (
    canvasName: string,
    detail?: CanvasChangeDetail,
  ) => readonly EdgeRevocationReceipt[]
  /** Takes everything from every agent. */
  readonly clear: () => void
  readonly lastRevocationReceipts: () => readonly EdgeRevocationReceipt[]
}

export type EdgeGrantAdmission =
  | {
      readonly ok: true
      /** Never leaves this process. */
      readonly secret: string
      readonly expectedPrincipal: CapabilityPrincipal
      readonly principal: ProcessPrincipal
      readonly targetCount: number
      /** Pages that are joined to the agent, with an address that is none on the web. */
      readonly unusable: readonly BrowserPageTarget[]
    }
  | { readonly ok: false; readonly denial: EdgeGrantDenial; readonly message: string }

export type EdgeGrantDenial =
  | 'peer_pid_unavailable'
  | 'process_unbound'
  | 'process_shared'
  | 'canvas_unreadable'
  | 'not_found'
  | 'ambiguous'
  | 'not_connected'
  | 'physical_host_mismatch'
  | 'station_not_ready'
  | 'capacity'
  | 'closed'

/** What became of a page that an agent has lost. */
export interface EdgeRevocationReceipt {
  readonly canvasName: string
  readonly pageRef: string
  readonly hostId: string
  readonly callerNodeId: string
  readonly status: 'confirmed' | 'not_confirmed'
  readonly detail: string
}

// ------------------------------------------------------------------------------------- what it may do with it

export interface BrowserCapabilityRegistry {
  /** A cheap look before a request is read. Counts nothing. */
  readonly preflight: (
    secret: string,
    action: BrowserCapabilityAction,
    expectedPrincipal?: CapabilityPrincipal,
  ) => CapabilityPreflight
  /** Counts one use and answers its lease, or throws a `BrowserCapabilityDenied`. */
  readonly authorize: (secret: string, request: CapabilityUse, context: CapabilityUseContext) => BrowserLease

  readonly createPrincipal: () => CapabilityPrincipal
  /** Throws a `BrowserCapabilityIssueDenied`. */
  readonly issue: (principal: CapabilityPrincipal, spec: CapabilitySpec) => IssuedCapability
  /**
   * Starts its time and its uses anew, for these pages. The sessions on those that it had stay open. False when it has
   * ended, or may not have them.
   */
  readonly renew: (handle: CapabilityHandle, targets: readonly CapabilityTarget[]) => boolean
  readonly revoke: (handle: CapabilityHandle, reason?: RevocationReason) => boolean
  /** Answers the pages that were really taken. */
  readonly dropTargets: (handle: CapabilityHandle, refs: readonly string[]) => readonly CapabilityTarget[]
  readonly revokeByProfile: (profile: string, reason: 'profile_wipe') => number
  /** No caller yet: for whoever takes a program all its rights at once. */
  readonly revokePrincipal: (principal: CapabilityPrincipal, reason?: RevocationReason) => number
  readonly reapExpired: () => number
  /** Timers stand still while the machine sleeps. */
  readonly reapAfterResume: () => number
  readonly close: () => number
  // These two have no caller yet: they are for whoever looks into what agents were allowed.
  readonly stats: () => CapabilityStats
  readonly auditSnapshot: () => readonly CapabilityAuditEvent[]
}

/** Somebody who holds capabilities. Only the very object that the registry gave counts, not a copy. */
export interface CapabilityPrincipal {
  readonly ownerId: string
  readonly principalId: string
  readonly jobId: string
}

/** Names one capability. Only the very object that the registry gave counts, not a copy. */
export interface CapabilityHandle extends CapabilityPrincipal {
  /** The owner of all browser sessions that are opened with the capability. */
  readonly auditId: string
}

/** A page that a capability covers, and the origins it may be at. */
export interface CapabilityTarget {
  readonly ref: string
  readonly hostId: string
  readonly profile: string
  readonly exactOrigins: readonly string[]
}

/** A page as a request finds it. The generation is the id of its browser session. */
export interface CapabilityUseTarget extends CapabilityTarget {
  readonly generation?: string
}

export interface CapabilitySpec {
  readonly actions: readonly BrowserCapabilityAction[]
  readonly targets: readonly CapabilityTarget[]
  /** Without it the capability lives until it is revoked. */
  readonly ttlMs?: number
  readonly maxUses: number
  readonly maxInFlight: number
}

export interface IssuedCapability extends CapabilityHandle {
  readonly secret: string
  readonly handle: CapabilityHandle
  readonly actions: readonly BrowserCapabilityAction[]
  readonly targets: readonly CapabilityTarget[]
  readonly issuedAt: number
  readonly expiresAt: number
  readonly revocationGeneration: number
  readonly maxUses: number
  readonly maxInFlight: number
}

type CapabilityPreflight =
  | { readonly ok: true }
  | { readonly ok: false; readonly denial: 'unauthorized' | 'forbidden' }

export interface CapabilityUse {
  readonly action: BrowserCapabilityAction
  readonly target?: CapabilityUseTarget
}

interface CapabilityUseContext {
  readonly requestId: string
  readonly expectedPrincipal?: CapabilityPrincipal
}

/** One admitted use, from `authorize` to `release`. */
export interface BrowserLease extends CapabilityHandle {
  readonly action: BrowserCapabilityAction
  readonly target?: CapabilityUseTarget
  /** The pages as they were when the use began. A page that is lost later is refused all the same. */
  readonly scope: readonly CapabilityTarget[]
  readonly expiresAt: number
  readonly remainingUses: number
  /** Aborted with a `BrowserCapabilityLeaseAbort` when the capability ends or the page is lost. */
  readonly signal: AbortSignal
  /** Ties the use to one page. Throws a `BrowserCapabilityDenied`, and then the use is over. */
  readonly checkTarget: (target: CapabilityUseTarget) => CapabilityUseTarget

  // The session that the agent has open on a page. Each throws a `BrowserCapabilityStateDenied`.
  readonly boundGeneration: (ref: string) => string | undefined
  /** The same for any page of the agent, while it lists or opens. */
  readonly boundGenerationInScope: (ref: string) => string | undefined
  readonly bindGeneration: (ref: string, generation: string) => void
  readonly rollGeneration: (ref: string, expectedGeneration: string, nextGeneration: string) => void
  readonly unbindGeneration: (ref: string, expectedGeneration: string) => void

  readonly release: (outcome?: LeaseOutcome) => void
}

export type LeaseOutcome = 'success' | 'failed' | 'cancelled'

type RevocationReason = 'operator' | 'job_complete' | 'principal_closed' | 'superseded'

export type CapabilityEnd =
  | 'expired'
  | 'exhausted'
  | 'app_closed'
  | `revoked_${RevocationReason | 'profile_wipe'}`

export interface CapabilityTermination extends CapabilityHandle {
  readonly reason: CapabilityEnd
  readonly revocationGeneration: number
}

interface CapabilityStats {
  readonly closed: boolean
  readonly activeCapabilities: number
  readonly activeLeases: number
  readonly principalsWithCapabilities: number
  readonly auditEvents: number
}

/** Pages and sessions appear in the log as tags, which only this run could compute. */
export interface CapabilityAuditEvent extends Partial<CapabilityHandle> {
  readonly sequence: number
  readonly at: number
  readonly kind: 'issued' | 'admission' | 'completion' | 'lifecycle' | 'generation'
  readonly outcome: CapabilityAuditOutcome
  readonly useId?: string
  readonly action?: BrowserCapabilityAction
  readonly targetTag?: string
  readonly generationTag?: string
  readonly targetTags?: readonly string[]
  readonly revocationGeneration?: number
}

export type CapabilityAuditOutcome =
  | 'issued'
  | 'admitted'
  | `denied_${'credential' | 'scope' | 'expired' | 'exhausted' | 'concurrency' | 'replay' | 'closed'}`
  | LeaseOutcome
  | `aborted_${LeaseAbortReason}`
  | CapabilityEnd
  | 'termination_callback_failed'
  | `generation_${'bound' | 'rolled' | 'unbound'}`
