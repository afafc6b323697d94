/*
 * Narrows the general Station session to what one Remote may ask of this end. An incoming request
 * is judged by its operation first and by its sender and target ids second, and what passes goes
 * to the report handler that the opener supplied. The agreed protocol and the Remote's greeting
 * stay on the session for whoever holds it.
 */
import type { InstallationId } from '../../../shared/work/types.ts'
import { stationControlErr } from '../../station/index.ts'
import type {
  ReportRequest,
  StationApiRequest,
  StationControlEnvelope,
  StatusResponse,
} from '../../station/index.ts'
import type { FrameLines } from '../session/frame-lines.ts'
import { StationSession } from '../session/station-session.ts'
import type { Offence } from '../session/station-session.ts'
import type { StationProtocolBinding } from './protocol-binding.ts'

export type OnRemoteReport = (report: ReportRequest) => Promise<StationControlEnvelope>

interface Options {
  readonly lines: FrameLines
  readonly ownInstallationId: InstallationId
  readonly peerInstallationId: InstallationId
  readonly protocol: StationProtocolBinding
  readonly onRemoteReport: OnRemoteReport
}

/** The Ruvoded Center's session with one Remote, which may report and ask nothing else. */
export class StationPeerSession extends StationSession {
  readonly peerInstallationId: InstallationId
  readonly protocol: StationProtocolBinding
  /** What the Remote said of itself before anything else. */
  greeting!: StatusResponse

  constructor({ lines, ownInstallationId, peerInstallationId, protocol, onRemoteReport }: Options) {
    super({
      lines,
      peerInstallationId,
      offenceOf: (request) => offenceOf(request, peerInstallationId, ownInstallationId),
      // The cast holds only for requests that offenceOf found nothing against, as it lets no
      // operation but report pass.
      answer: (request) => onRemoteReport(request as ReportRequest),
    })
    this.peerInstallationId = peerInstallationId
    this.protocol = protocol
  }
}

function offenceOf(
  request: StationApiRequest,
  peer: InstallationId,
  own: InstallationId,
): Offence | undefined {
  // Judged before the ids, so a forbidden operation gets a written denial whoever it names as
  // sender. A mismatch of ids below carries no answer.
  if (request.op !== 'report') {
    const message = 'A Remote may initiate only report on the CC-opened session'
    return {
      message: 'Remote initiated a forbidden Station operation',
      answer: stationControlErr('authorization_denied', message, false),
    }
  }
  // A report from A to B passes only where the peer is A and the own id is B.
  const isOfPeer = request.senderInstallationId === peer && request.targetInstallationId === own
  return isOfPeer ? undefined : { message: 'Inbound Station request does not match this peer route' }
}
