import type { Socket } from 'node:net'
import type { ControlClient } from '../socket/index.ts'
import { encodeCanvasControlResponse, failure } from './control-protocol.ts'
import type { CanvasControlResponse } from './control-protocol.ts'

export interface ConnectionLimits {
  readonly requestBytes: number
  readonly responseBytes: number
  readonly requestTimeoutMs: number
}

const LINE_FEED = 0x0a
/** A client that never closes its own side may not hold its place for good. */
const LINGER_MS = 1000

/** One client: one request line in, one response line out. */
export class ControlConnection implements ControlClient {
  readonly socket: Socket
  #phase: 'receiving' | 'admitted' | 'responding' = 'receiving'
  #received: Buffer = Buffer.alloc(0)
  #ignoringInput = false
  readonly #limits: ConnectionLimits
  readonly #onRequest: (line: Buffer) => void

  constructor(socket: Socket, limits: ConnectionLimits, onRequest: (line: Buffer) => void) {
    this.socket = socket
    this.#limits = limits
    this.#onRequest = onRequest
  }

  receive(): void {
    this.socket.on('data', (chunk) => this.#take(chunk))
    this.socket.on('end', () => {
      if (this.#phase === 'receiving') this.#fail('canvas control request ended before a complete frame')
    })
  }

  #take(chunk: Buffer): void {
    if (this.#ignoringInput) return
    if (this.#phase !== 'receiving') {
      if (!isBlank(chunk)) this.socket.destroy()
      return
    }
    this.#received = Buffer.concat([this.#received, chunk])
    const { requestBytes } = this.#limits
    if (this.#received.length > requestBytes) {
      this.#fail(`canvas control request exceeds ${requestBytes} bytes`)
      return
    }
    const end = this.#received.indexOf(LINE_FEED)
    if (end === -1) return
    if (!isBlank(this.#received.subarray(end + 1))) {
      this.#fail('send exactly one NDJSON request per connection')
      return
    }
    this.#phase = 'admitted'
    this.socket.setTimeout(0)
    this.#onRequest(this.#received.subarray(0, end))
  }

  onSilence(): void {
    if (this.#phase === 'receiving') this.#fail('canvas control request timed out')
  }

  #fail(message: string): void {
    this.#ignoringInput = true
    this.respond(failure('ProtocolError', message))
  }

  /** The first response wins. */
  respond(response: CanvasControlResponse): void {
    if (this.#phase === 'responding') return
    const { socket } = this
    const frame = encodeCanvasControlResponse(response, this.#limits.responseBytes)
    this.#phase = 'responding'
    this.#received = Buffer.alloc(0)
    if (frame === undefined) {
      socket.destroy()
      return
    }
    if (socket.destroyed) return
    // The client may still be writing: cut off now, it might never read the answer.
    socket.resume()
    // Nor may a client that never reads hold its place. Each part that it takes starts the time anew.
    socket.setTimeout(this.#limits.requestTimeoutMs, () => socket.destroy())
    socket.end(frame, () => {
      socket.setTimeout(0)
      const linger = setTimeout(() => socket.destroy(), LINGER_MS)
      socket.once('close', () => clearTimeout(linger))
    })
  }

  /** A request that was taken still gets its response; nothing more is read. */
  onShutdown(): void {
    this.#ignoringInput = true
    if (this.#phase === 'receiving') {
      this.respond(failure('RuntimeDown', 'canvas control is shutting down'))
    }
  }
}

const isBlank = (bytes: Buffer): boolean => bytes.toString().trim() === ''
