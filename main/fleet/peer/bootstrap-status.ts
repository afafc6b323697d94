/*
 * Holds one short conversation with the station program of another machine, before any lasting
 * session exists. A question goes out as a single frame, the answer is matched to it, and the
 * program must then end with exit code 0. The public functions read the envelope that comes back,
 * as a status or as a sign of another owner. When the program ends without an answer, its exit
 * code and complaint are turned into a reason that the operator can act on.
 */
import { STATION_HUNG_UP, STATION_NOT_RUNNING } from '../../../shared/station/control-socket.ts'
import { inTime } from '../../base/deadlines.ts'
import { remoteOrlendStationCommand, dedicatedStream } from '../../ssh/index.ts'
import type { RemotePackagedPlatform, SshRoute, SshTransport } from '../../ssh/index.ts'
import {
  LONGEST_FRAME_OF_REMOTE,
  STATION_API_PROTOCOL,
  STATION_CONTROL_REQUEST_TIMEOUT_MS as TIMEOUT_MS,
  decideStationSessionCorrelation,
  decodeStationSessionFrame,
  stationSessionRequest,
} from '../../station/index.ts'
import type {
  PairRequest,
  StationApiRequest,
  StationControlEnvelope,
  StatusResponse,
} from '../../station/index.ts'
import { OpenSshStationBootstrapError } from '../session/failures.ts'
import { failure, FrameLines, NOT_AS_AGREED } from '../session/frame-lines.ts'

type Ssh = Pick<SshTransport, 'connect'>

/** Asks a station that is not known yet who it is. */
export async function bootstrapOpenSshStationStatus(
  ssh: Ssh,
  route: SshRoute,
  platform: RemotePackagedPlatform,
): Promise<StatusResponse> {
  const answer = await ask(ssh, route, platform, { protocol: STATION_API_PROTOCOL, op: 'status' })
  if (answer.ok && answer.response.op === 'status') return answer.response
  // A rejected status request is read as the mark of a Center, while other refusals get the vaguer
  // message.
  const isCenter = !answer.ok && answer.error.code === 'request_rejected'
  throw new OpenSshStationBootstrapError({
    reason: 'remote-rejected',
    message: isCenter ? 'It is a Ruvoded Center itself.' : 'It does not say who it is.',
  })
}

/** Whether a station that is paired belongs to another one than that of the request. To its own it only says so again. */
export async function isPairedWithOther(
  ssh: Ssh,
  route: SshRoute,
  platform: RemotePackagedPlatform,
  request: PairRequest,
): Promise<boolean> {
  const answer = await ask(ssh, route, platform, request)
  // False covers an accepted request as well as a refusal with another code, so it does not prove
  // that the pairing went through.
  return !answer.ok && answer.error.code === 'state_conflict'
}

/** One question to a station, and its answer. */
async function ask(
  ssh: Ssh,
  route: SshRoute,
  platform: RemotePackagedPlatform,
  question: StationApiRequest,
): Promise<StationControlEnvelope> {
  const program = dedicatedStream(route, remoteOrlendStationCommand(platform))
  // Opened outside of the conversation, so that the cleanup below can reach the lease even when
  // the deadline cuts the conversation short.
  const opening = ssh.connect(program, (lease) => Promise.resolve(lease))
  const converse = async () => {
    const lease = await opening
    const lines = new FrameLines(lease, LONGEST_FRAME_OF_REMOTE)
    const request = stationSessionRequest(question)
    await lines.send(request)
    let answer: StationControlEnvelope | undefined
    // Reads on until the output ends and does not stop at the answer, as a second frame would
    // otherwise go unnoticed.
    for (let value = await lines.next(); value !== undefined; value = await lines.next()) {
      const frame = decodeStationSessionFrame(value)
      if (!frame.ok) throw failure('malformed-frame', NOT_AS_AGREED)
      // A station that was a Remote before begins to report at once.
      if (frame.value.frame === 'request' && frame.value.request.op === 'report') continue
      if (answer) throw failed('second-frame', 'received more than one frame')
      if (frame.value.frame === 'request') throw failed('response-mismatch', 'received a request frame')
      // An answer counts only when it correlates with the request that was sent, so a stray
      // response cannot pass for it.
      if (decideStationSessionCorrelation(request, frame.value)._tag !== 'correlated') {
        throw failed('response-mismatch', 'response did not match its request')
      }
      answer = frame.value.envelope
      // Nothing more will be asked. The loop then waits for the other side to finish its output.
      await lease.closeInput()
    }
    if (!answer) throw silence(await lease.exitCode, lines.complaint)
    if ((await lease.exitCode) !== 0) throw failed('remote-exit', 'helper exited unsuccessfully')
    return answer
  }
  try {
    // The deadline covers connecting, the exchange and the exit of the program together, not each
    // of them.
    return await inTime(converse(), TIMEOUT_MS, () =>
      failed('timeout', `exceeded its ${TIMEOUT_MS}ms deadline`),
    )
  } finally {
    // A connection that never opened needs no closing. Its error is swallowed here because the
    // conversation awaits the same promise and reports it.
    await opening.then(
      (lease) => lease.close(),
      () => {},
    )
  }
}

/** What a shell answers for a program that is not there. */
const NO_SUCH_PROGRAM = 127

/** Why the program that leads to the station has ended without a word from there. */
export function silence(exitCode: number, complaint: string): OpenSshStationBootstrapError {
  const told = (reason: OpenSshStationBootstrapError['reason'], message: string) =>
    new OpenSshStationBootstrapError({ reason, message })
  // The exit code is looked at before the complaint, as a shell's own message would match none of
  // the prefixes below.
  if (exitCode === NO_SUCH_PROGRAM) return told('not-installed', 'Install Orlend there first.')
  // Older ones say it in another way.
  if (complaint.startsWith(STATION_HUNG_UP) || /EPIPE|ECONNRESET/.test(complaint)) {
    return told(
      'busy',
      'It belongs to another Ruvoded Center, or is just busy with one. Try again in a moment.',
    )
  }
  if (complaint.startsWith(STATION_NOT_RUNNING)) return told('not-running', 'Start Orlend there first.')
  // The complaint is added in brackets if there is one: "x" gives "ended without a status response
  // (x)", and an empty one adds nothing.
  return failed('missing-response', `ended without a status response${complaint && ` (${complaint})`}`)
}

const failed = (reason: OpenSshStationBootstrapError['reason'], what: string) =>
  new OpenSshStationBootstrapError({ reason, message: `OpenSSH Station bootstrap ${what}` })
