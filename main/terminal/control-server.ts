import { randomBytes } from 'node:crypto'
import { createServer } from 'node:net'
import type { Socket } from 'node:net'
import type { TermHostEvent, TerminalLease } from '../../shared/ipc/records/terminal.ts'
import { parseForeignJson } from '../../shared/foreign-json.ts'
import { messageOf } from '../../shared/message-of.ts'
import { STATION_PROGRAM } from '../../shared/station/control-socket.ts'
import { boundedRuntimeValue } from '../base/bounds.ts'
import { comesThroughSsh } from '../process/index.ts'
import {
  CONTROL_SILENCE_MS,
  ControlServer,
  jsonLine,
  rotateControlFileToken,
  safeEqualToken,
  sendToClient,
} from '../socket/index.ts'
import {
  eventLine,
  isTermMaintenanceRequest,
  isTermRequest,
  membersOf,
  TERM_CONTROL_PROTOCOL,
  termControlSocketPath,
  termControlTokenPath,
  wireJournal,
} from './control-protocol.ts'
import type {
  TermMaintenanceAcquirePayload,
  TermMaintenanceFencePayload,
  TermRequest,
} from './control-protocol.ts'
import { LineReader } from './line-reader.ts'
import type { MaintenanceEvidence, MaintenanceLease } from './maintenance.ts'
import { openInputOf } from './open-input.ts'
import { observeLinuxReleaseFence } from './release-fence.ts'
import type { LocalSessionHost } from './session-host.ts'
import { TerminalStream } from './terminal-stream.ts'

/** In UTF-16 code units. */
export const TERM_MAX_FRAME_BYTES = 2 * 1024 * 1024
export const TERM_CONTROL_MAX_CLIENTS = 32
/** In UTF-16 code units, each of which may take six in JSON. */
const CANVASES_AT_ONCE = 1024 * 1024
/** Beyond it the other station gets the present screen. A line between two places takes seconds for as much. */
const MAX_WAITING = 4 * 1024 * 1024
export const TERM_CONTROL_SHUTDOWN_GRACE_MS = 100
export const TERM_CONTROL_SHUTDOWN_DEADLINE_MS = 2000

export interface TermControlOptions {
  /** Holds `.orlend/term`. */
  readonly home?: string
  /** Whether there may be another station that uses the terminals of this one. */
  readonly servesAnother?: () => Promise<boolean>
  readonly observeReleaseFence?: typeof observeLinuxReleaseFence
  /** The text of all canvases that this station shows as a Remote. */
  readonly canvases?: () => Promise<string | undefined>
  /** These may lower their limits, never raise them. */
  readonly maxActiveClients?: number
  readonly silenceMs?: number
  readonly shutdownGraceMs?: number
  readonly shutdownDeadlineMs?: number
}

export interface TermControlDrainReceipt {
  readonly clean: boolean
  /** Of "listener", "socket" and "socket-path". */
  readonly retainedLabels: readonly string[]
  readonly diagnostics: readonly string[]
}

interface Attachment {
  readonly lease: TerminalLease
  readonly stream: TerminalStream
}

interface Connection {
  readonly socket: Socket
  /** By lease id. */
  readonly attachments: Map<string, Attachment>
  /** How many events are on their way. */
  underWay: number
  authenticated: boolean
  maintenance?: { readonly lease: MaintenanceLease; readonly evidence: MaintenanceEvidence }
}

/** Listens, and only then tells its new token: whoever knows it talks to the right server. */
export async function startTermControlServer(
  host: LocalSessionHost,
  options: TermControlOptions = {},
): Promise<TermControlServer> {
  const server = new TermControlServer(host, options)
  await server.listen()
  return server
}

/** Lets another station use the sessions of this one. The token alone admits nobody: any program can read it. */
export class TermControlServer {
  readonly socketPath: string
  readonly token = randomBytes(32).toString('hex')
  readonly #host: LocalSessionHost
  readonly #options: TermControlOptions
  readonly #silenceMs: number
  readonly #diagnostics: string[] = []
  #control!: ControlServer<Connection>
  #unsubscribe = () => {}

  constructor(host: LocalSessionHost, options: TermControlOptions) {
    this.#host = host
    this.#options = options
    this.#silenceMs = boundedRuntimeValue(options.silenceMs, CONTROL_SILENCE_MS)
    this.socketPath = termControlSocketPath(options.home)
  }

  async listen(): Promise<void> {
    const { home, maxActiveClients, shutdownGraceMs, shutdownDeadlineMs } = this.#options
    const { servesAnother = async () => true } = this.#options
    const server = createServer()
    this.#control = await ControlServer.open(server, {
      label: 'terminal control',
      socketPath: this.socketPath,
      admits: async (socket) => (await servesAnother()) && comesThroughSsh(socket, STATION_PROGRAM),
      maxClients: boundedRuntimeValue(maxActiveClients, TERM_CONTROL_MAX_CLIENTS),
      silenceMs: this.#silenceMs,
      shutdownGraceMs: boundedRuntimeValue(shutdownGraceMs, TERM_CONTROL_SHUTDOWN_GRACE_MS),
      shutdownDeadlineMs: boundedRuntimeValue(shutdownDeadlineMs, TERM_CONTROL_SHUTDOWN_DEADLINE_MS),
      operations: [],
      serve: (socket) => this.#serve(socket),
    })
    server.on('error', (error) => this.#diagnostics.push(`listener: ${error.message}`))
    try {
      rotateControlFileToken(termControlTokenPath(home), this.token)
    } catch (error) {
      await this.drainOnQuit()
      throw error
    }
    this.#unsubscribe = this.#host.subscribe((event) => this.#pushEvent(event))
  }

  #serve(socket: Socket): Connection {
    const connection: Connection = { socket, attachments: new Map(), underWay: 0, authenticated: false }
    socket.on('close', () => {
      this.#releaseMaintenance(connection)
      for (const { lease } of connection.attachments.values()) this.#host.release(lease)
      connection.attachments.clear()
    })

    const reader = new LineReader(TERM_MAX_FRAME_BYTES)
    socket.setEncoding('utf8')
    socket.on('data', (text: string) => {
      const lines = reader.take(text)
      if (!lines) this.#refuse(connection, 'frame too large')
      for (const line of lines ?? []) {
        if (!socket.writable || this.#control.closing) return
        this.#takeLine(connection, line)
      }
    })
    return connection
  }

  #takeLine(connection: Connection, line: string): void {
    let frame: unknown
    try {
      frame = parseForeignJson(line)
    } catch {
      this.#refuse(connection, 'invalid json')
      return
    }
    if (!connection.authenticated) {
      if (!safeEqualToken(membersOf(frame).token, this.token)) {
        this.#refuse(connection, 'unauthorized')
        return
      }
      connection.authenticated = true
      connection.socket.setTimeout(0)
      this.#send(connection, { v: TERM_CONTROL_PROTOCOL, id: 'auth', ok: true })
    } else if (isTermRequest(frame) && frame.op === 'canvases') {
      void this.#tellCanvases(connection, frame)
    } else if (isTermRequest(frame)) {
      this.#send(connection, this.#answer(connection, frame))
    } else {
      this.#refuse(connection, 'invalid request')
    }
  }

  #answer(connection: Connection, request: TermRequest): object {
    const reply = { v: TERM_CONTROL_PROTOCOL, id: request.id }
    try {
      return { ...reply, ok: true, data: this.#perform(connection, request) }
    } catch (error) {
      return { ...reply, ok: false, error: messageOf(error) }
    }
  }

  /** Piece by piece: all of them may be longer than a frame. After the last piece comes an empty one. */
  async #tellCanvases(connection: Connection, { id, from }: TermRequest): Promise<void> {
    const start = Number(from)
    const text = await this.#options.canvases?.().catch(() => undefined)
    const answer =
      text === undefined
        ? { ok: false, error: 'no canvases' }
        : { ok: true, data: text.slice(start, start + CANVASES_AT_ONCE) }
    this.#send(connection, { v: TERM_CONTROL_PROTOCOL, id, ...answer })
  }

  #perform(connection: Connection, request: TermRequest): unknown {
    const host = this.#host
    const bindingId = textOf(request.bindingId)
    switch (request.op) {
      case 'ping':
        return { pong: true }
      case 'list':
        return { sessions: host.list() }
      case 'get':
        return host.get(bindingId) ?? null
      case 'create': {
        const { hostId: _hostId, title: _title, ...input } = openInputOf(request)
        return host.create(input)
      }
      case 'kill':
        return host.kill(bindingId)
      case 'bindCanvas': {
        const { canvasName, nodeId } = membersOf(request.ref)
        const isPlace = typeof canvasName === 'string' && typeof nodeId === 'string'
        return host.bindCanvas(bindingId, isPlace ? { canvasName, nodeId } : null)
      }
      case 'attach':
        return this.#attach(connection, bindingId, request)
      case 'release':
        return this.#release(textOf(request.leaseId))
      case 'write': {
        const { lease, stream } = this.#attachmentOf(request)
        const text = textOf(request.data)
        stream.typed(text)
        return host.write(lease, text)
      }
      case 'resize':
        return host.resize(this.#attachmentOf(request).lease, Number(request.cols), Number(request.rows))
      case 'maintenance.acquire':
      case 'maintenance.fence':
      case 'maintenance.release':
        if (!isTermMaintenanceRequest(request)) throw new Error('invalid maintenance request')
        if (request.op === 'maintenance.acquire') return this.#acquireMaintenance(connection)
        if (request.op === 'maintenance.fence') return this.#acknowledgeFence(connection)
        return { released: this.#releaseMaintenance(connection) }
      case 'shutdown':
        throw new Error('shutdown not allowed over control socket')
      default:
        throw new Error('unknown op')
    }
  }

  #attach(connection: Connection, bindingId: string, { mode, takeover }: TermRequest): object {
    const attached = this.#host.attach(
      { bindingId, mode: mode === 'control' ? 'control' : 'observe', takeover: takeover === true },
      'journal',
    )
    if (!attached.ok) throw new Error(attached.message)
    const { lease, cols, rows, status, pid, journal } = attached
    connection.attachments.set(lease.leaseId, { lease, stream: this.#openStream(connection, bindingId) })
    return { ...lease, cols, rows, status, pid, journal: wireJournal(journal) }
  }

  /** A program may print faster than the line to the other station can take. */
  #openStream(connection: Connection, bindingId: string): TerminalStream {
    const { socket } = connection
    const stream = new TerminalStream({
      send: (event) => {
        if (!socket.writable) return
        // Whoever takes nothing of what waits for him is gone, and leaves his place to others.
        socket.setTimeout(this.#silenceMs)
        connection.underWay++
        socket.write(eventLine(event), () => {
          if (--connection.underWay === 0) socket.setTimeout(0)
          if ('seq' in event) stream.taken(event.seq)
        })
      },
      attachAnew: async () => this.#host.attach({ bindingId, mode: 'observe' }),
      maxWaiting: MAX_WAITING,
    })
    return stream
  }

  /** A lease may be used over any connection, and ends with the one that took it. */
  #attachmentOf({ leaseId }: TermRequest): Attachment {
    for (const { attachments } of this.#control.clients) {
      const attachment = attachments.get(textOf(leaseId))
      if (attachment) return attachment
    }
    throw new Error('unknown lease')
  }

  #release(leaseId: string): void {
    for (const { attachments } of this.#control.clients) {
      const attachment = attachments.get(leaseId)
      if (attachment && attachments.delete(leaseId)) this.#host.release(attachment.lease)
    }
  }

  #acquireMaintenance(connection: Connection): TermMaintenanceAcquirePayload {
    const admission = this.#host.acquireMaintenanceLease()
    if (!admission.acquired) return admission
    const { lease, evidence } = admission
    connection.maintenance = { lease, evidence }
    return { acquired: true, evidence }
  }

  #acknowledgeFence({ maintenance }: Connection): TermMaintenanceFencePayload {
    if (!maintenance) throw new Error('terminal maintenance lease required')
    if (this.#host.runningCount() > 0) throw new Error('terminal maintenance lost quiescence')
    const observation = (this.#options.observeReleaseFence ?? observeLinuxReleaseFence)()
    if (
      observation.state !== 'active' ||
      observation.fence.targetUid !== process.getuid!() ||
      observation.fence.targetGid !== process.getgid!()
    ) {
      throw new Error('root release fence is not exact for this machine')
    }
    return { acknowledged: true, evidence: maintenance.evidence, fence: observation.fence }
  }

  #releaseMaintenance(connection: Connection): boolean {
    const { maintenance } = connection
    delete connection.maintenance
    return maintenance !== undefined && this.#host.releaseMaintenanceLease(maintenance.lease)
  }

  /** Once for every lease on this run of the session. */
  #pushEvent(event: TermHostEvent): void {
    for (const { attachments } of this.#control.clients) {
      for (const { lease, stream } of attachments.values()) {
        if (lease.bindingId === event.bindingId && lease.epoch === event.epoch) stream.add(event)
      }
    }
  }

  #refuse(connection: Connection, error: string): void {
    this.#send(connection, { v: TERM_CONTROL_PROTOCOL, id: '0', ok: false, error })
    connection.socket.destroySoon()
  }

  #send({ socket }: Connection, frame: object): void {
    sendToClient(socket, jsonLine(frame))
  }

  beginShutdown(): void {
    this.#unsubscribe()
    this.#control.beginShutdown()
  }

  async drainOnQuit(): Promise<TermControlDrainReceipt> {
    this.beginShutdown()
    const { clean, retainedLabels } = await this.#control.drain()
    const diagnostics = [...this.#diagnostics]
    return { clean: clean && diagnostics.length === 0, retainedLabels, diagnostics }
  }
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')
