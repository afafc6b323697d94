/*
 * Opens the socket through which the Ruvoded Center reaches this station, and holds the one
 * session that may run there. A connection has to come through SSH; its first line then decides
 * whether versions are negotiated or the peer is taken for an older one that starts with a
 * request. The session answers the requests of the Center, and reports go the other way over the
 * same line. The current session and the kind of its peer are shared between the serving of a
 * socket and the handle that is returned, so they must be set before the subscribers are told.
 */
import { createServer } from 'node:net'
import type { Socket } from 'node:net'
import { PassThrough } from 'node:stream'
import {
  resolveStationControlHome,
  STATION_PROGRAM,
  stationControlSocketPath,
} from '../../../shared/station/control-socket.ts'
import { Subscribers } from '../../base/subscribers.ts'
import type { Run } from '../../base/subsystem.ts'
import { comesThroughSsh } from '../../process/index.ts'
import { ControlServer } from '../../socket/index.ts'
import type { ControlDrainReceipt } from '../../socket/index.ts'
import { admitOwnerLocalStationHandoff, dispatchStationApiRequest } from '../api/dispatch.ts'
import type { StationApiService } from '../api/types.ts'
import {
  STATION_CONTROL_REQUEST_TIMEOUT_MS,
  decodeStationProtocolPreface,
  negotiateStationProtocol,
  stationControlErr,
  stationProtocolAccept,
  stationProtocolReject,
} from '../../station/index.ts'
import type {
  ReportRequest,
  ReportResponse,
  StationApiRequest,
  StationProtocolPeerDiagnostics,
  StationReadiness,
} from '../../station/index.ts'
import { failure, FrameLines } from '../session/frame-lines.ts'
import { StationSession } from '../session/station-session.ts'

/** A Remote at work speaks once a minute. After a longer silence the line is dead, and would keep the door shut. */
const LONGEST_SILENCE_MS = 90_000
const SHUTDOWN_GRACE_MS = 2000
const SHUTDOWN_DEADLINE_MS = 4000

interface Options {
  readonly home: string
  readonly diagnostics: StationProtocolPeerDiagnostics
  readonly run: Run<StationApiService>
  /**
   * `session` is left out because a request that arrives here proves that there is one; it is
   * added as `true` when the request is dispatched.
   */
  readonly readiness: () => Omit<StationReadiness, 'session'>
  /** Without this everything is admitted. */
  readonly admitRequest?: (request: StationApiRequest) => boolean
  readonly requestTimeoutMs?: number
  readonly longestSilenceMs?: number
}

export interface StationControlServer {
  readonly ready: () => boolean
  readonly sessionReady: () => boolean
  /** Called when a session has begun or ended, and at once when there is one. */
  readonly subscribeSession: (listener: (isReady: boolean) => void) => () => void
  /** Tells the Ruvoded Center what happened here. */
  readonly report: (request: ReportRequest) => Promise<ReportResponse>
  readonly beginShutdown: () => void
  readonly close: () => Promise<ControlDrainReceipt>
}

/** Where the Ruvoded Center of this station comes in, through `orlend-station`. One session at a time. */
export async function startStationControlServer({
  home,
  diagnostics,
  run,
  readiness,
  admitRequest = () => true,
  requestTimeoutMs = STATION_CONTROL_REQUEST_TIMEOUT_MS,
  longestSilenceMs = LONGEST_SILENCE_MS,
}: Options): Promise<StationControlServer> {
  const subscribers = new Subscribers<boolean>(
    '[station control] a change of the session could not be followed',
  )
  let session: StationSession | undefined
  // Belongs to the current session and is set anew with each one. It is read only while there is a
  // session.
  let isLegacy = false

  // Called once for each session: the admission is taken when it begins and then holds for all its
  // requests.
  const answerOf = () => {
    const admission = admitOwnerLocalStationHandoff()
    return (request: StationApiRequest) => {
      if (!admitRequest(request)) {
        const refusal = stationControlErr('authorization_denied', 'station operation is not admitted', false)
        return Promise.resolve(refusal)
      }
      return dispatchStationApiRequest(admission, request, { ...readiness(), session: true }, run)
    }
  }

  const serve = async (socket: Socket) => {
    const lines = new FrameLines(streamsOf(socket))
    try {
      const first = await lines.next()
      // The peer has gone before it sent a whole line.
      if (first === undefined) return await lines.close()
      const preface = decodeStationProtocolPreface(first)
      if (preface.ok) {
        // An acceptance or a refusal makes no sense as a first word. The throw leads to the
        // `catch` below, which closes the line.
        if (preface.value.frame !== 'offer') throw failure('malformed-frame', 'expected an offer')
        if (negotiateStationProtocol(diagnostics.support, preface.value.support)._tag === 'no-common') {
          // The refusal carries the diagnostics of this side, so the peer can tell why. Ending
          // instead of destroying lets it still arrive.
          await lines.send(stationProtocolReject(diagnostics))
          return void socket.end()
        }
        await lines.send(stationProtocolAccept(preface.value, diagnostics))
      }
      // The usual 90 seconds leave 30 to spare for a peer that speaks once a minute.
      socket.setTimeout(longestSilenceMs)
      // A peer that knows no other version begins at once.
      const open = new StationSession(
        { lines, answer: answerOf(), requestTimeoutMs },
        preface.ok ? undefined : first,
      )
      // Set before anybody is told, so that a listener can send a report at once.
      session = open
      isLegacy = !preface.ok
      subscribers.tell(true)
      // Waits here for as long as the session lasts. It is cleared before the subscribers hear of
      // its end, so a report from a listener fails at once instead of going to a dead line.
      await open.closed
      session = undefined
      subscribers.tell(false)
    } catch {
      await lines.close()
    }
  }

  // Without `allowHalfOpen` Node would end the socket as soon as the peer has finished sending,
  // and answers still under way would be lost.
  const server = await ControlServer.open(createServer({ allowHalfOpen: true }), {
    socketPath: stationControlSocketPath(resolveStationControlHome(home, undefined, process.env)),
    label: 'station control',
    admits: (socket) => comesThroughSsh(socket, STATION_PROGRAM),
    maxClients: 1,
    silenceMs: requestTimeoutMs,
    shutdownGraceMs: SHUTDOWN_GRACE_MS,
    shutdownDeadlineMs: SHUTDOWN_DEADLINE_MS,
    operations: [],
    serve: (socket) => {
      // Not awaited: the server gets the socket back at once, while the session goes on by itself.
      void serve(socket)
      return { socket }
    },
  })
  return {
    ready: () => server.ready,
    sessionReady: () => session?.isOpen ?? false,
    subscribeSession: (listener) => {
      if (session) subscribers.tellLate(listener, true)
      return subscribers.add(listener)
    },
    // Nothing is kept for later: without a session the report fails, and the caller still has it.
    // For an older peer `seats` becomes undefined, which JSON leaves out.
    report: async (request) => {
      if (!session) throw failure('closed', 'Ruvoded Center has no active Station session')
      // Such a peer hangs up on a member that it does not know.
      return session.request(isLegacy ? { ...request, seats: undefined } : request)
    },
    beginShutdown: () => server.beginShutdown(),
    close: () => server.drain(),
  }
}

/**
 * Gives a socket the shape of the streams of a process. It has no second output, so `stderr` is a
 * stream that has already ended.
 */
export const streamsOf = (socket: Socket) => ({
  stdout: socket,
  stderr: new PassThrough().end(),
  // Resolves once the socket has passed the bytes on, which makes a fast writer wait for a slow
  // reader. The callback belongs to this one write, so no listener stays on the socket, however
  // long the session lasts.
  write: async (bytes: Uint8Array) => {
    if (!socket.writable) throw new Error('the connection has ended')
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    socket.write(bytes, (error) => (error ? reject(error) : resolve()))
    await promise
  },
  // Closes only after the writes that are still waiting have gone out.
  close: async () => void socket.destroySoon(),
})
