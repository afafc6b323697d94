import type { Server, Socket } from 'node:net'
import { allSettledBefore } from '../base/deadlines.ts'
import { OwnedListener } from './owned-listener.ts'
import type { OwnedListenerOptions } from './owned-listener.ts'

/** How long a client may hold its place before it has said what it wants. */
export const CONTROL_SILENCE_MS = 30_000
/** A client that asks, or listens, without ever reading would fill the memory. */
export const CONTROL_MAX_UNREAD_BYTES = 64 * 1024 * 1024
/** What one caller may have of the places, if it is known who calls. */
const SHARE_OF_ONE_CALLER = 1 / 4
const MOST_AT_THE_DOOR = 32
/** How long destroyed connections may take to close, when there is no time left. */
const DESTROY_GRACE_MS = 100

/** A client that was let in, as its protocol knows it. */
export interface ControlClient {
  readonly socket: Socket
  /** Called when the client has sent nothing for too long. Without it the connection is closed. */
  onSilence?(): void
  /** The server ends. Without this the client still gets what was written to it, and nothing more. */
  onShutdown?(): void
}

export interface ControlServerOptions<Client, Kind> extends OwnedListenerOptions {
  readonly socketPath: string
  readonly maxClients: number
  readonly silenceMs: number
  /** How long connections may take to close by themselves when the server ends. */
  readonly shutdownGraceMs: number
  /** How long the whole end may take. */
  readonly shutdownDeadlineMs: number
  /** What the protocol keeps on the books with `retain`, as the receipt counts it. */
  readonly operations: readonly Kind[]
  /** Whether somebody may come in at all. Nothing is read from him before. */
  readonly admits?: (socket: Socket) => Promise<boolean>
  /** Serves a client that was let in. Once it has said what it must, `setTimeout(0)` lets it be silent. */
  readonly serve: (socket: Socket) => Client
  /** Tells the callers apart, so that one of them cannot take all connections. */
  readonly callerOf?: (socket: Socket) => Promise<string>
  /** Answers a client that was not let in. Without this it is cut off. */
  readonly refuse?: (socket: Socket, reason: 'full' | 'closing') => void
}

/** What the end of a server has waited for, and what it had to leave behind. */
export interface ControlDrainReceipt<Kind extends string = never> {
  readonly clean: boolean
  readonly rounds: number
  readonly settled: number
  readonly fulfilled: number
  readonly rejected: number
  readonly retainedCounts: {
    readonly [kind in Kind | 'listenerClosures' | 'sockets' | 'socketPaths']: number
  }
  readonly retainedLabels: readonly string[]
}

interface Flight<Kind> {
  readonly kind: Kind | 'listenerClosures' | 'sockets'
  readonly label: string
  readonly done: Promise<unknown>
}

/** What all control sockets have in common: who is let in and for how long, and how everything ends. */
export class ControlServer<Client extends ControlClient, Kind extends string = never> {
  readonly #options: ControlServerOptions<Client, Kind>
  readonly #listener: OwnedListener
  readonly #clients = new Set<Client>()
  readonly #callers = new WeakMap<Client, string>()
  /** Also of those who were not let in. */
  readonly #sockets = new Set<Socket>()
  readonly #flights = new Set<Flight<Kind>>()
  #settled = { fulfilled: 0, rejected: 0 }
  #closing = false
  #hasRefused = false
  #draining: Promise<ControlDrainReceipt<Kind>> | undefined

  /** The server must not listen yet. */
  static async open<Client extends ControlClient, Kind extends string = never>(
    server: Server,
    options: ControlServerOptions<Client, Kind>,
  ): Promise<ControlServer<Client, Kind>> {
    const listener = await OwnedListener.open(server, options.socketPath, options)
    const control = new ControlServer(listener, options)
    server.on('connection', (socket) => control.#accept(socket))
    return control
  }

  private constructor(listener: OwnedListener, options: ControlServerOptions<Client, Kind>) {
    this.#listener = listener
    this.#options = options
  }

  get ready(): boolean {
    return !this.#closing && this.#listener.ready
  }

  get closing(): boolean {
    return this.#closing
  }

  get clients(): ReadonlySet<Client> {
    return this.#clients
  }

  #accept(socket: Socket): void {
    this.#sockets.add(socket)
    void this.retain('sockets', 'socket', () => new Promise((resolve) => socket.once('close', resolve)))
    socket.once('close', () => this.#sockets.delete(socket))
    socket.on('error', () => {})
    if (this.#options.admits) void this.#askWhoItIs(socket, this.#options.admits)
    else this.#serve(socket)
  }

  async #askWhoItIs(socket: Socket, admits: (socket: Socket) => Promise<boolean>): Promise<void> {
    // A program that connects without end must not use up the process's descriptors.
    const isCrowded = this.#sockets.size - this.#clients.size > MOST_AT_THE_DOOR
    if (!isCrowded && (await admits(socket).catch(() => false))) return this.#serve(socket)
    socket.destroy()
    if (!this.#hasRefused) console.info(`[${this.#options.label}] a program of this machine was not let in`)
    this.#hasRefused = true
  }

  #serve(socket: Socket): void {
    const { maxClients, silenceMs, serve, refuse } = this.#options
    if (socket.destroyed) return
    if (this.#closing || this.#clients.size >= maxClients) {
      if (refuse) refuse(socket, this.#closing ? 'closing' : 'full')
      // Nobody reads what it sent, so after a mere end it would never close, and neither would the listener.
      else socket.destroy()
      return
    }
    socket.setTimeout(silenceMs)
    const client = serve(socket)
    this.#clients.add(client)
    socket.once('close', () => this.#clients.delete(client))
    socket.once('timeout', () => (client.onSilence ? client.onSilence() : socket.destroy()))
    void this.#leaveRoom(client)
  }

  async #leaveRoom(client: Client): Promise<void> {
    const { maxClients, callerOf } = this.#options
    const caller = await callerOf?.(client.socket).catch(() => undefined)
    if (caller === undefined || !this.#clients.has(client)) return
    const held = [...this.#clients].filter((other) => this.#callers.get(other) === caller)
    if (held.length >= maxClients * SHARE_OF_ONE_CALLER) client.socket.destroy()
    else this.#callers.set(client, caller)
  }

  /** Keeps an operation on the books until it has settled: the end waits for it and can name it. */
  retain<A>(kind: Flight<Kind>['kind'], label: string, operation: () => Promise<A>): Promise<A> {
    const done = operation()
    const flight = { kind, label, done }
    this.#flights.add(flight)
    const settle = (outcome: 'fulfilled' | 'rejected') => () => {
      this.#flights.delete(flight)
      if (this.#closing) this.#settled[outcome]++
    }
    done.then(settle('fulfilled'), settle('rejected'))
    return done
  }

  beginShutdown(): void {
    if (this.#closing) return
    this.#closing = true
    this.#closeListener()
    for (const client of this.#clients) {
      if (client.onShutdown) client.onShutdown()
      else client.socket.end()
    }
  }

  /** A refusal shows in the receipt, and the next drain tries again. */
  #closeListener(): void {
    const isClosing = Array.from(this.#flights).some(({ kind }) => kind === 'listenerClosures')
    if (isClosing || !this.#listener.retained.listener) return
    this.retain('listenerClosures', 'listener', () => this.#listener.close()).catch((error: Error) =>
      console.error('[control-socket]', error.message),
    )
  }

  /** Never cancels an operation: what still runs at the deadline goes on, and the receipt names it. */
  drain(): Promise<ControlDrainReceipt<Kind>> {
    this.#draining ??= this.#drain().finally(() => {
      this.#draining = undefined
    })
    return this.#draining
  }

  async #drain(): Promise<ControlDrainReceipt<Kind>> {
    const { shutdownGraceMs, shutdownDeadlineMs } = this.#options
    const start = performance.now()
    this.beginShutdown()
    this.#closeListener()
    await allSettledBefore(this.#pending('sockets'), start + Math.min(shutdownGraceMs, shutdownDeadlineMs))
    for (const socket of this.#sockets) socket.destroy()

    const deadline = Math.max(start + shutdownDeadlineMs, performance.now() + DESTROY_GRACE_MS)
    let rounds = 0
    while (this.#flights.size > 0 && (await allSettledBefore(this.#pending(), deadline))) rounds++
    return this.#receipt(rounds)
  }

  #pending(kind?: Flight<Kind>['kind']): Promise<unknown>[] {
    return Array.from(this.#flights)
      .filter((flight) => kind === undefined || flight.kind === kind)
      .map(({ done }) => done)
  }

  #receipt(rounds: number): ControlDrainReceipt<Kind> {
    const { fulfilled, rejected } = this.#settled
    this.#settled = { fulfilled: 0, rejected: 0 }
    const { listener, socketPath } = this.#listener.retained
    const labels = new Set(Array.from(this.#flights, ({ label }) => label))
    if (listener) labels.add('listener')
    if (socketPath) labels.add('socket-path')
    const retainedCounts = {
      ...Object.fromEntries(this.#options.operations.map((kind) => [kind, this.#pending(kind).length])),
      listenerClosures: listener ? 1 : 0,
      sockets: this.#sockets.size,
      socketPaths: socketPath ? 1 : 0,
    } as ControlDrainReceipt<Kind>['retainedCounts']
    return Object.freeze({
      clean: labels.size === 0,
      rounds,
      settled: fulfilled + rejected,
      fulfilled,
      rejected,
      retainedCounts: Object.freeze(retainedCounts),
      retainedLabels: Object.freeze([...labels].toSorted()),
    })
  }
}

export function sendToClient(socket: Socket, frame: string): void {
  if (!socket.writable) return
  socket.write(frame)
  if (socket.writableLength > CONTROL_MAX_UNREAD_BYTES) socket.destroy()
}
