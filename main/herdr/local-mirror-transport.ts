/*
 * Sends JSON lines over a socket and turns what comes back into promises and callbacks. Requests
 * and event streams both go through #ask, which opens a connection, writes one line once connected
 * and passes each parsed row to the caller's handlers. A request settles on the row with its id
 * and then lets go of its connection, while a stream keeps its own and goes from asked to open to
 * over. The open sockets are kept in one set, so that dispose can end them all, and their close
 * handlers then settle what still waits.
 */
import { connect, type Socket } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { parseJson } from '../process/index.ts'
import { makeLineFeed } from './lines.ts'
import { quietly, rowOf, textOf } from './rows.ts'
import type { HerdrRow, MirrorTransport } from './types.ts'

const DEFAULT_REQUEST_TIMEOUT_MS = 15_000
const ACK_TIMEOUT_MS = 15_000
const EVENT_BATCH_MS = 20

let requests = 0

function defaultHerdrSocketPath(): string {
  return join(homedir(), '.config', 'herdr', 'herdr.sock')
}

/** Talks to a session socket on this machine: one connection for each request, and one for each event stream. */
export class LocalMirrorTransport implements MirrorTransport {
  readonly #socketPath: string
  readonly #sockets = new Set<Socket>()

  constructor(socketPath = defaultHerdrSocketPath()) {
    this.#socketPath = socketPath
  }

  readonly request: MirrorTransport['request'] = (method, params, timeoutMs = DEFAULT_REQUEST_TIMEOUT_MS) => {
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    // The handlers name id and fail before these are set. That works because a socket tells of
    // nothing until the current code has run to its end.
    const { id, socket } = this.#ask(method, params, {
      message: (message) => {
        if (message.id !== id) return
        const refusal = refusalOf(message, `herdr error on ${method}`)
        if (refusal) reject(refusal)
        else resolve(message.result)
        socket.destroySoon()
      },
      overflow: () => fail(`herdr mirror socket exceeded max NDJSON buffer on ${method}`),
      error: reject,
      close: () => fail(`herdr socket closed before ${method} response`),
    })
    // Only the first outcome counts: the close that follows an answer or an error comes here too,
    // but rejecting a settled promise changes nothing.
    const fail = (message: string) => {
      reject(new Error(message))
      socket.destroy()
    }
    const timer = setTimeout(() => fail(`herdr socket timeout on ${method}`), timeoutMs)
    return promise.finally(() => clearTimeout(timer))
  }

  readonly openEvents: MirrorTransport['openEvents'] = (subscriptions, onEvent, onClose) => {
    const { promise, resolve, reject } = Promise.withResolvers<() => void>()
    let phase: 'asked' | 'open' | 'over' = 'asked'
    const { id, socket } = this.#ask(
      'events.subscribe',
      { subscriptions },
      {
        message: (message) => {
          if (phase === 'open') return quietly(() => onEvent(message))
          // What comes before the acknowledgement belongs to nobody.
          if (phase === 'over' || message.id !== id) return
          clearTimeout(timer)
          const refusal = refusalOf(message, 'events.subscribe rejected')
          if (refusal) return end(refusal)
          // Set before the rest of the chunk is read, so that an event right behind the
          // acknowledgement is heard, possibly before the caller has its close function.
          phase = 'open'
          readInBatches(socket)
          resolve(() => {
            // Set before the socket goes, so that its close is not told to a caller who asked for
            // it.
            phase = 'over'
            socket.destroy()
          })
        },
        overflow: () =>
          end(
            new Error('herdr events socket exceeded max NDJSON buffer'),
            'events socket exceeded max NDJSON buffer',
          ),
        error: (error) => end(error),
        close: () => end(new Error('herdr events connection closed before ack'), 'events connection closed'),
      },
    )
    const end = (failure: Error, reason = failure.message) => {
      // An end may be told twice, such as an error and then its close. The second time finds over
      // here and tells nobody.
      const before = phase
      phase = 'over'
      clearTimeout(timer)
      socket.destroy()
      if (before === 'asked') reject(failure)
      if (before === 'open') quietly(() => onClose(reason))
    }
    const timer = setTimeout(() => end(new Error('herdr events.subscribe ack timeout')), ACK_TIMEOUT_MS)
    return promise
  }

  /** Does not wait for a server that no longer answers. */
  readonly dispose = () => {
    for (const socket of this.#sockets) socket.destroy()
  }

  #ask(method: string, params: object, hear: Hearing) {
    const asked = ask(this.#socketPath, method, params, hear)
    this.#sockets.add(asked.socket)
    asked.socket.on('close', () => this.#sockets.delete(asked.socket))
    return asked
  }
}

interface Hearing {
  readonly message: (message: HerdrRow) => void
  readonly overflow: () => void
  readonly error: (error: Error) => void
  readonly close: () => void
}

function ask(
  socketPath: string,
  method: string,
  params: object,
  hear: Hearing,
): { readonly id: string; readonly socket: Socket } {
  // The counter keeps ids apart within one millisecond, when the time alone would repeat.
  const id = `orlend:mirror:${Date.now()}:${++requests}`
  const socket = connect(socketPath, () => socket.write(`${JSON.stringify({ id, method, params })}\n`))
  const onLine = (line: string) => {
    const message = rowOf(parseJson(line))
    if (message) hear.message(message)
  }
  socket.on('data', makeLineFeed(onLine, hear.overflow))
  socket.on('error', hear.error)
  socket.on('close', hear.close)
  return { id, socket }
}

/** The first event is heard at once. Of those that follow closely many are read together, which costs far less. */
function readInBatches(socket: Socket): void {
  // Added while the chunk with the acknowledgement is handled, this listener first runs for the
  // chunk after it. That chunk is read at once, then 20 ms of data gathers before the next read.
  socket.on('data', () => {
    socket.pause()
    setTimeout(() => socket.resume(), EVENT_BATCH_MS)
  })
}

function refusalOf({ error }: HerdrRow, otherwise: string): Error | undefined {
  const refusal = rowOf(error)
  return refusal && new Error(textOf(refusal.message) ?? otherwise)
}
