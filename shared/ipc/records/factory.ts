import type { EdgePhase } from '../../canvas/types.ts'

type ById<Value> = { readonly [id: string]: Value }

export interface KernelSnapshot {
  readonly canvases: ById<KernelCanvasEntry>
  /** Oldest first. */
  readonly pulseLog: readonly PulseRecord[]
  /** Set when the stored arming could not be read. */
  readonly fault?: string
  /** `canvas::region` keys of armed regions that are gone. */
  readonly orphanedArming?: readonly string[]
  /** Missing until the kernel has looked. */
  readonly heldUp?: readonly HeldUp[]
}

/** Work on any canvas that does not go on by itself: "Scout" "is signed out" "Sign it in, in its terminal." */
export interface HeldUp {
  /** The same as long as the reason stands. */
  readonly id: string
  /**
   * Somebody asks the operator; something has come to a stop; it waits, and goes on by itself; or it rests because he has
   * paused it.
   */
  readonly kind: 'asks' | 'stands' | 'waits' | 'rests'
  /** Empty when it is about all of them. */
  readonly canvasName: string
  /** Where the operator deals with it; empty when no card stands for it. */
  readonly nodeId: string
  /** The agent that waits, when there is a card of one. */
  readonly agentId?: string
  /** The task or request that only the operator can answer or settle. */
  readonly itemId?: string
  readonly who: string
  readonly what: string
  /** What may hold up many at once, and is told once then: "Nothing can be stored" "for Scout and 3 more". */
  readonly cause?: string
  /** Epoch milliseconds: when it is tried again, or was a moment ago. */
  readonly triesAt?: number
  /** The machine whose agents have lost their cards. The operator decides whether they go on. */
  readonly lostCardsOf?: string
  readonly todo: string
}

export interface KernelCanvasEntry {
  readonly watchers: ById<WatcherRuntime>
  readonly armed: ById<true>
  /** Epoch milliseconds of each timer's next slot. */
  readonly nextFire: ById<number>
  /** For each timer and watcher whose pulses do not reach everybody they are meant for. */
  readonly outlooks?: ById<PulseOutlook>
  readonly execution?: ExecutionSnapshot
}

export interface WatcherEvaluation {
  readonly status: 'satisfied' | 'pending' | 'unknown'
  readonly detail: string
}

export interface WatcherRuntime extends WatcherEvaluation {
  readonly lastFiredAt?: number
}

/** What becomes of the next pulse of a timer or watcher, as things stand now. */
export interface PulseOutlook {
  readonly reachesNobody: boolean
  /** As the operator reads it, for instance "region not armed". */
  readonly why: string
}

export interface ExecutionSnapshot {
  readonly phaseByEdgeId: ById<EdgePhase>
  readonly detailByEdgeId: ById<string>
  readonly blocked: readonly string[]
  readonly blockedEdgeIds: readonly string[]
  readonly reasonsByNodeId: ById<readonly BlockReason[]>
}

export type BlockReason =
  | { readonly kind: 'seed'; readonly detail: string }
  | {
      readonly kind: 'edge'
      readonly edgeId: string
      readonly fromNodeId: string
      readonly detail: string
    }

export interface PulseRecord {
  readonly id: string
  readonly at: number
  readonly sourceNodeId: string
  readonly kind: string
  readonly summary: string
  readonly delivered: readonly string[]
  readonly dry: boolean
  /** Who was not reached, and why. */
  readonly missed?: string
  readonly canvasName: string
  readonly regionId?: string
}

export interface PulseOptions {
  readonly summary?: string
  readonly dry?: boolean
}

export interface PauseState {
  readonly playing: boolean
  readonly everPlayed: boolean
  readonly pausedNodes: readonly string[]
  readonly pausedRegions: readonly string[]
}

/** Whoever has changed it. */
export interface PauseChange {
  readonly canvasName: string
  readonly state: PauseState
}

export type PauseScope =
  | { readonly kind: 'canvas'; readonly id?: string }
  | { readonly kind: 'node' | 'region'; readonly id: string }

export type PauseSetResult =
  | { readonly ok: true; readonly state: PauseState }
  | { readonly ok: false; readonly error: string }

export type MemberSeverity = 'blocked' | 'attention' | 'working' | 'parked' | 'idle'

export interface RegionRollup {
  readonly regionId: string
  readonly label: string
  readonly severity: MemberSeverity
  readonly counts: {
    readonly total: number
    readonly blocked: number
    readonly attention: number
    readonly working: number
  }
  readonly members: readonly MemberStatus[]
}

export interface MemberStatus {
  readonly nodeId: string
  readonly label: string
  readonly kind: string
  readonly severity: MemberSeverity
  readonly reasons: readonly string[]
}

/** What is known of the entities outside the canvases that its nodes stand for. */
export interface SnapshotState {
  readonly bundles: readonly SnapshotBundle[]
}

export interface SnapshotBundle {
  readonly source: 'hermes'
  readonly fetchedAt: string
  readonly ok: boolean
  readonly stale?: boolean
  readonly lastSuccessfulAt?: string
  readonly error?: string
  readonly entities: readonly Entity[]
}

export interface Entity {
  readonly source: 'hermes'
  /** What canvas nodes bind to; for an agent its agent key. */
  readonly key: string
  readonly kind: string
  readonly title?: string
  readonly stats: ById<string | number>
  readonly updatedAt: string
  readonly stale?: boolean
}

export interface IdentityHint {
  readonly source: 'hermes'
  readonly key: string
}
