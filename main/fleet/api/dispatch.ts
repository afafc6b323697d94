import { Effect, Result } from 'effect'
import type { Run } from '../../base/subsystem.ts'
import { stationControlErr, stationControlOk } from '../../station/index.ts'
import type {
  StationApiRequest,
  StationControlEnvelope,
  StationControlErr,
  StationReadiness,
} from '../../station/index.ts'
import { StationApiService } from './types.ts'
import type { StationApiFailure, StationApiPeer } from './types.ts'

/** Proves that a session was admitted. Only its identity counts. */
export interface StationTransportAdmission {
  readonly _tag: 'StationTransportAdmission'
}

const admittedTransports = new WeakMap<object, StationApiPeer>()

/** For a session that reached this station's own socket: only its Ruvoded Center opens one. */
export function admitOwnerLocalStationHandoff(): StationTransportAdmission {
  const admission = Object.freeze({ _tag: 'StationTransportAdmission' } as const)
  admittedTransports.set(admission, { kind: 'command-center-route' })
  return admission
}

/** Answers every request with an envelope, whatever happens. */
export async function dispatchStationApiRequest(
  admission: StationTransportAdmission,
  request: StationApiRequest,
  readiness: StationReadiness,
  run: Run<StationApiService>,
): Promise<StationControlEnvelope> {
  const peer = admittedTransports.get(admission)
  if (peer === undefined) {
    const message = 'station control requires an admitted transport peer'
    return stationControlErr('authorization_denied', message, false)
  }
  const answer = Effect.flatMap(StationApiService, (api) => api.handle(request, readiness, peer))
  try {
    const result = await run(Effect.result(answer))
    if (Result.isSuccess(result)) return stationControlOk(result.success)
    return refuse(request, result.failure)
  } catch (fault) {
    return refuse(request, fault)
  }
}

/** The peer is not told why, and repeats what was refused: so it has to be found here. */
function refuse({ op }: StationApiRequest, failure: unknown): StationControlErr {
  console.warn(`[station-api] ${op} refused:`, failure)
  return stationControlErrorEnvelope(failure)
}

type ControlError = Parameters<typeof stationControlErr>

const UNAVAILABLE: ControlError = ['unavailable', 'station state is temporarily unavailable', true]
const DAMAGED: ControlError = ['integrity_error', 'station payload failed its integrity check', false]
const CONFLICT: ControlError = ['state_conflict', 'station state conflicts with the request', false]
const REJECTED: ControlError = ['request_rejected', 'station request was rejected', false]

const CONTROL_ERRORS: Readonly<Record<StationApiFailure['_tag'], ControlError>> = {
  StationPersistenceError: UNAVAILABLE,
  WorkRepositoryError: UNAVAILABLE,
  StationFleetTargetPersistenceError: UNAVAILABLE,
  StationApiDependencyError: UNAVAILABLE,
  CanvasError: UNAVAILABLE,
  StationProjectionIntegrityError: DAMAGED,
  StationPairingConflictError: CONFLICT,
  WorkReplicationError: CONFLICT,
  StationIdentityMismatchError: REJECTED,
  StationSelfPairingError: REJECTED,
  StationPairingTopologyError: REJECTED,
  StationConfigurationError: REJECTED,
  StationApiInvariantError: REJECTED,
  StationPortfolioError: REJECTED,
  StationFleetTargetCorruptRecordError: REJECTED,
}

/** The peer learns the kind of the failure and whether to try again, nothing of what is stored here. */
export function stationControlErrorEnvelope(failure: unknown): StationControlErr {
  const tag = typeof failure === 'object' && failure !== null && '_tag' in failure ? failure._tag : undefined
  const known = typeof tag === 'string' && Object.hasOwn(CONTROL_ERRORS, tag)
  if (!known) return stationControlErr('internal_error', 'station request failed', false)
  return stationControlErr(...CONTROL_ERRORS[tag as StationApiFailure['_tag']])
}
