import { Context } from 'effect'
import type { Effect } from 'effect'
import type { InstallationId } from '../../../shared/work/types.ts'
import type { ProjectionHead, StationPortfolioError } from '../../canvas/index.ts'
import type { StationConfiguration, StoredStationConfiguration } from '../../state/index.ts'
import type { RouteCursor } from '../../records/index.ts'
import type {
  ConfigureRequest,
  ConfigureResponse,
  PairRequest,
  PairResponse,
  ProjectRequest,
  ProjectResponse,
  StationProjectionBody,
  StationProjectionReference,
} from '../protocol/api-records.ts'
import type { StationPairing } from './enrolment.ts'
import type {
  StationConfigurationError,
  StationIdentityMismatchError,
  StationPairingConflictError,
  StationPairingTopologyError,
  StationPersistenceError,
  StationProjectionIntegrityError,
  StationSelfPairingError,
} from './failures.ts'
import type { NewProjection, StoredProjection } from './projection-versions.ts'

/** Who this installation is among others: its pairing, its role, and the projections that it made or received. */
export class StationRepository extends Context.Service<StationRepository, StationRepositoryShape>()(
  '@orlend/StationRepository',
) {}

export interface StationRepositoryShape {
  readonly installationId: InstallationId
  readonly pairing: Effect.Effect<StationPairing | undefined, StationPersistenceError>
  readonly configuration: Effect.Effect<StoredStationConfiguration | undefined, StationPersistenceError>
  /** Names the active projection. */
  readonly projectionHead: Effect.Effect<ProjectionHead | undefined, StationPersistenceError>
  readonly projectionByReference: (
    reference: ProjectionHead,
  ) => Effect.Effect<StoredProjection | undefined, StationProjectionIntegrityError | StationPersistenceError>
  /** Also of a projection whose canvases are forgotten. What a Remote shows from before a backup was restored is unknown. */
  readonly knowsProjection: (reference: ProjectionHead) => Effect.Effect<boolean, StationPersistenceError>
  /** Canvases are damaged: what Remotes show of them may be newer than what is left here, as after a restore. */
  readonly disownProjections: Effect.Effect<void, StationPersistenceError>
  /**
   * A Ruvoded Center numbers what it sends, so that what a Remote did under it can be judged later. The number is above
   * the one given, which a Remote may have from before a backup was restored here.
   */
  readonly archiveProjection: (
    projection: NewProjection,
    above?: string,
  ) => Effect.Effect<StationProjectionBody, StationProjectionIntegrityError | StationPersistenceError>
  /** Of projections that are neither new nor needed only the names stay. Never fails. */
  readonly forgetOldProjections: (isNeeded?: (generation: string) => boolean) => Effect.Effect<void>
  readonly pair: (
    request: PairRequest,
  ) => Effect.Effect<
    PairResponse,
    | StationIdentityMismatchError
    | StationSelfPairingError
    | StationPairingConflictError
    | StationPairingTopologyError
    | StationPersistenceError
  >
  readonly configureRemote: (
    request: ConfigureRequest,
  ) => Effect.Effect<
    ConfigureResponse,
    StationIdentityMismatchError | StationConfigurationError | StationPersistenceError
  >
  readonly installProjection: (
    request: ProjectRequest,
  ) => Effect.Effect<
    ProjectResponse,
    | StationIdentityMismatchError
    | StationProjectionIntegrityError
    | StationPersistenceError
    | StationPortfolioError
  >
  /** All that a status tells, read at one moment. */
  readonly statusFacts: Effect.Effect<StationFacts, StationProjectionIntegrityError | StationPersistenceError>
  /** How far this installation and the peer have each other's records. */
  readonly cursorsWith: (peer: InstallationId) => Effect.Effect<PeerCursors, StationPersistenceError>
}

export interface StationFacts {
  readonly installationId: InstallationId
  readonly pairing?: StationPairing
  readonly configuration?: StationConfiguration
  readonly configuredAt?: string
  readonly projection?: StationProjectionReference
  readonly receivedThrough: readonly RouteCursor[]
  readonly peerAcknowledgedThrough: readonly PeerAcknowledgement[]
}

interface PeerCursors {
  /** The routes of the peer. */
  readonly received: readonly RouteCursor[]
  /** The routes of this installation. */
  readonly acknowledged: readonly RouteCursor[]
}

interface PeerAcknowledgement {
  readonly peerInstallationId: InstallationId
  readonly acknowledgement: RouteCursor
}
