import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { MessageReader } from './message-reader.ts'

type Commands = ProtocolMapping.Commands
export type ProtocolEvents = ProtocolMapping.Events

export class ConnectionLost extends Error {
  constructor() {
    super('The browser is gone.')
  }
}

interface Waiting {
  readonly method: string
  readonly sessionId: string | undefined
  readonly resolve: (result: never) => void
  readonly reject: (error: Error) => void
}

interface Answer {
  readonly result?: unknown
  readonly error?: { readonly message: string }
}

/** The DevTools protocol over a pair of pipes: JSON messages, each ended by a NUL byte. */
export class Connection {
  readonly browser: ProtocolSession
  readonly #input: Writable
  readonly #waiting = new Map<number, Waiting>()
  readonly #sessions = new Map<string | undefined, ProtocolSession>()
  /** The events that anybody has ever listened to; a page can cause a million of the others. */
  readonly heard = new Set<string | symbol>()
  #lastId = 0
  #open = true

  constructor(input: Writable, output: Readable) {
    this.#input = input
    this.browser = this.session(undefined)
    const reader = new MessageReader({
      hears: (event) => this.heard.has(event),
      receive: (json) => this.#receive(JSON.parse(json)),
      missed: (call) => this.#answer(call, { error: { message: 'The answer is too long.' } }),
    })
    output.on('data', (data: Buffer) => reader.take(data))
    // The end of either pipe is the end of the browser, which its own exit event reports.
    input.on('error', () => {})
    output.on('error', () => {})
  }

  session(id: string | undefined): ProtocolSession {
    let session = this.#sessions.get(id)
    if (!session) this.#sessions.set(id, (session = new ProtocolSession(this, id)))
    return session
  }

  /** The page is gone: its open calls get no answer. */
  forget({ id }: ProtocolSession): void {
    this.#sessions.delete(id)
    for (const [call, { sessionId, reject }] of this.#waiting) {
      if (sessionId !== id) continue
      this.#waiting.delete(call)
      reject(new ConnectionLost())
    }
  }

  send(method: string, params: unknown, sessionId: string | undefined): Promise<unknown> {
    if (!this.#open) return Promise.reject(new ConnectionLost())
    return new Promise((resolve, reject) => {
      this.#waiting.set(this.post(method, params, sessionId), { method, sessionId, resolve, reject })
    })
  }

  /** Sends without waiting for an answer or an error. */
  post(method: string, params: unknown, sessionId: string | undefined): number {
    const id = ++this.#lastId
    if (this.#open) this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    return id
  }

  close(): void {
    this.#open = false
    for (const { reject } of this.#waiting.values()) reject(new ConnectionLost())
    this.#waiting.clear()
  }

  #receive(message: Answer & { id?: number; method: string; params: unknown; sessionId?: string }): void {
    if (message.id === undefined) {
      try {
        this.#sessions.get(message.sessionId)?.events.emit(message.method, message.params)
      } catch (error) {
        // The messages behind this one belong to others.
        console.error(`[platform] a listener failed at ${message.method}:`, error)
      }
      return
    }
    this.#answer(message.id, message)
  }

  #answer(call: number, { result, error }: Answer): void {
    const waiting = this.#waiting.get(call)
    this.#waiting.delete(call)
    if (error) waiting?.reject(new Error(`${waiting.method}: ${error.message}`))
    else waiting?.resolve(result as never)
  }
}

/** One page's share of the connection, or the browser's own. */
export class ProtocolSession {
  readonly id: string | undefined
  readonly events = new EventEmitter()
  readonly #connection: Connection

  constructor(connection: Connection, id: string | undefined) {
    this.#connection = connection
    this.id = id
    this.events.on('newListener', (event) => connection.heard.add(event))
  }

  send<Method extends keyof Commands>(
    method: Method,
    ...[params]: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']> {
    return this.#connection.send(method, params ?? {}, this.id) as Promise<Commands[Method]['returnType']>
  }

  post<Method extends keyof Commands>(method: Method, ...[params]: Commands[Method]['paramsType']): void {
    this.#connection.post(method, params ?? {}, this.id)
  }

  on<Name extends keyof ProtocolEvents>(
    name: Name,
    listener: (event: ProtocolEvents[Name][0]) => void,
  ): void {
    this.events.on(name, listener)
  }

  end(): void {
    this.events.removeAllListeners()
    this.#connection.forget(this)
  }
}
