/*
 * Declares the records for terminal sessions: the requests to create or attach to one, the answer
 * to an attach, and the events that follow. A bindingId stays the same over several runs and an
 * epoch marks one run, so a lease, screen, event or seat state carries both to say which run it
 * belongs to. Output, resizes and exits have the same shape in the journal of an attach and in
 * later events. The lists of models and profiles stand apart and refer to no session.
 */
import type { DevevTerminalLaunch, HarnessId } from '../../canvas/types.ts'

export type SessionStatus = 'starting' | 'running' | 'exited'

/** One run of a terminal binding. A new run of the same binding has a new epoch. */
export interface SessionSummary {
  readonly bindingId: string
  readonly epoch: string
  readonly hostId: string
  readonly status: SessionStatus
  readonly title?: string
  readonly cwd: string
  readonly pid?: number
  readonly detached: boolean
  readonly canvasName?: string
  readonly nodeId?: string
  readonly createdAt: number
  readonly label?: string
  readonly backend?: string
}

/** Without a harness this opens a plain terminal, with one an agent's seat. */
export interface TerminalCreateInput {
  readonly bindingId: string
  readonly hostId?: string
  readonly cols?: number
  readonly rows?: number
  readonly canvasName?: string
  readonly nodeId?: string
  readonly label?: string
  readonly title?: string
  readonly launch?: DevevTerminalLaunch
  readonly harness?: HarnessId
  readonly agentKey?: string
}

export interface TerminalAttachInput {
  readonly bindingId: string
  readonly hostId?: string
  readonly mode: 'control' | 'observe'
  readonly takeover?: boolean
}

export interface TerminalLease {
  readonly leaseId: string
  readonly bindingId: string
  readonly epoch: string
  readonly mode: 'control' | 'observe'
}

/**
 * The value of ok decides which fields exist: lease, size and journal only with true, message only
 * with false. It must be tested before any of them is read.
 */
export type TerminalAttachResult =
  | {
      readonly ok: true
      readonly lease: TerminalLease
      readonly cols: number
      readonly rows: number
      /**
       * May be absent even on success, while journal is there each time, if only as an empty list.
       */
      readonly screen?: TerminalScreen
      readonly journal: readonly JournalEntry[]
      readonly status: SessionStatus
      readonly pid?: number
    }
  | {
      readonly ok: false
      readonly message: string
      /** The machine did not answer, and may do so later. */
      readonly unreachable?: true
    }

export interface TerminalScreen {
  readonly bindingId: string
  readonly epoch: string
  readonly cols: number
  readonly rows: number
  readonly seq: number
  readonly lines: readonly string[]
}

/**
 * The type field tells the entries apart. An exit may carry a code, a signal or neither, so a
 * reader has to cope with both missing.
 */
export type JournalEntry =
  | { readonly seq: number; readonly type: 'output'; readonly data: string }
  | { readonly seq: number; readonly type: 'resize'; readonly cols: number; readonly rows: number }
  | { readonly seq: number; readonly type: 'exit'; readonly code?: number; readonly signal?: number }

/**
 * The ids are joined to the whole union, so they can be read before type is tested. Only the
 * journal kinds carry seq; a session or lost event has no place in that numbering.
 */
export type TermHostEvent = { readonly bindingId: string; readonly epoch: string } & (
  | JournalEntry
  | { readonly type: 'session'; readonly status: SessionStatus; readonly pid?: number }
  /** The line to the machine where it runs has ended, and this lease with it. */
  | { readonly type: 'lost'; readonly leaseId: string }
)

export type SeatState = 'idle' | 'working' | 'attention' | 'unknown' | 'gone'

export interface SeatStateEvent {
  readonly bindingId: string
  readonly epoch: string
  readonly state: SeatState
  readonly reason: string
  readonly confidence: 'high' | 'low'
  readonly at: number
  readonly harness: string
}

/** How a seat stands, whenever that began. */
export type SeatNow = Omit<SeatStateEvent, 'at'>

export interface ManagedModelList {
  readonly models: readonly ManagedModelEntry[]
  readonly source: 'cache' | 'aliases' | 'command' | 'empty'
  readonly error?: string
  readonly efforts: readonly string[]
}

export interface ManagedModelEntry {
  readonly id: string
  readonly label: string
  readonly description?: string
  /**
   * Optional for one model, whereas the list around it must state its own efforts, if only as an
   * empty list.
   */
  readonly efforts?: readonly string[]
}

export interface ManagedProfileList {
  readonly profiles: readonly HermesProfileRow[]
  readonly source: 'command' | 'empty'
  readonly error?: string
}

export interface HermesProfileRow {
  readonly name: string
  readonly model: string
  readonly gateway?: string
}
