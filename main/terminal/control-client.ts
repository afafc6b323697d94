/*
 * Speaks the terminal control protocol over one local socket, as JSON lines in both directions.
 * `connect` authenticates first; after that `call` registers a pending entry under a random id and
 * writes a frame, and the reply with that id settles it. Arriving frames pass through one queue,
 * which keeps replies, events and the final close in order. Most operations go through `#ask`,
 * which turns a refusal into an error, and revive the answer before trusting its shape. Once
 * shutdown has begun no new call is accepted, and calls still open are rejected when the close is
 * processed.
 */
import { randomBytes } from 'node:crypto'
import { createConnection } from 'node:net'
import type { Socket } from 'node:net'
import type {
  SessionSummary,
  TerminalAttachInput,
  TerminalAttachResult,
} from '../../shared/ipc/records/terminal.ts'
import { STATION_API_MAX_PROJECTION_CHARS } from '../canvas/index.ts'
import { parseJson } from '../process/index.ts'
import { allSettledBefore } from '../base/deadlines.ts'
import { jsonLine } from '../socket/index.ts'
import {
  decodeTermMaintenanceAcquirePayload,
  decodeTermMaintenanceFencePayload,
  decodeTermMaintenanceReleasePayload,
  membersOf,
  reviveHostEvent,
  reviveJournal,
  reviveSession,
  TERM_CONTROL_PROTOCOL,
} from './control-protocol.ts'
import type { TermMaintenanceFencePayload, TermReply } from './control-protocol.ts'
import { LineReader } from './line-reader.ts'
import type { MaintenanceEvidence, MaintenanceRefusal } from './maintenance.ts'
import type { CanvasPlace, SessionOpenInput } from './session-host.ts'
import { Subscriptions } from './subscriptions.ts'
import type { TerminalEventListener } from './subscriptions.ts'

const CONNECT_TIMEOUT_MS = 8000
const CALL_TIMEOUT_MS = 15_000
/**
 * Shorter than the limit of an ordinary call; a maintenance request that exceeds it costs the
 * connection.
 */
export const MAINTENANCE_REQUEST_TIMEOUT_MS = 5000
export const CLIENT_SHUTDOWN_GRACE_MS = 100
export const CLIENT_SHUTDOWN_DEADLINE_MS = 2000
/** The longest frame is a whole journal, and JSON may write six characters for one of it. */
const MAX_BUFFERED_CHARS = 16 * 1024 * 1024
/** The other side hangs up on a frame of more than two million. */
const MAX_WRITTEN_CHARS = 256 * 1024

export interface ConnectOptions {
  readonly socketPath: string
  readonly token: string
  readonly timeoutMs?: number
}

export interface TermClientDrainReceipt {
  readonly clean: boolean
  readonly closeObserved: boolean
  readonly pendingRequests: number
  readonly diagnostics: readonly string[]
}

/** Keeps sessions from being opened on the other side, until it is released or the connection ends. */
export interface TermMaintenanceLease {
  readonly evidence: MaintenanceEvidence
  readonly acknowledgeFence: () => Promise<TermMaintenanceFencePayload>
  readonly release: () => Promise<{ readonly released: boolean }>
}

/**
 * An entry leaves the map by `#settle` only, whether by reply, timeout or close, so it is settled
 * once.
 */
interface PendingCall {
  readonly resolve: (reply: TermReply) => void
  readonly reject: (error: Error) => void
  readonly timer: NodeJS.Timeout
}

/** One connection to the terminal control socket of a station. */
export class TermControlClient {
  readonly #socket: Socket
  readonly #closed = Promise.withResolvers<void>()
  readonly #pending = new Map<string, PendingCall>()
  readonly #subscriptions = new Subscriptions()
  readonly #diagnostics: string[] = []
  /** What has arrived and waits for its turn. */
  readonly #received: (() => void)[] = []
  /**
   * Set while the queue rests after a reply.
   */
  #pause: NodeJS.Immediate | undefined
  #closeObserved = false
  /**
   * True from the start of a shutdown or from the socket's close; it never goes back.
   */
  #quiescing = false
  #draining: Promise<TermClientDrainReceipt> | undefined

  private constructor(socket: Socket) {
    this.#socket = socket
    let failure = new Error('term control socket closed')
    socket.on('error', (error) => {
      this.#diagnostics.push(error.message)
      failure = error
    })
    socket.on('close', () => {
      this.#quiescing = true
      // The close queues behind frames that have already arrived, so their replies still reach the
      // callers before the rest is rejected.
      this.#received.push(() => {
        this.#closeObserved = true
        // Deleting entries while walking the keys is allowed for a Map. Calls get the last socket
        // error, or the general message if there was none.
        for (const id of this.#pending.keys()) this.#settle(id)!.reject(failure)
        this.#closed.resolve()
      })
      this.#takeReceived()
    })
  }

  /** A connection that fails leaves nothing behind. */
  static async connect({ socketPath, token, timeoutMs }: ConnectOptions): Promise<TermControlClient> {
    const socket = createConnection(socketPath)
    const client = new TermControlClient(socket)
    // This promise can only reject, so it can end the race but never win it as a success.
    const late = Promise.withResolvers<never>()
    const timeout = new Error(`term control connect timeout: ${socketPath}`)
    const timer = setTimeout(() => late.reject(timeout), timeoutMs ?? CONNECT_TIMEOUT_MS)
    try {
      await Promise.race([client.#open(token), late.promise])
      return client
    } catch (error) {
      socket.destroy()
      // Waits until the close has been processed, so the socket is gone when the caller sees the
      // error.
      await client.whenClosed()
      throw error
    } finally {
      clearTimeout(timer)
    }
  }

  #open(token: string): Promise<void> {
    return new Promise((resolve, reject) => {
      const reader = new LineReader(MAX_BUFFERED_CHARS)
      // One chunk can hold the auth reply and further frames. The flag flips inside the loop, so
      // the frames after that reply are queued and not taken for part of the handshake.
      let authenticated = false
      this.#socket.once('error', reject)
      this.#socket.setEncoding('utf8')
      this.#socket.on('data', (text: string) => {
        const lines = reader.take(text)
        // The error given to `destroy` becomes the reason with which open calls are rejected.
        if (!lines) this.#socket.destroy(new Error('term control frame too large'))
        for (const line of lines ?? []) {
          const frame = membersOf(parseJson(line))
          if (authenticated) {
            this.#received.push(() => this.#take(frame))
          } else if (frame.ok === true && frame.id === 'auth') {
            authenticated = true
            resolve()
          } else if (frame.ok === false) {
            reject(new Error(typeof frame.error === 'string' ? frame.error : 'auth failed'))
          }
        }
        this.#takeReceived()
      })
      this.#socket.write(jsonLine({ token }))
    })
  }

  /** After each reply its caller comes first: the next event may be for the lease that the reply has granted. */
  #takeReceived(): void {
    // Runs until the queue is empty or a reply sets the pause. With a reply and then an event
    // waiting, the reply is settled now and the event is told from the `setImmediate` callback.
    while (!this.#pause && this.#received.length > 0) this.#received.shift()!()
  }

  #take(frame: Readonly<Record<string, unknown>>): void {
    if (frame.type === 'event') {
      const event = reviveHostEvent(frame.payload)
      if (event) this.#subscriptions.tell(event)
      return
    }
    // A reply that comes after its call timed out finds no entry and is dropped.
    this.#settle(String(frame.id))?.resolve(frame as unknown as TermReply)
    // Promise continuations run before an immediate, which gives the caller time to note a new
    // lease before its first event.
    this.#pause = setImmediate(() => {
      this.#pause = undefined
      this.#takeReceived()
    })
  }

  #settle(id: string): PendingCall | undefined {
    const call = this.#pending.get(id)
    clearTimeout(call?.timer)
    this.#pending.delete(id)
    return call
  }

  subscribe(listener: TerminalEventListener): () => void {
    return this.#subscriptions.add(listener)
  }

  /** The reply as it comes, also when it is a refusal. */
  call(op: string, fields: object = {}, timeoutMs = CALL_TIMEOUT_MS): Promise<TermReply> {
    return new Promise((resolve, reject) => {
      // Thrown inside the executor, this becomes a rejection, so callers never get a synchronous
      // exception.
      if (this.#quiescing || this.#socket.destroyed) throw new Error('term control client closed')
      const id = randomBytes(8).toString('hex')
      const timer = setTimeout(
        () => this.#settle(id)?.reject(new Error(`term control timeout op=${op}`)),
        timeoutMs,
      )
      this.#pending.set(id, { resolve, reject, timer })
      // The protocol's own members come after the spread, so `fields` cannot replace the id or the
      // operation.
      this.#socket.write(jsonLine({ ...fields, v: TERM_CONTROL_PROTOCOL, id, op }))
    })
  }

  async #ask(op: string, fields?: object, timeoutMs?: number): Promise<unknown> {
    const { ok, data, error } = await this.call(op, fields, timeoutMs)
    if (!ok) throw new Error(error ?? `term control refused op=${op}`)
    return data
  }

  async list(): Promise<readonly SessionSummary[]> {
    const { sessions } = membersOf(await this.#ask('list'))
    // An entry that cannot be revived is skipped and does not spoil the rest of the list.
    return Array.isArray(sessions) ? sessions.flatMap((session) => reviveSession(session) ?? []) : []
  }

  async get(bindingId: string): Promise<SessionSummary | undefined> {
    return reviveSession(await this.#ask('get', { bindingId }))
  }

  /** All canvases that the other station shows, as it got them. Older ones do not tell. */
  async canvases(): Promise<string> {
    let text = ''
    for (;;) {
      // The length so far is the next offset: pieces of 5 and 3 characters lead to requests from
      // 0, 5 and 8, and an empty piece ends the text.
      const piece = await this.#ask('canvases', { from: text.length })
      if (typeof piece !== 'string') throw new Error('invalid term control answer op=canvases')
      // The limit stops the loop but does not trim, so the returned text can be longer than it.
      if (piece === '' || text.length > STATION_API_MAX_PROJECTION_CHARS) return text
      text += piece
    }
  }

  async create(input: SessionOpenInput): Promise<SessionSummary> {
    const { bindingId, launch, cols, rows, canvasName, nodeId, label } = input
    // Named one by one, so other properties of the input are not sent.
    const fields = { bindingId, launch, cols, rows, canvasName, nodeId, label }
    const session = reviveSession(await this.#ask('create', fields))
    if (!session) throw new Error('invalid term control answer op=create')
    return session
  }

  async kill(bindingId: string): Promise<boolean> {
    return Boolean(await this.#ask('kill', { bindingId }))
  }

  async bindCanvas(bindingId: string, ref: CanvasPlace | null): Promise<void> {
    await this.#ask('bindCanvas', { bindingId, ref })
  }

  async attach(input: Omit<TerminalAttachInput, 'hostId'>): Promise<TerminalAttachResult> {
    const { bindingId, mode, takeover } = input
    // Uses `call`, not `#ask`, so a refusal becomes a result with a message. A timeout or a closed
    // connection still rejects.
    const reply = await this.call('attach', { bindingId, mode, takeover })
    if (!reply.ok) return { ok: false, message: reply.error ?? 'attach refused' }
    const { leaseId, cols, rows, journal } = membersOf(reply.data)
    const session = reviveSession(reply.data)
    const isSize = typeof cols === 'number' && typeof rows === 'number'
    // A session that could not be revived fails here too, because undefined never equals the
    // requested id.
    if (session?.bindingId !== bindingId || typeof leaseId !== 'string' || !isSize) {
      return { ok: false, message: 'invalid term control answer op=attach' }
    }
    const { epoch, status, pid } = session
    return {
      ok: true,
      lease: { leaseId, bindingId, epoch, mode },
      cols,
      rows,
      journal: reviveJournal(journal),
      status,
      ...(pid !== undefined && { pid }),
    }
  }

  async release(leaseId: string): Promise<void> {
    await this.#ask('release', { leaseId })
  }

  /** False when the other side has taken nothing of it. A long text goes in pieces, with nothing else in between. */
  async write(leaseId: string, text: string): Promise<boolean> {
    // All pieces are written in the same turn, so no other call slips in between. Each waits for
    // those before it, hence the growing limits: 600,000 characters make three pieces with 15, 30
    // and 45 seconds.
    const writes = piecesOf(text).map((data, index) =>
      this.call('write', { leaseId, data }, (index + 1) * CALL_TIMEOUT_MS),
    )
    const [first] = await Promise.all(writes)
    // The first reply alone decides, since a later refusal still means that something was taken.
    // There is always a first piece, even for an empty text. A call that rejects makes the whole
    // write reject.
    return first!.ok && Boolean(first!.data)
  }

  async resize(leaseId: string, cols: number, rows: number): Promise<boolean> {
    return Boolean(await this.#ask('resize', { leaseId, cols, rows }))
  }

  /** A failure ends the connection, and with it whatever the other side has granted. */
  async acquireMaintenance(): Promise<
    | MaintenanceRefusal
    | {
        readonly acquired: true
        readonly evidence: MaintenanceEvidence
        readonly lease: TermMaintenanceLease
      }
  > {
    const admission = await this.#maintain('acquire', 'acquisition', decodeTermMaintenanceAcquirePayload)
    // A refusal is a valid answer, so the connection stays open.
    if (!admission.acquired) return admission
    const { evidence } = admission
    let releasing: Promise<{ readonly released: boolean }> | undefined
    const lease: TermMaintenanceLease = Object.freeze({
      evidence,
      acknowledgeFence: () =>
        this.#maintain('fence', 'fence', (value) => {
          const payload = decodeTermMaintenanceFencePayload(value)
          // A fence for another observation counts as an invalid answer, which closes the
          // connection.
          return payload?.evidence.observationId === evidence.observationId ? payload : undefined
        }),
      release: () =>
        (releasing ??= this.#maintain('release', 'release', decodeTermMaintenanceReleasePayload)),
    })
    return { acquired: true, evidence, lease }
  }

  async #maintain<Payload>(
    op: string,
    name: string,
    decode: (value: unknown) => Payload | undefined,
  ): Promise<Payload> {
    try {
      const payload = decode(await this.#ask(`maintenance.${op}`, {}, MAINTENANCE_REQUEST_TIMEOUT_MS))
      if (payload === undefined) throw new Error(`invalid terminal maintenance ${name} response`)
      return payload
    } catch (error) {
      // The state on the other side is uncertain after a timeout, a refusal or an unreadable
      // answer; closing ends whatever lease it may hold.
      this.close()
      throw error
    }
  }

  /** No call is sent any more. */
  beginShutdown(): void {
    if (this.#quiescing) return
    this.#quiescing = true
    // Ends only the sending side after what was already written, so replies can still arrive.
    this.#socket.end()
  }

  close(): void {
    // Marks the client as closing first, so no call can start between here and the close event.
    this.beginShutdown()
    this.#socket.destroy()
  }

  whenClosed(): Promise<void> {
    return this.#closed.promise
  }

  drainOnQuit(): Promise<TermClientDrainReceipt> {
    // Calls made during a drain share it; one made afterwards drains again and gets a fresh
    // receipt.
    this.#draining ??= this.#drain().finally(() => {
      this.#draining = undefined
    })
    return this.#draining
  }

  async #drain(): Promise<TermClientDrainReceipt> {
    const start = performance.now()
    this.beginShutdown()
    // Gives the other side 100 ms to close by itself before the socket is destroyed. Both
    // deadlines count from the same start, so the second wait has what remains of the 2000 ms.
    await allSettledBefore([this.whenClosed()], start + CLIENT_SHUTDOWN_GRACE_MS)
    this.#socket.destroy()
    await allSettledBefore([this.whenClosed()], start + CLIENT_SHUTDOWN_DEADLINE_MS)
    const closeObserved = this.#closeObserved
    // Processing the close empties the map, so entries remain here only if it was not observed in
    // time.
    const pendingRequests = this.#pending.size
    return Object.freeze({
      clean: closeObserved && pendingRequests === 0,
      closeObserved,
      pendingRequests,
      diagnostics: [...this.#diagnostics],
    })
  }
}

/** No character is cut in two. */
function piecesOf(text: string): readonly string[] {
  const pieces: string[] = []
  let start = 0
  // The body runs at least once, so an empty text yields one empty piece.
  do {
    const piece = text.slice(start, start + MAX_WRITTEN_CHARS)
    // A full piece may end in the first half of a surrogate pair. With that half at index 262,143
    // the piece is one shorter, and the next starts there with the whole pair.
    pieces.push(piece.length < MAX_WRITTEN_CHARS || piece.isWellFormed() ? piece : piece.slice(0, -1))
    start += pieces.at(-1)!.length
  } while (start < text.length)
  return pieces
}
