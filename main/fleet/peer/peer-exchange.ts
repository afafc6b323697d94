/*
 * Opens a session with a station in two stages: agree on a protocol version, then have the station
 * say who it is. A program that exits with the code for knowing no preface is tried again over a
 * second connection, in the legacy protocol. Both ways meet in one verification step, which holds
 * back the Remote's reports until the greeting has arrived. Whatever fails leaves open as a
 * StationPeerExchangeError, whose reason tells a protocol problem from a failed connection.
 */
import type { InstallationId } from '../../../shared/work/types.ts'
import {
  SshExitError,
  SshTimeoutError,
  remoteOrlendStationCommand,
  remoteOrlendStationNegotiation,
  dedicatedStream,
} from '../../ssh/index.ts'
import type { RemotePackagedPlatform, SshRoute, SshTransport } from '../../ssh/index.ts'
import {
  LONGEST_FRAME_OF_REMOTE,
  STATION_API_PROTOCOL,
  decideStationProtocolPreface,
  decodeStationProtocolPreface,
  selectStationProtocolCodec,
  stationProtocolOffer,
} from '../../station/index.ts'
import type { StationProtocolPeerDiagnostics } from '../../station/index.ts'
import {
  OpenSshStationBootstrapError,
  StationPeerExchangeError,
  StationSessionTransportError,
} from '../session/failures.ts'
import { FrameLines } from '../session/frame-lines.ts'
import { silence } from './bootstrap-status.ts'
import { type OnRemoteReport, StationPeerSession } from './peer-session.ts'
import { bindNegotiatedStationProtocol } from './protocol-binding.ts'
import type { StationProtocolBinding } from './protocol-binding.ts'

/** Which station, and the way to it. */
export interface StationPeerRoute {
  /**
   * The installation that is expected to answer. The route alone does not prove it, as another
   * station may stand at the same endpoint.
   */
  readonly peerInstallationId: InstallationId
  readonly route: SshRoute
  readonly platform: RemotePackagedPlatform
}

/** The station program of the other machine has no choice of versions yet. */
const KNOWS_NO_PREFACE = 64

/** Opens sessions with other stations, through the program that each of them has for this. */
export class StationPeerExchange {
  /**
   * Negotiation uses connectWithExitObservation, since the exit code decides about the fallback.
   * The legacy way needs only connect.
   */
  readonly #ssh: Pick<SshTransport, 'connect' | 'connectWithExitObservation'>
  readonly #own: InstallationId
  readonly #local: StationProtocolPeerDiagnostics

  constructor(
    ssh: Pick<SshTransport, 'connect' | 'connectWithExitObservation'>,
    ownInstallationId: InstallationId,
    diagnostics: StationProtocolPeerDiagnostics,
  ) {
    this.#ssh = ssh
    this.#own = ownInstallationId
    this.#local = diagnostics
  }

  /** The session has been shown to lead to the station that was asked for. */
  async open(peer: StationPeerRoute, onRemoteReport: OnRemoteReport): Promise<StationPeerSession> {
    // The fallback sits inside this try, so a failure of the legacy attempt is put into the same
    // kind of error as one of the negotiation.
    try {
      return await this.#negotiate(peer, onRemoteReport).catch((error: unknown) => {
        // This one exit code alone leads to the fallback. Any other failure, a refused negotiation
        // among them, must not downgrade the session to the legacy protocol.
        if (error instanceof SshExitError && error.code === KNOWS_NO_PREFACE) {
          return this.#openLegacy(peer, onRemoteReport)
        }
        throw error
      })
    } catch (error) {
      throw this.#told(peer, error)
    }
  }

  #negotiate(peer: StationPeerRoute, onRemoteReport: OnRemoteReport): Promise<StationPeerSession> {
    const program = dedicatedStream(peer.route, remoteOrlendStationNegotiation(peer.platform))
    return this.#ssh.connectWithExitObservation(program, async (lease) => {
      const lines = new FrameLines(lease, LONGEST_FRAME_OF_REMOTE)
      const offer = stationProtocolOffer(this.#local)
      await lines.send(offer)
      const first = await lines.next()
      // The program has ended without a line. Its exit code tells an old program from one that is
      // absent, busy or has no running station.
      if (first === undefined) {
        const { endpoint } = peer.route
        const code = await lease.exitCode
        if (code !== KNOWS_NO_PREFACE) throw silence(code, lines.complaint)
        // Thrown as an SshExitError so that open recognises it and falls back, just as it would if
        // the SSH layer had thrown it.
        throw new SshExitError({ endpoint, operation: 'stream', code })
      }
      const decoded = decodeStationProtocolPreface(first)
      // The answer to an offer is a decision. An offer in return is well formed, but refused like
      // a line that does not decode.
      if (!decoded.ok || decoded.value.frame === 'offer') {
        throw this.#refused(peer, 'Remote did not return one strict compatibility response')
      }
      // Passed on with the errors below, so that they can show what both sides support.
      const { appVersion, stateSchemaVersion, support } = decoded.value
      const theirs = { appVersion, stateSchemaVersion, support }
      const decision = decideStationProtocolPreface(offer, decoded.value)
      // Two sound stations of different ages can end here, so it has a reason of its own and is
      // kept apart from answers that break the rules.
      if (decision._tag === 'no-common') {
        throw new StationPeerExchangeError({
          peerInstallationId: peer.peerInstallationId,
          reason: 'protocol-incompatible',
          message: 'Ruvoded Center and Remote have no common Station protocol',
          localProtocol: this.#local,
          peerProtocol: theirs,
        })
      }
      // Covers an answer that does not fit the offer, such as a selected version that was not
      // among those offered.
      if (decision._tag !== 'accepted') {
        throw this.#refused(peer, 'Remote returned an inconsistent compatibility decision', theirs)
      }
      const { selected } = decision
      // A version agreed on is of use only if this build has a codec for it, so this is checked
      // before a session is built on it.
      if (!selectStationProtocolCodec(selected)) {
        throw this.#refused(peer, `Station protocol ${selected} has no compiled codec`, theirs)
      }
      return this.#verified(
        peer,
        lines,
        bindNegotiatedStationProtocol(selected, this.#local, theirs),
        onRemoteReport,
      )
    })
  }

  /**
   * Sends no offer and starts straight with session frames. The binding therefore holds only the
   * local diagnostics, as the other side never told its own.
   */
  #openLegacy(peer: StationPeerRoute, onRemoteReport: OnRemoteReport): Promise<StationPeerSession> {
    const program = dedicatedStream(peer.route, remoteOrlendStationCommand(peer.platform))
    return this.#ssh.connect(program, (lease) => {
      const protocol = { compatibility: 'legacy-v2', negotiatedProtocol: 2, local: this.#local } as const
      const lines = new FrameLines(lease, LONGEST_FRAME_OF_REMOTE)
      return this.#verified(peer, lines, protocol, onRemoteReport)
    })
  }

  /** Reports of the Remote wait until it has said who it is. */
  async #verified(
    { peerInstallationId }: StationPeerRoute,
    lines: FrameLines,
    protocol: StationProtocolBinding,
    onRemoteReport: OnRemoteReport,
  ): Promise<StationPeerSession> {
    // Resolved once the greeting is there. Reports that come earlier hang on it and are handed
    // over afterwards.
    const verification = Promise.withResolvers<void>()
    const session = new StationPeerSession({
      lines,
      ownInstallationId: this.#own,
      peerInstallationId,
      protocol,
      onRemoteReport: (report) => verification.promise.then(() => onRemoteReport(report)),
    })
    // The question goes through the session itself, so the session has to exist before the station
    // is verified. If it rejects, the promise above stays pending and reports held back by it are
    // never passed on.
    session.greeting = await session.request({ protocol: STATION_API_PROTOCOL, op: 'status' })
    verification.resolve()
    return session
  }

  #refused(
    { peerInstallationId }: StationPeerRoute,
    message: string,
    peerProtocol?: StationProtocolPeerDiagnostics,
  ): StationPeerExchangeError {
    // The peer's diagnostics are left out altogether when its answer could not be read.
    return new StationPeerExchangeError({
      peerInstallationId,
      reason: 'protocol-negotiation',
      message,
      localProtocol: this.#local,
      ...(peerProtocol && { peerProtocol }),
    })
  }

  /**
   * The order matters: errors that already have a reason pass unchanged, unreadable or oversized
   * frames count as failed negotiation, and the rest becomes a failed connection with the original
   * as its cause.
   */
  #told(peer: StationPeerRoute, error: unknown): StationPeerExchangeError {
    if (error instanceof StationPeerExchangeError) return error
    const isMalformed =
      error instanceof StationSessionTransportError &&
      (error.reason === 'malformed-frame' || error.reason === 'frame-too-large')
    if (isMalformed) return this.#refused(peer, error.message)
    return new StationPeerExchangeError({
      peerInstallationId: peer.peerInstallationId,
      reason: 'connect-failed',
      message: 'OpenSSH Station peer session could not be opened',
      localProtocol: this.#local,
      cause: inOtherWords(error),
    })
  }
}

/** To a machine that is a Remote of this one already, and was asked for its kind just before. */
function inOtherWords(error: unknown): unknown {
  if (error instanceof SshTimeoutError) return new Error('the machine answers, but Orlend on it does not')
  // The general message for "busy" also offers another Center as the explanation. That does not
  // fit a machine already enrolled here, so it is replaced.
  const isBusy = error instanceof OpenSshStationBootstrapError && error.reason === 'busy'
  return isBusy ? new Error('it still holds an earlier connection, for two minutes at most') : error
}
