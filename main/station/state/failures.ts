import { Data } from 'effect'
import type { InstallationId } from '../../../shared/work/types.ts'

/** A request names another installation as its target. */
export class StationIdentityMismatchError extends Data.TaggedError('StationIdentityMismatchError')<{
  readonly operation: 'pair' | 'configure' | 'project'
  readonly localInstallationId: InstallationId
  readonly receivedInstallationId: InstallationId
}> {}

export class StationSelfPairingError extends Data.TaggedError('StationSelfPairingError')<{
  readonly installationId: InstallationId
}> {}

/** This installation belongs to another Ruvoded Center. */
export class StationPairingConflictError extends Data.TaggedError('StationPairingConflictError')<{
  readonly admittedCommandCenterInstallationId: InstallationId
  readonly rejectedCommandCenterInstallationId: InstallationId
}> {}

export class StationPairingTopologyError extends Data.TaggedError('StationPairingTopologyError')<{
  readonly reason: 'command-center-configured'
  readonly message: string
}> {}

export class StationConfigurationError extends Data.TaggedError('StationConfigurationError')<{
  readonly reason:
    | 'pairing-required'
    | 'command-center-mismatch'
    | 'host-immutable'
    | 'host-registration-mismatch'
    | 'role-immutable'
    | 'remote-only'
  readonly message: string
}> {}

/** The body of a projection is not the one that its hash declares. */
export class StationProjectionIntegrityError extends Data.TaggedError('StationProjectionIntegrityError')<{
  readonly generation: string
  readonly declaredContentSha256: string
  readonly actualContentSha256: string
}> {}

/** The database failed, or holds what does not decode. */
export class StationPersistenceError extends Data.TaggedError('StationPersistenceError')<{
  readonly operation: string
  readonly message: string
  readonly cause: unknown
}> {}
