import { Context, Data } from 'effect'
import type { Effect } from 'effect'
import type { InstallationId } from '../../../shared/work/types.ts'

/** Which installation runs on which host, for as long as both exist. */
export class StationFleetTargetRepository extends Context.Service<
  StationFleetTargetRepository,
  StationFleetTargetRepositoryShape
>()('@orlend/StationFleetTargetRepository') {}

export interface StationFleetTargetRepositoryShape {
  /** The same pair may be bound again, also after it was removed; no other pair may use either of the two. */
  readonly bind: (
    identity: StationFleetTargetIdentity,
  ) => Effect.Effect<
    StationFleetTarget,
    | StationFleetTargetMetadataError
    | StationFleetTargetConflictError
    | StationFleetTargetHostBindingImmutableError
    | StoredTargetError
  >
  readonly get: (hostId: string) => Effect.Effect<StationFleetTarget | undefined, StoredTargetError>
  /** In the order of their host ids. */
  readonly list: Effect.Effect<readonly StationFleetTarget[], StoredTargetError>
  /** Answers whether there was one. */
  readonly remove: (hostId: string) => Effect.Effect<boolean, StationFleetTargetPersistenceError>
  /** Called with the host id after each commit that changed its target. Answers a way out. */
  readonly subscribeChanges: (listener: (hostId: string) => void) => () => void
}

type StoredTargetError = StationFleetTargetCorruptRecordError | StationFleetTargetPersistenceError

export interface StationFleetTargetIdentity {
  readonly hostId: string
  readonly stationInstallationId: InstallationId
}

export interface StationFleetTarget extends StationFleetTargetIdentity {
  readonly boundAt: string
}

export class StationFleetTargetMetadataError extends Data.TaggedError('StationFleetTargetMetadataError')<{
  readonly operation: 'bind'
  readonly field: 'identity'
  readonly message: string
}> {}

/** The installation is bound to another host. */
export class StationFleetTargetConflictError extends Data.TaggedError('StationFleetTargetConflictError')<{
  readonly admitted: StationFleetTarget
  readonly rejected: StationFleetTargetIdentity
}> {}

export class StationFleetTargetHostBindingImmutableError extends Data.TaggedError(
  'StationFleetTargetHostBindingImmutableError',
)<{
  readonly hostId: string
  readonly boundStationInstallationId: InstallationId
  readonly rejectedStationInstallationId: InstallationId
  readonly message: string
}> {}

export class StationFleetTargetCorruptRecordError extends Data.TaggedError(
  'StationFleetTargetCorruptRecordError',
)<{
  readonly operation: 'decode'
  readonly message: string
}> {}

export class StationFleetTargetPersistenceError extends Data.TaggedError(
  'StationFleetTargetPersistenceError',
)<{
  readonly operation: string
  readonly message: string
  readonly cause: unknown
}> {}
