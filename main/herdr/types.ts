import type { HerdrSession } from '../../shared/ipc/records/herdr.ts'
import type { AppProcessIo, SignalReceipt } from '../process/index.ts'

/** What one run of the herdr command came to. A run that succeeded has no error. */
export interface HerdrCliResult {
  readonly ok: boolean
  readonly stdout: string
  readonly error?: string
}

/** Where a host was reached when an operation began, which may since have been edited or removed. */
export interface HerdrServerRoute {
  readonly hostId: string
  readonly kind: 'local' | 'remote'
  readonly endpoint: string | null
  readonly identityFile?: string
  readonly hostKeyPolicy?: 'system' | 'accept-new'
}

/** Runs one herdr command to its end. `args` come without the session. */
export type HerdrRunner = (
  hostId: string,
  args: readonly string[],
  session?: HerdrSession,
  timeoutMs?: number,
  route?: HerdrServerRoute,
) => Promise<HerdrCliResult>

export type HerdrServerStarter = (
  hostId: string,
  session: HerdrSession,
  route?: HerdrServerRoute,
) => Promise<HerdrCliResult>

/** A herdr command that runs on and is talked to, on whichever host. Its close is told also to those who ask late. */
export type HerdrClient = Pick<AppProcessIo, 'stdin' | 'stdout' | 'stderr' | 'onClose' | 'onError'>

export type HerdrSpawnHandle =
  | {
      readonly kind: 'local-process'
      readonly child: HerdrClient
      readonly terminate: (reason: string) => SignalReceipt
      readonly forceTerminate: (reason: string) => SignalReceipt
    }
  | {
      readonly kind: 'remote-scope'
      readonly child: HerdrClient
      readonly close: () => Promise<HerdrCloseReceipt>
    }

/** Throws when the client cannot be started. */
export type HerdrSpawner = (
  hostId: string,
  args: readonly string[],
  session?: HerdrSession,
) => HerdrSpawnHandle

export type HerdrCloseReceipt =
  | { readonly status: 'closed' }
  | { readonly status: 'failed'; readonly message: string }
  | { readonly status: 'timed-out'; readonly timeoutMs: number }

export interface HerdrShutdownCause {
  readonly code: string
  readonly message: string
}

export interface HerdrComponentReceipt {
  readonly clean: boolean
  /** How many operations, clients or scopes may still be at work. */
  readonly retained: number
  readonly causes: readonly HerdrShutdownCause[]
}

export interface HerdrComponent {
  /** Takes no more work from now on. */
  readonly beginShutdown: () => void
  readonly drainOnQuit: () => Promise<HerdrComponentReceipt>
}

/** herdr's own objects, as it sent them. */
export type HerdrRow = Readonly<Record<string, unknown>>

export interface MirrorSubscription {
  readonly type: string
  readonly pane_id?: string
}

/** The way to the session socket of one host. */
export interface MirrorTransport {
  readonly request: (method: string, params: object, timeoutMs?: number) => Promise<unknown>
  /** Answers how to close the stream. `onClose` hears only of an end that somebody else made. */
  readonly openEvents: (
    subscriptions: readonly MirrorSubscription[],
    onEvent: (raw: HerdrRow) => void,
    onClose: (reason: string) => void,
  ) => Promise<() => void>
  readonly dispose: () => void
}

/** The session socket of another machine, as a socket on this one. */
export interface MirrorForward {
  readonly localSocket: string
  /** Settles when the forward has ended, however it did. */
  readonly closed: Promise<unknown>
  readonly close: () => Promise<unknown>
}

/** Takes back what runs on a host that was removed or moved. */
export interface HerdrRevocation {
  readonly detachByHost: (hostId: string) => void
  readonly releaseByHost: (hostId: string) => void
}
