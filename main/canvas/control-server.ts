/*
 * Answers list and read requests for canvases on a local socket. ControlServer admits clients and
 * gives each a ControlConnection, which hands over one complete line; that line is decoded,
 * dispatched to its operation and answered on the same connection. Work is registered with the
 * control server while it runs, first as a frame and inside that as a dispatch, so that draining
 * can wait for it and name what remains. Faults become failure responses on the way, each with the
 * code of the stage where it arose.
 */
import { createServer } from 'node:net'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { Effect } from 'effect'
import { CanvasError } from '../../shared/canvas/canvas-name.ts'
import type { SnapshotState } from '../../shared/ipc/records/factory.ts'
import { messageOf } from '../../shared/message-of.ts'
import { boundedRuntimeValue } from '../base/bounds.ts'
import { ControlServer } from '../socket/index.ts'
import type { ControlDrainReceipt } from '../socket/index.ts'
import { CanvasesService } from './canvases-service.ts'
import { ControlConnection } from './control-connection.ts'
import type { ConnectionLimits } from './control-connection.ts'
import {
  CANVAS_CONTROL_MAX_REQUEST_BYTES,
  CANVAS_CONTROL_MAX_RESPONSE_BYTES,
  decodeCanvasControlListArgs,
  decodeCanvasControlReadArgs,
  decodeCanvasControlRequest,
  failure,
  success,
} from './control-protocol.ts'
import type {
  CanvasControlListEntry,
  CanvasControlRequestEnvelope,
  CanvasControlResponse,
} from './control-protocol.ts'

export const CANVAS_CONTROL_HOME_ENV = 'ORLEND_CANVAS_CONTROL_HOME'
export const MAX_ACTIVE_CLIENTS = 32
export const REQUEST_TIMEOUT_MS = 30_000
export const SHUTDOWN_DEADLINE_MS = 5000

export interface CanvasControlOptions {
  /** The control directory itself. */
  readonly controlHome?: string
  /** Holds `.orlend/canvas` when no control directory is named. */
  readonly home?: string
  /**
   * Supplies the CanvasesService that an operation needs, so this code never holds the service
   * itself.
   */
  readonly run: <A, E>(operation: Effect.Effect<A, E, CanvasesService>) => Promise<A>
  readonly currentSnapshots: () => Promise<SnapshotState>
}

/** Each may lower its limit, never raise it. */
export interface CanvasControlLimits {
  readonly requestBytes?: number
  readonly responseBytes?: number
  readonly activeClients?: number
  readonly requestTimeoutMs?: number
  readonly shutdownDeadlineMs?: number
}

/** What the control server counts while it works. */
type Operation = 'frames' | 'dispatches'

export interface CanvasControlServer {
  readonly controlHome: string
  readonly socketPath: string
  readonly ready: () => boolean
  readonly beginShutdown: () => void
  readonly close: () => Promise<ControlDrainReceipt<Operation>>
}

export const canvasControlDir = (home = homedir()): string => join(home, '.orlend', 'canvas')
export const canvasControlSocketPath = (controlHome: string): string => join(controlHome, 'control.sock')

/** Lets other processes of the same user list and read canvases. */
export async function startCanvasControlServer(
  options: CanvasControlOptions,
  limits: CanvasControlLimits = {},
): Promise<CanvasControlServer> {
  // A blank setting counts as unset, hence || and not ??: a controlHome of two spaces falls
  // through to the environment variable, then to the directory under home. The result is absolute,
  // so a later change of working directory does not move it.
  const controlHome = resolve(
    options.controlHome?.trim() ||
      process.env[CANVAS_CONTROL_HOME_ENV]?.trim() ||
      canvasControlDir(options.home),
  )
  const socketPath = canvasControlSocketPath(controlHome)
  const ofConnections: ConnectionLimits = {
    requestBytes: boundedRuntimeValue(limits.requestBytes, CANVAS_CONTROL_MAX_REQUEST_BYTES, 256),
    responseBytes: boundedRuntimeValue(limits.responseBytes, CANVAS_CONTROL_MAX_RESPONSE_BYTES, 256),
    requestTimeoutMs: boundedRuntimeValue(limits.requestTimeoutMs, REQUEST_TIMEOUT_MS),
  }
  const shutdownDeadlineMs = boundedRuntimeValue(limits.shutdownDeadlineMs, SHUTDOWN_DEADLINE_MS, 10)

  // A client may end its side after its line and still wait for the answer.
  const server = createServer({ allowHalfOpen: true })
  const control: ControlServer<ControlConnection, Operation> = await ControlServer.open(server, {
    label: 'canvas control',
    socketPath,
    maxClients: boundedRuntimeValue(limits.activeClients, MAX_ACTIVE_CLIENTS),
    silenceMs: ofConnections.requestTimeoutMs,
    // A client may be silent for as long as the server itself may take to answer.
    shutdownGraceMs: shutdownDeadlineMs,
    shutdownDeadlineMs,
    operations: ['frames', 'dispatches'],
    // The frame covers the response too, so draining does not regard a request as done before its
    // answer was handed to the socket. If encoding throws, the connection has not yet entered its
    // responding phase, and the catch can still send InternalError.
    serve: (socket) => {
      const connection = new ControlConnection(socket, ofConnections, (line) => {
        control
          .retain('frames', 'frame', async () => connection.respond(await answer(line)))
          .catch(() => connection.respond(failure('InternalError', 'canvas control frame failed')))
      })
      connection.receive()
      return connection
    },
    // Answers without calling receive, so whatever the client sends is never parsed. Both reasons
    // use RuntimeDown, which tells the client that it may try again.
    refuse: (socket, reason) => {
      const message =
        reason === 'full' ? 'canvas control peer limit reached' : 'canvas control is shutting down'
      new ControlConnection(socket, ofConnections, () => {}).respond(failure('RuntimeDown', message))
    },
  })
  // An 'error' event without a listener would be thrown by Node.
  server.on('error', (error) => console.error('[canvas-control] server error:', error))

  async function answer(line: Buffer): Promise<CanvasControlResponse> {
    const request = decodeCanvasControlRequest(line)
    // No op or id goes back here, because an envelope that failed to decode vouches for neither.
    if (!request.ok) return failure('ProtocolError', request.message)
    const { value } = request
    return control.retain('dispatches', `dispatch:${value.op}`, () => dispatch(value, options))
  }

  return {
    controlHome,
    socketPath,
    // Asks anew on each call, so callers see the change once shutdown begins.
    ready: () => control.ready,
    beginShutdown: () => control.beginShutdown(),
    close: () => control.drain(),
  }
}

async function dispatch(
  request: CanvasControlRequestEnvelope,
  options: CanvasControlOptions,
): Promise<CanvasControlResponse> {
  try {
    // The await matters: a promise returned without it would reject outside this try, and the
    // error would miss the mapping below.
    return await (request.op === 'list' ? list(request, options) : read(request, options))
  } catch (error) {
    // A CanvasError concerns the canvas that was asked for; whatever else is thrown is reported as
    // internal. Both keep the op and id, as the envelope was valid.
    return error instanceof CanvasError
      ? failure('CanvasError', error.message || 'canvas operation failed', request)
      : failure('InternalError', messageOf(error), request)
  }
}

async function list(
  request: CanvasControlRequestEnvelope,
  { run }: CanvasControlOptions,
): Promise<CanvasControlResponse> {
  const args = decodeCanvasControlListArgs(request.args)
  if (!args.ok) return failure('InputError', args.message, request)
  return success(request, await run(listCanvases))
}

async function read(
  request: CanvasControlRequestEnvelope,
  { run, currentSnapshots }: CanvasControlOptions,
): Promise<CanvasControlResponse> {
  const args = decodeCanvasControlReadArgs(request.args)
  if (!args.ok) return failure('InputError', args.message, request)
  const canvas = await run(CanvasesService.use((canvases) => canvases.read(args.value.name)))
  const { name, revision, doc, actorRefs } = canvas
  // Requested only after the canvas was read, so an unknown canvas fails before any snapshots are
  // fetched.
  const snapshots = await currentSnapshots()
  return success(request, { name, revision, doc, actorRefs, snapshots })
}

/**
 * Joins two sources by name: the list gives names and times, the live documents give the contents
 * to count. A canvas with one node and no edges yields nodes 1 and edges 0.
 */
const listCanvases = Effect.gen(function* () {
  const { list, liveDocuments } = yield* CanvasesService
  const documents = new Map((yield* liveDocuments).map(({ canvasName, doc }) => [canvasName, doc]))
  return (yield* list).flatMap(({ name, modifiedAt }): CanvasControlListEntry[] => {
    const doc = documents.get(name)
    // A listed canvas without a live document is left out, not reported with zero counts.
    return doc ? [{ name, modifiedAt, nodes: doc.nodes.length, edges: doc.edges.length }] : []
  })
})
