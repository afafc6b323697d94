/*
 * Answers the work requests that agents send over a socket in the work home. Bytes from a client
 * are cut into lines, and `answer` admits a line once the one before it has been admitted, then
 * has it answered. That second step waits for nobody, so answers may come in another order than
 * their requests. Line handlers and dispatches go through `control.retain`, the same `control`
 * that drains them at shutdown. The queue and the count of a client live in the closure of
 * `serve`, while the token and the options are common to the server.
 */
import { randomBytes } from 'node:crypto'
import { createServer } from 'node:net'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { encodeWorkFrame, WORK_MAX_FRAME_BYTES, workErr } from '../../shared/work/control-protocol.ts'
import type { WorkResponse } from '../../shared/work/control-protocol.ts'
import type { WorkErrorBody, WorkErrorType } from '../../shared/work/types.ts'
import { mainAuthoringGate } from '../canvas/index.ts'
import type { MainAuthoringGate } from '../canvas/index.ts'
import { resolveWorkHomeForSeat } from '../harness/index.ts'
import { admitProcessIdentity, readUnixPeerPid } from '../process/index.ts'
import type { ProcessIdentityMap } from '../process/index.ts'
import { boundedRuntimeValue } from '../base/bounds.ts'
import { ByteLines } from '../base/byte-lines.ts'
import {
  CONTROL_MAX_UNREAD_BYTES,
  CONTROL_SILENCE_MS,
  ControlServer,
  rotateControlFileToken,
  sendToClient,
} from '../socket/index.ts'
import type { ControlClient, ControlDrainReceipt } from '../socket/index.ts'
import type { WorkOperationContext } from './control-operations.ts'
import { addWorkControlListener, publishSystemdGenerationReadiness } from './control-readiness.ts'
import { admitWorkLine, answerWorkRequest } from './control-request.ts'
import type { WorkPeer } from './control-request.ts'

export const WORK_CONTROL_MAX_CLIENTS = 32
/** While so many requests of one client are under way, its next ones wait in the socket. */
const MOST_REQUESTS_AT_ONCE = 64
export const WORK_CONTROL_SHUTDOWN_GRACE_MS = 100
export const WORK_CONTROL_SHUTDOWN_DEADLINE_MS = 2000

/**
 * Spread whole into the context of the requests, so a field added here can be seen by the
 * operations too.
 */
export interface WorkControlOptions extends WorkOperationContext {
  /** Holds `.orlend/work` when nothing names the work home itself. */
  readonly home?: string
  /**
   * Wins over `home` unless it is blank: "  " is trimmed to nothing and counts as not given.
   */
  readonly workHome?: string
  readonly processMap?: ProcessIdentityMap
  readonly readPeerPid?: (socket: Socket) => Promise<number | undefined>
  readonly authoringGate?: Pick<MainAuthoringGate, 'run'>
}

/** Each may lower its limit, never raise it. */
export interface WorkControlLimits {
  readonly maxActiveClients?: number
  readonly silenceMs?: number
  readonly shutdownGraceMs?: number
  readonly shutdownDeadlineMs?: number
}

/** What the control server counts while it works. */
type Operation = 'lineHandlers' | 'dispatches'

export interface WorkControlServer {
  readonly workHome: string
  readonly socketPath: string
  readonly tokenPath: string
  readonly beginShutdown: () => void
  readonly drainOnQuit: () => Promise<ControlDrainReceipt<Operation>>
}

/** The same folder in which seats look for the socket. */
export const resolveWorkHome = ({ home, workHome }: Pick<WorkControlOptions, 'home' | 'workHome'>): string =>
  workHome?.trim() || resolveWorkHomeForSeat(process.env, home)

/** Lets the agents of this installation work through their tool. */
export async function startWorkControlServer(
  options: WorkControlOptions,
  limits: WorkControlLimits = {},
): Promise<WorkControlServer> {
  const { authoringGate = mainAuthoringGate, processMap, readPeerPid = readUnixPeerPid } = options
  const workHome = resolveWorkHome(options)
  const socketPath = join(workHome, 'control.sock')
  const tokenPath = join(workHome, 'token')
  // Made anew at each start. The same value goes into the token file and into the context with
  // which lines are admitted.
  const token = randomBytes(32).toString('hex')
  // The gate stands after the spread, so that the default also replaces an `authoringGate` given
  // as undefined.
  const context = { ...options, token, authoringGate }

  const identify = (socket: Socket) => admitProcessIdentity(socket, processMap, readPeerPid)

  const server = createServer()
  const control: ControlServer<ControlClient, Operation> = await ControlServer.open(server, {
    label: 'work',
    socketPath,
    // Written before the server listens, so whoever can connect already finds the token of this
    // server in the file.
    beforeListen: () => rotateControlFileToken(tokenPath, token),
    maxClients: boundedRuntimeValue(limits.maxActiveClients, WORK_CONTROL_MAX_CLIENTS),
    // Yields a string by which connections can be compared: the principal as JSON, or the reason
    // of the denial if there is none.
    callerOf: async (socket) => {
      const identity = await identify(socket)
      return identity.ok ? JSON.stringify(identity.principal) : identity.denial
    },
    silenceMs: boundedRuntimeValue(limits.silenceMs, CONTROL_SILENCE_MS),
    shutdownGraceMs: boundedRuntimeValue(limits.shutdownGraceMs, WORK_CONTROL_SHUTDOWN_GRACE_MS),
    shutdownDeadlineMs: boundedRuntimeValue(limits.shutdownDeadlineMs, WORK_CONTROL_SHUTDOWN_DEADLINE_MS),
    operations: ['lineHandlers', 'dispatches'],
    serve,
  })
  server.on('error', (error) => console.error('[work-control] server error:', error))

  function serve(socket: Socket): ControlClient {
    /** Lines are admitted one after the other: so refusals keep their order, and thousands of requests hold up nobody else. */
    let turn: Promise<unknown> = Promise.resolve()
    // Lines of this client that were started and are not settled yet, including those that still
    // wait for their turn.
    let underWay = 0
    const peer: WorkPeer = {
      identify: async () => {
        // Also when it is the only one: the next large request may be read before the page has had its turn.
        await setImmediate()
        // Looked up at each request, as no earlier result is kept here. Once it succeeds, the
        // limit on silence is lifted for this socket.
        const identity = await identify(socket)
        // An agent may think before it asks again.
        if (identity.ok) socket.setTimeout(0)
        return identity
      },
      dispatch: (op, stage) => control.retain('dispatches', `dispatch:${op}`, stage),
    }
    const respond = (response: WorkResponse) => {
      // Measured in bytes, since a string with characters beyond ASCII takes more bytes than its
      // length says.
      const frame = encodeWorkFrame(response)
      // The client would be cut off in the middle, and ask again and again.
      const isTooLong = Buffer.byteLength(frame) > CONTROL_MAX_UNREAD_BYTES
      sendToClient(socket, isTooLong ? encodeWorkFrame(workErr(TOO_LONG, response)) : frame)
    }
    const answer = async (line: string) => {
      const admission = turn.then(async () => {
        const admitted = await admitWorkLine(line, peer, context)
        if (!('refusal' in admitted)) return admitted
        respond(admitted.refusal)
        return undefined
      })
      // A failed admission must not stop the lines after it, so the queue goes on without the
      // error. The caller still gets it from the `await` below.
      turn = admission.catch(() => {})
      const admitted = await admission
      // Outside the queue: a slow answer does not hold up the admission of the next line.
      if (admitted) respond(await answerWorkRequest(admitted, peer, context))
    }
    const lines = new ByteLines()

    socket.on('data', (chunk) => {
      // Checked before the chunk is taken, so that an endless line cannot fill the memory.
      if (lines.openBytes + chunk.length > WORK_MAX_FRAME_BYTES) {
        respond(failure('ProtocolError', `frame exceeds ${WORK_MAX_FRAME_BYTES} bytes`))
        // Writes out what is pending before it closes; a plain `destroy` could lose the refusal
        // just sent.
        socket.destroySoon()
        return
      }
      for (const bytes of lines.take(chunk)) {
        // Decoded once the line is whole, so a character split between two chunks stays intact.
        const line = bytes.toString().trim()
        // Once the shutdown has begun, further lines are dropped without an answer.
        if (line === '' || control.closing) continue
        underWay++
        control
          .retain('lineHandlers', 'line-handler', () => answer(line))
          .catch(() => respond(failure('InternalError', 'work control request failed')))
          .finally(() => {
            // With 64 under way the socket is paused, and the first to settle leaves 63 and
            // resumes it. A failed request counts down as well.
            if (--underWay < MOST_REQUESTS_AT_ONCE) socket.resume()
          })
      }
      // Looked at after the whole chunk, so the count may go beyond the limit: a chunk with 100
      // lines starts them all, and reading resumes when 63 are left.
      if (underWay >= MOST_REQUESTS_AT_ONCE) socket.pause()
    })
    return { socket }
  }

  try {
    publishSystemdGenerationReadiness()
  } catch (error) {
    // The server listens by now. It is shut down first, so that a failed start leaves no socket
    // behind that still answers.
    await control.drain()
    throw error
  }
  server.once(
    'close',
    addWorkControlListener(() => control.ready),
  )

  return {
    workHome,
    socketPath,
    tokenPath,
    // Returns at once, while `drainOnQuit` gives a promise of the receipt.
    beginShutdown: () => control.beginShutdown(),
    drainOnQuit: () => control.drain(),
  }
}

const TOO_LONG: WorkErrorBody = {
  type: 'InputError',
  message: 'the answer has more than 64 MB',
  details: { retryable: false, next_step: 'ask for less, such as what was said about one task' },
}

const failure = (type: WorkErrorType, message: string): WorkResponse =>
  workErr({ type, message, details: { retryable: false } })
