import type { Readable, Writable } from 'node:stream'
import type { SignalResult } from './owned-process.ts'

export type Unsubscribe = () => void

export const nothingToUnsubscribe: Unsubscribe = () => {}

export interface ChildSpec {
  /** The component that asks. Named in the report of a quit that could not end everything. */
  readonly source: string
  readonly purpose: string
  readonly command: string
  readonly args?: readonly string[]
  readonly cwd?: string
  readonly env?: NodeJS.ProcessEnv
  readonly shell?: boolean | string
  readonly uid?: number
  readonly gid?: number
}

export interface GroupSpec extends ChildSpec {
  /** Who gets the first, polite signal: the whole group, or its leader alone. */
  readonly gracefulSignalScope?: 'group' | 'leader'
}

export type DaemonSpec = Omit<ChildSpec, 'source' | 'purpose'> &
  Partial<Pick<ChildSpec, 'source' | 'purpose'>>

export interface TerminalSpec {
  readonly source: string
  readonly purpose: string
  readonly command: string
  readonly args?: readonly string[]
  /** A shell that somebody types into does not end when asked. Hung up, it saves its history first. */
  readonly isShell?: boolean
  readonly cwd: string
  readonly env?: NodeJS.ProcessEnv
  readonly cols: number
  readonly rows: number
}

export interface AppProcessExit {
  readonly code: number | null
  readonly signal: NodeJS.Signals | null
}

export interface AppProcessIo {
  readonly stdin: Writable
  readonly stdout: Readable
  readonly stderr: Readable
  readonly pidForDiagnostics: number | undefined
  readonly exited: Promise<AppProcessExit>
  /** After the exit, when nobody holds the output pipes any more. */
  readonly closed: Promise<AppProcessExit>
  readonly onExit: (listener: (exit: AppProcessExit) => void) => Unsubscribe
  readonly onClose: (listener: (exit: AppProcessExit) => void) => Unsubscribe
  readonly onError: (listener: (error: Error) => void) => Unsubscribe
}

declare const processLeaseBrand: unique symbol
declare const terminalLeaseBrand: unique symbol

/** The right to talk to one child and to ask the plane to end it. */
export interface AppProcessLease {
  readonly [processLeaseBrand]: true
  readonly generation: number
  readonly source: string
  readonly purpose: string
  readonly mode: 'child' | 'group'
  readonly io: AppProcessIo
}

export interface TerminalExit {
  readonly code: number | undefined
  /** Absent when no signal ended the process. */
  readonly signal: number | undefined
}

export interface AppTerminalIo {
  readonly pidForDiagnostics: number | undefined
  readonly exited: Promise<TerminalExit>
  readonly write: (data: string) => void
  readonly resize: (cols: number, rows: number) => void
  /** While its output is held, the program waits as soon as the terminal is full. */
  readonly holdOutput: (isHeld: boolean) => void
  readonly onData: (listener: (data: string) => void) => Unsubscribe
  readonly onExit: (listener: (exit: TerminalExit) => void) => Unsubscribe
  readonly onError: (listener: (error: Error) => void) => Unsubscribe
}

export interface AppTerminalLease {
  readonly [terminalLeaseBrand]: true
  readonly generation: number
  readonly source: string
  readonly purpose: string
  readonly backend: 'pty'
  readonly io: AppTerminalIo
}

export interface DaemonHandle {
  readonly readiness: Promise<{ readonly ready: true }>
}

export interface SignalReceipt extends SignalResult {
  readonly signal: 'SIGTERM' | 'SIGKILL'
  readonly reason: string
}

export type StragglerState =
  /** Something runs under the group's id, and nobody can tell any more whether it is ours. */
  'ownership-unverified' | 'leaderless-group' | 'exited-awaiting-close' | 'refused' | 'running'

export interface Straggler {
  readonly generation: number
  readonly source: string
  readonly purpose: string
  readonly mode: 'child' | 'group' | 'terminal'
  readonly state: StragglerState
  readonly pid?: number
  readonly term?: SignalReceipt
  readonly kill?: SignalReceipt
}

export interface DrainReceipt {
  readonly clean: boolean
  readonly stragglers: readonly Straggler[]
}

/** The one owner of every child process. */
export interface AppProcessPlane {
  readonly spawnChild: (spec: ChildSpec) => AppProcessLease
  /** Signals reach the child together with everything it starts. */
  readonly spawnGroup: (spec: GroupSpec) => AppProcessLease
  readonly spawnTerminal: (spec: TerminalSpec) => AppTerminalLease
  /** Runs on after the application has quit; the plane cannot end it. */
  readonly spawnOutlivingDaemon: (spec: DaemonSpec) => DaemonHandle
  readonly terminate: (lease: AppProcessLease | AppTerminalLease, reason: string) => SignalReceipt
  readonly forceTerminate: (lease: AppProcessLease | AppTerminalLease, reason: string) => SignalReceipt
  readonly beginShutdown: () => void
  readonly drainOnQuit: () => Promise<DrainReceipt>
  readonly isQuiescing: () => boolean
}
