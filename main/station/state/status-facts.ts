/*
 * Declares the Effect service through which a station's status is read and amended, together with
 * the document it yields and the error it fails with. Storage itself is not defined here: an
 * implementation is supplied as a layer under the service's key. The two record operations each
 * take one finished record, while `read` returns the whole document.
 */
import { Context, Data } from 'effect'
import type { Effect } from 'effect'

/** What the doctor report knows of this station's kernel and of the last deployment to each Remote. */
export class StationStatusService extends Context.Service<
  StationStatusService,
  {
    readonly read: Effect.Effect<StationStatusDocument, StationStatusStoreError>
    readonly recordKernel: (kernel: StationKernelRecord) => Effect.Effect<void, StationStatusStoreError>
    readonly recordDeployment: (
      deployment: StationDeployRecord,
    ) => Effect.Effect<void, StationStatusStoreError>
  }
>()('@orlend/StationStatusService') {}

/**
 * Both parts may be absent, so a reader has to cope with a document that holds the version alone.
 */
export interface StationStatusDocument {
  readonly version: 2
  readonly kernel?: StationKernelRecord
  /** By host id. */
  readonly deployments?: Readonly<Record<string, StationDeployRecord>>
}

export interface StationKernelRecord {
  readonly observedAt: string
  readonly armedRegionCount: number
  readonly lastFireAt?: string
  readonly lastFireKind?: 'watcher' | 'timer' | 'manual'
  readonly lastFireDry?: boolean
  readonly fault?: string
  readonly orphanedArmingCount: number
}

export interface StationDeployRecord {
  readonly at: string
  readonly hostId: string
  readonly endpoint: string
  readonly ok: boolean
  /**
   * The type does not tie this to `ok`, so whoever builds a record keeps the two in agreement.
   */
  readonly outcome: 'ready' | 'failed' | 'indeterminate'
  /** "previous": as the receipt before said. */
  readonly packageState: 'present' | 'previous' | 'unknown'
  readonly role: 'remote' | 'previous' | 'unknown'
  readonly version: string
  readonly lastSeen?: string
  readonly configurationOk: boolean
  readonly detail: string
  readonly stages: readonly string[]
}

export class StationStatusStoreError extends Data.TaggedError('StationStatusStoreError')<{
  readonly operation: string
  readonly message: string
  readonly cause: unknown
}> {}
