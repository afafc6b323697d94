/*
 * Typed failures for setting up a session with another station and for running it.
 * `Data.TaggedError` makes each a real `Error` with a `_tag`, so it can be thrown in a promise or
 * matched by tag in Effect, and `reason` tells the cases apart where a class has several. A
 * transport error does not reach a waiting request as it is: the session turns it into a closed
 * error that keeps its message.
 */
import { Data } from 'effect'
import type { InstallationId } from '../../../shared/work/types.ts'
import type {
  StationApiRequest,
  StationControlErrorCode,
  StationProtocolPeerDiagnostics,
} from '../../station/index.ts'

/** No session with the other station came about. */
export class StationPeerExchangeError extends Data.TaggedError('StationPeerExchangeError')<{
  readonly peerInstallationId: InstallationId
  readonly reason: 'connect-failed' | 'protocol-incompatible' | 'protocol-negotiation'
  readonly message: string
  readonly localProtocol: StationProtocolPeerDiagnostics
  readonly peerProtocol?: StationProtocolPeerDiagnostics
  readonly cause?: unknown
}> {}

/** The lines between two stations broke a rule, or broke off. */
export class StationSessionTransportError extends Data.TaggedError('StationSessionTransportError')<{
  readonly reason: 'closed' | 'read-failed' | 'write-failed' | 'malformed-frame' | 'frame-too-large'
  readonly message: string
}> {}

/** Why a session ended. All its open requests fail with it. */
export class StationPeerSessionClosedError extends Data.TaggedError('StationPeerSessionClosedError')<{
  readonly peerInstallationId: InstallationId
  readonly reason:
    | 'local-close'
    | 'transport-ended'
    | 'transport-failed'
    | 'protocol-failed'
    | 'request-timeout'
  readonly message: string
}> {}

export class StationPeerSessionProtocolError extends Data.TaggedError('StationPeerSessionProtocolError')<{
  readonly peerInstallationId: InstallationId
  /**
   * `other-installation` means a status answer came from a different installation than the
   * expected one; `response-mismatch` covers any other answer that does not fit its request.
   */
  readonly reason: 'response-mismatch' | 'other-installation'
  readonly message: string
}> {}

export class StationPeerSessionCapacityError extends Data.TaggedError('StationPeerSessionCapacityError')<{
  readonly peerInstallationId: InstallationId
  readonly limit: number
}> {
  /**
   * Fixed here, so whoever throws it passes only the peer and the limit.
   */
  override readonly message = 'Station session pending request limit reached'
}

/** The other station said no. */
export class StationPeerRejectedError extends Data.TaggedError('StationPeerRejectedError')<{
  readonly peerInstallationId: InstallationId
  readonly operation: StationApiRequest['op']
  /**
   * The code, the message and `retryable` are taken over from the error the other station sent.
   */
  readonly code: StationControlErrorCode
  readonly message: string
  readonly retryable: boolean
}> {}

export class OpenSshStationBootstrapError extends Data.TaggedError('OpenSshStationBootstrapError')<{
  readonly reason:
    | 'not-installed'
    | 'not-running'
    | 'busy'
    | 'missing-response'
    | 'response-mismatch'
    | 'remote-rejected'
    | 'second-frame'
    | 'remote-exit'
    | 'timeout'
  readonly message: string
}> {}
