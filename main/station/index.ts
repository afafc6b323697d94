export { StationLivePeerRegistry } from './live-peers.ts'
export { connectedStations } from './live-registry.ts'
export type { LivePeerRegistry } from './live-registry.ts'
export { ownDiagnostics } from './own-diagnostics.ts'
export {
  STATION_API_PROTOCOL,
  reportResponseSwapsDirection,
  stationApiRequest,
} from './protocol/api-records.ts'
export type {
  PairRequest,
  ProjectRequest,
  RemoteHostRegistration,
  ReportRequest,
  ReportResponse,
  StationApiRequest,
  StationApiResponse,
  StationProjectionBody,
  StationProjectionReference,
  StationReadiness,
  StatusResponse,
} from './protocol/api-records.ts'
export {
  CURRENT_STATION_PROTOCOL_SUPPORT,
  decideStationProtocolPreface,
  decodeStationProtocolPreface,
  negotiateStationProtocol,
  selectStationProtocolCodec,
  stationProtocolAccept,
  stationProtocolOffer,
  stationProtocolReject,
  stationProtocolSupport,
} from './protocol/preface.ts'
export type { StationProtocolPeerDiagnostics, StationProtocolSupport } from './protocol/preface.ts'
export {
  LONGEST_FRAME_OF_REMOTE,
  STATION_CONTROL_MAX_FRAME_BYTES,
  STATION_CONTROL_REQUEST_TIMEOUT_MS,
  decideStationSessionCorrelation,
  decodeStationSessionFrame,
  encodeStationControlFrame,
  stationControlErr,
  stationControlOk,
  stationSessionRequest,
  stationSessionResponse,
} from './protocol/session-frames.ts'
export type {
  StationControlEnvelope,
  StationControlErr,
  StationControlErrorCode,
  StationSessionRequestFrame,
  StationSessionResponseFrame,
} from './protocol/session-frames.ts'
export { StationPersistenceError } from './state/failures.ts'
export type {
  StationConfigurationError,
  StationIdentityMismatchError,
  StationPairingConflictError,
  StationPairingTopologyError,
  StationProjectionIntegrityError,
  StationSelfPairingError,
} from './state/failures.ts'
export { StationFleetTargetRepository } from './state/fleet-targets.ts'
export type {
  StationFleetTarget,
  StationFleetTargetCorruptRecordError,
  StationFleetTargetIdentity,
  StationFleetTargetPersistenceError,
  StationFleetTargetRepositoryShape,
} from './state/fleet-targets.ts'
export { StationRepositoryLive } from './state/station-repository-live.ts'
export { StationRepository } from './state/station-repository.ts'
export type { StationFacts, StationRepositoryShape } from './state/station-repository.ts'
export {
  StationStatusService,
  deployRecordFromResult,
  kernelRecordFromSnapshot,
} from './state/station-status.ts'
export type {
  StationDeployRecord,
  StationKernelRecord,
  StationStatusDocument,
} from './state/station-status.ts'
