import { createServer } from 'node:net'
import type { Server, Socket } from 'node:net'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { Effect } from 'effect'
import { CanvasError } from '../../shared/canvas/canvas-name.ts'
import type { SnapshotState } from '../../shared/ipc/records/factory.ts'
import { allSettledBefore, boundedRuntimeValue } from '../socket/bounds.ts'
import type { LeaseOptions } from '../socket/listener-lease.ts'
import { OwnedListener } from '../socket/owned-listener.ts'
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
const PARALLEL_READS = 5
/** How long the last connections may take to close once they were destroyed. */
const DESTROY_GRACE_MS = 100

export interface CanvasControlOptions extends LeaseOptions {
  /** The control directory itself. */
  readonly controlHome?: string
  /** Holds `.orlend/canvas` when no control directory is named. */
  readonly home?: string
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

export interface CanvasControlDrainReceipt {
  readonly clean: boolean
  readonly pendingFrames: number
  readonly pendingDispatches: number
  readonly openSockets: number
  readonly listenerRetained: boolean
  readonly socketPathRetained: boolean
  readonly retainedLabels: readonly string[]
}

export const canvasControlDir = (home = homedir()): string => join(home, '.orlend', 'canvas')
export const canvasControlSocketPath = (controlHome: string): string => join(controlHome, 'control.sock')

export async function startCanvasControlServer(
  options: CanvasControlOptions,
  limits: CanvasControlLimits = {},
): Promise<CanvasControlServer> {
  const controlHome = resolve(
    options.controlHome?.trim() ||
      process.env[CANVAS_CONTROL_HOME_ENV]?.trim() ||
      canvasControlDir(options.home),
  )
  const server = new CanvasControlServer(controlHome, options, limits)
  await server.listen()
  return server
}

interface RetainedOperation {
  readonly kind: 'frame' | 'dispatch' | 'listener-close'
  readonly label: string
  readonly done: Promise<unknown>
}

/** Lets other processes of the same user list and read canvases. */
export class CanvasControlServer {
  readonly controlHome: string
  readonly socketPath: string
  readonly #options: CanvasControlOptions
  readonly #limits: ConnectionLimits
  readonly #maxClients: number
  readonly #shutdownDeadlineMs: number
  readonly #server: Server
  readonly #connections = new Set<ControlConnection>()
  readonly #retained = new Set<RetainedOperation>()
  #listener: OwnedListener | undefined
  #shuttingDown = false
  #closeFlight: Promise<CanvasControlDrainReceipt> | undefined

  constructor(controlHome: string, options: CanvasControlOptions, limits: CanvasControlLimits) {
    this.controlHome = controlHome
    this.socketPath = canvasControlSocketPath(controlHome)
    this.#options = options
    this.#limits = {
      requestBytes: boundedRuntimeValue(limits.requestBytes, CANVAS_CONTROL_MAX_REQUEST_BYTES, 256),
      responseBytes: boundedRuntimeValue(limits.responseBytes, CANVAS_CONTROL_MAX_RESPONSE_BYTES, 256),
      requestTimeoutMs: boundedRuntimeValue(limits.requestTimeoutMs, REQUEST_TIMEOUT_MS),
    }
    this.#maxClients = boundedRuntimeValue(limits.activeClients, MAX_ACTIVE_CLIENTS)
    this.#shutdownDeadlineMs = boundedRuntimeValue(limits.shutdownDeadlineMs, SHUTDOWN_DEADLINE_MS, 10)
    // A client may end its side after its line and still wait for the answer.
    this.#server = createServer({ allowHalfOpen: true }, (socket) => this.#accept(socket))
  }

  async listen(): Promise<void> {
    const { spawnChild } = this.#options
    this.#listener = await OwnedListener.open(this.#server, this.socketPath, {
      label: 'canvas control',
      spawnChild,
    })
    this.#server.on('error', (error) => console.error('[canvas-control] server error:', error))
  }

  ready(): boolean {
    return !this.#shuttingDown && this.#listener!.ready
  }

  #accept(socket: Socket): void {
    const full = this.#connections.size >= this.#maxClients
    const connection = new ControlConnection(socket, this.#limits, (line) => {
      this.#retain('frame', 'frame', () => this.#answer(connection, line)).catch(() =>
        connection.respond(failure('InternalError', 'canvas control frame failed')),
      )
    })
    this.#connections.add(connection)
    void connection.closed.then(() => this.#connections.delete(connection))

    if (this.#shuttingDown) connection.shutDown()
    else if (full) connection.respond(failure('RuntimeDown', 'canvas control peer limit reached'))
    else connection.receive()
  }

  async #answer(connection: ControlConnection, line: Buffer): Promise<void> {
    const request = decodeCanvasControlRequest(line)
    connection.respond(
      request.ok
        ? await this.#retain('dispatch', `dispatch:${request.value.op}`, () => this.#dispatch(request.value))
        : failure('ProtocolError', request.message),
    )
  }

  async #dispatch(request: CanvasControlRequestEnvelope): Promise<CanvasControlResponse> {
    try {
      return await (request.op === 'list' ? this.#list(request) : this.#read(request))
    } catch (error) {
      return error instanceof CanvasError
        ? failure('CanvasError', error.message || 'canvas operation failed', request)
        : failure('InternalError', error instanceof Error ? error.message : String(error), request)
    }
  }

  async #list(request: CanvasControlRequestEnvelope): Promise<CanvasControlResponse> {
    const args = decodeCanvasControlListArgs(request.args)
    if (!args.ok) return failure('InputError', args.message, request)
    return success(request, await this.#options.run(listCanvases))
  }

  async #read(request: CanvasControlRequestEnvelope): Promise<CanvasControlResponse> {
    const args = decodeCanvasControlReadArgs(request.args)
    if (!args.ok) return failure('InputError', args.message, request)
    const canvas = await this.#options.run(CanvasesService.use((canvases) => canvases.read(args.value.name)))
    const { name, revision, doc, actorRefs } = canvas
    const snapshots = await this.#options.currentSnapshots()
    return success(request, { name, revision, doc, actorRefs, snapshots })
  }

  /** Keeps an operation on the books until it has settled, so that the drain can name it. */
  #retain<A>(kind: RetainedOperation['kind'], label: string, run: () => Promise<A>): Promise<A> {
    const done = run()
    const operation = { kind, label, done }
    this.#retained.add(operation)
    const settled = () => this.#retained.delete(operation)
    done.then(settled, settled)
    return done
  }

  beginShutdown(): void {
    if (this.#shuttingDown) return
    this.#shuttingDown = true
    this.#closeListener()
    for (const connection of this.#connections) connection.shutDown()
  }

  /** Its failure shows in the receipt. */
  #closeListener(): void {
    const closing = [...this.#retained].some(({ kind }) => kind === 'listener-close')
    if (closing || !this.#listener!.retained.listener) return
    this.#retain('listener-close', 'listener', () => this.#listener!.close()).catch((error: unknown) =>
      console.error('[canvas-control] listener close failed:', error),
    )
  }

  close(): Promise<CanvasControlDrainReceipt> {
    this.#closeFlight ??= this.#drain().finally(() => {
      this.#closeFlight = undefined
    })
    return this.#closeFlight
  }

  async #drain(): Promise<CanvasControlDrainReceipt> {
    const deadline = performance.now() + this.#shutdownDeadlineMs
    this.beginShutdown()
    this.#closeListener()
    await this.#settledBefore(deadline)
    if (this.#connections.size > 0) {
      // Whoever has not read the answer by now must not keep the application from quitting.
      for (const connection of this.#connections) connection.destroy()
      await this.#settledBefore(performance.now() + DESTROY_GRACE_MS)
    }
    return this.#receipt()
  }

  async #settledBefore(deadline: number): Promise<void> {
    const pending = () => [
      ...[...this.#retained].map(({ done }) => done),
      ...[...this.#connections].map(({ closed }) => closed),
    ]
    for (let waiting = pending(); waiting.length > 0; waiting = pending()) {
      if (!(await allSettledBefore(waiting, deadline))) return
    }
  }

  #receipt(): CanvasControlDrainReceipt {
    const operations = [...this.#retained]
    const retained = this.#listener!.retained
    const counts = {
      pendingFrames: operations.filter(({ kind }) => kind === 'frame').length,
      pendingDispatches: operations.filter(({ kind }) => kind === 'dispatch').length,
      openSockets: this.#connections.size,
      listenerRetained: retained.listener,
      socketPathRetained: retained.socketPath,
    }
    const labels = new Set(operations.map(({ label }) => label))
    if (counts.openSockets > 0) labels.add('socket')
    if (counts.listenerRetained) labels.add('listener')
    if (counts.socketPathRetained) labels.add('socket-path')
    return { clean: labels.size === 0, ...counts, retainedLabels: [...labels].toSorted() }
  }
}

const listCanvases = Effect.gen(function* () {
  const canvases = yield* CanvasesService
  return yield* Effect.forEach(
    yield* canvases.list,
    ({ name, modifiedAt }) =>
      canvases.read(name).pipe(
        Effect.map((canvas): CanvasControlListEntry => ({
          name: canvas.name,
          modifiedAt,
          nodes: canvas.doc.nodes.length,
          edges: canvas.doc.edges.length,
        })),
      ),
    { concurrency: PARALLEL_READS },
  )
})
