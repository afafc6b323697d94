/*
 * Puts a scripted Remote at the other end of a peer exchange and checks how the exchange reacts
 * when it breaks the rules. The script sees each parsed line with its number and returns the raw
 * text or objects to send back. One group of cases fails while the session is being opened, the
 * other after it has opened. No SSH process is involved, as a lease made of in-memory streams
 * takes its place.
 */
import { PassThrough } from 'node:stream'
import { expect, it, vi } from 'vitest'
import { RemotePackagedPlatform } from '../../ssh/packaged-platform.ts'
import { parseSshRoute } from '../../ssh/route.ts'
import type { SshTransport } from '../../ssh/ssh-transport.ts'
import { STATION_API_PROTOCOL } from '../../station/protocol/api-records.ts'
import type { StationApiRequest, StationApiResponse } from '../../station/protocol/api-records.ts'
import {
  CURRENT_STATION_PROTOCOL_SUPPORT,
  stationProtocolAccept,
  stationProtocolOffer,
} from '../../station/protocol/preface.ts'
import { stationControlOk, stationSessionRequest } from '../../station/protocol/session-frames.ts'
import { StationPeerExchange } from './peer-exchange.ts'

const diagnostics = { appVersion: '1', stateSchemaVersion: 1, support: CURRENT_STATION_PROTOCOL_SUPPORT }
/**
 * Made by the real accept function from an offer with the same diagnostics, so it is valid by
 * itself. The cases below spoil one field at a time.
 */
const accept = stationProtocolAccept(stationProtocolOffer(diagnostics), diagnostics)
const route = {
  peerInstallationId: 'remote',
  route: parseSshRoute({ endpoint: 'box' }),
  platform: RemotePackagedPlatform.decode('box', 'Linux\n'),
}

const status = (installationId: string): StationApiResponse => ({
  protocol: STATION_API_PROTOCOL,
  op: 'status',
  installationId,
  state: 'ready',
  readiness: { database: true, workControl: true, simulation: true, session: true },
  receivedThrough: [],
  peerAcknowledgedThrough: [],
  observedAt: 'now',
})

/** Connects to a Remote that answers each line as the test says. */
function meet(answersTo: (line: any, count: number) => readonly (object | string)[]) {
  const stdout = new PassThrough()
  let count = 0
  const lease = {
    stdout,
    stderr: new PassThrough(),
    exitCode: new Promise<number>(() => {}),
    // Answers are in the output before the write resolves. A string goes out as it is, with no
    // line end added, so that a script can send something that is not a frame.
    write: async (bytes: Uint8Array) => {
      for (const answer of answersTo(JSON.parse(Buffer.from(bytes).toString()), count++)) {
        stdout.write(typeof answer === 'string' ? answer : `${JSON.stringify(answer)}\n`)
      }
    },
    // Ending the output is how the reader learns that the connection is over.
    close: async () => void stdout.end(),
  }
  // Only the negotiating way in is offered. A fall back to the legacy one would fail here, so
  // these tests cover the negotiated path.
  const ssh = {
    connectWithExitObservation: (_program: unknown, use: (given: typeof lease) => unknown) => use(lease),
  }
  const onRemoteReport = vi.fn()
  const exchange = new StationPeerExchange(ssh as unknown as SshTransport, 'center', diagnostics)
  return { session: exchange.open(route, onRemoteReport), onRemoteReport }
}

/**
 * Echoes the id of the question that it is given, so a caller can force a mismatch by replacing
 * that id, as the case with "q0" does.
 */
const answering = ({ requestId }: { requestId: string }, response: object) => ({
  protocol: 'orlend/station-session/v2',
  frame: 'response',
  requestId,
  envelope: stationControlOk(response as StationApiResponse),
})

// The first four cases break the very first line and end as "protocol-negotiation". The last two
// accept the protocol and then fail at the status question, hence "connect-failed". The long case
// sends 2 ** 25 + 1 = 33,554,433 characters without a line end.
it.each<[string, (line: any, count: number) => readonly (object | string)[], string]>([
  ['greets in its own words', () => ['Welcome to Box!\n'], 'protocol-negotiation'],
  ['has more to say than reports can hold', () => ['x'.repeat(2 ** 25 + 1)], 'protocol-negotiation'],
  ['says more than it may', () => [{ ...accept, more: 1 }], 'protocol-negotiation'],
  ['chooses a version that nobody offered', () => [{ ...accept, selected: 9 }], 'protocol-negotiation'],
  [
    'is another station',
    (line, count) => [count === 0 ? accept : answering(line, status('other'))],
    'connect-failed',
  ],
  [
    'answers another question',
    (line, count) => [count === 0 ? accept : answering({ ...line, requestId: 'q0' }, status('remote'))],
    'connect-failed',
  ],
])('no session comes about with a Remote that %s', async (_, answersTo, reason) => {
  await expect(meet(answersTo).session).rejects.toMatchObject({ reason })
})

const protocol = STATION_API_PROTOCOL
/**
 * The batch is empty, so it is the installation ids alone that make a report unacceptable.
 */
const report = (senderInstallationId: string, targetInstallationId: string): StationApiRequest => ({
  protocol,
  op: 'report',
  senderInstallationId,
  targetInstallationId,
  batch: { records: [], acknowledge: [], hasMore: false },
})

it.each<[string, StationApiRequest]>([
  ['asks for more than to report', { protocol, op: 'status' }],
  ['reports in the name of another one', report('other', 'center')],
  ['reports to another one', report('remote', 'other')],
])('the session with a Remote that %s ends, and nothing is taken', async (_, request) => {
  // The status answer goes first, so the session opens properly. The forbidden request follows in
  // the same write and must end it.
  const { session, onRemoteReport } = meet((line, count) =>
    count === 0 ? [accept] : [answering(line, status('remote')), stationSessionRequest(request)],
  )
  const { closed } = await session
  expect(await closed).toMatchObject({ reason: 'protocol-failed' })
  // Ending the session is not enough: the report must not have reached the handler before that.
  expect(onRemoteReport).not.toHaveBeenCalled()
})
