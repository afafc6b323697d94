import { Context, Data } from 'effect'
import type { Effect } from 'effect'
import type { CanvasError } from '../../../shared/canvas/canvas-name.ts'
import type { InstallationId } from '../../../shared/work/types.ts'
import type { StationPortfolioError } from '../../canvas/index.ts'
import type { RouteCursor, WorkReplicationError, WorkRepositoryError } from '../../records/index.ts'
import type {
  ReportRequest,
  ReportResponse,
  StationApiRequest,
  StationApiResponse,
  StationFleetTargetCorruptRecordError,
  StationFleetTargetPersistenceError,
  StationReadiness,
  StatusResponse,
} from '../../station/index.ts'
import type * as station from '../../station/index.ts'

/** Answers what another station asks, and keeps the work of both the same through reports. */
export class StationApiService extends Context.Service<StationApiService, StationApiShape>()(
  '@orlend/StationApiService',
) {}

export interface StationApiShape {
  readonly handle: (
    request: StationApiRequest,
    readiness: StationReadiness,
    peer: StationApiPeer,
  ) => Effect.Effect<StationApiResponse, StationApiFailure>
  /** A Ruvoded Center learns how far a Remote has what it sent, before the two exchange anything. */
  readonly meet: (remote: StatusResponse) => Effect.Effect<void, StationApiFailure>
  /**
   * A machine may have a card again on a canvas of which it has told before. It need not be connected: what it has told is
   * here.
   */
  readonly takeInNoted: (peer: InstallationId) => Effect.Effect<void, StationApiFailure>
  /**
   * What this installation has to tell the peer next. It can hold back what the peer does not know to have arrived: the
   * peer sends that again, and shows that it goes on where it was.
   */
  readonly prepareReport: (
    peer: InstallationId,
    knownToPeer?: readonly RouteCursor[],
  ) => Effect.Effect<ReportRequest, StationApiFailure>
  /** Takes in the peer's answer to a report that `prepareReport` made. */
  readonly acceptReportResponse: (
    peer: InstallationId,
    request: ReportRequest,
    response: ReportResponse,
  ) => Effect.Effect<ReportIntegration, StationApiFailure>
}

/** Who asks: the Ruvoded Center over the session that it opened, or a Remote over the session opened to it. */
export type StationApiPeer =
  | { readonly kind: 'command-center-route' }
  | { readonly kind: 'enrolled-remote'; readonly installationId: InstallationId }

interface ReportIntegration {
  readonly accepted: number
  readonly idempotent: number
  readonly rejected: number
  /** How far the routes of the peer are held here now. */
  readonly receivedThrough: readonly RouteCursor[]
  readonly peerHasMore: boolean
}

/** A request, or the relation of two stations, breaks a rule. */
export class StationApiInvariantError extends Data.TaggedError('StationApiInvariantError')<{
  readonly operation: string
  readonly reason:
    | 'pairing-required'
    | 'configuration-required'
    | 'projection-required'
    | 'local-role-mismatch'
    | 'peer-role-mismatch'
    | 'peer-identity-mismatch'
    | 'report-direction-mismatch'
    | 'report-response-mismatch'
    | 'report-response-command'
    | 'topology-invalid'
  readonly message: string
}> {}

/** What the answer needs cannot be made from what is stored. */
export class StationApiDependencyError extends Data.TaggedError('StationApiDependencyError')<{
  readonly operation: string
  readonly message: string
  readonly cause: unknown
}> {}

export type StationApiFailure =
  | StationApiInvariantError
  | StationApiDependencyError
  | station.StationIdentityMismatchError
  | station.StationSelfPairingError
  | station.StationPairingConflictError
  | station.StationPairingTopologyError
  | station.StationConfigurationError
  | station.StationProjectionIntegrityError
  | station.StationPersistenceError
  | StationFleetTargetCorruptRecordError
  | StationFleetTargetPersistenceError
  | StationPortfolioError
  | CanvasError
  | WorkReplicationError
  | WorkRepositoryError
