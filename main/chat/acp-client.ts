import { finished } from 'node:stream/promises'
import { parseForeignJson } from '../../shared/foreign-json.ts'
import { ByteLines } from '../base/byte-lines.ts'
import { inTime, within } from '../base/deadlines.ts'
import { refusalText } from './acp-answers.ts'
import type { AppProcessExit } from '../process/index.ts'
import type { AgentChild } from './agent-child.ts'

/** Agents send whole files, before and after a change, in one message. */
export const MAX_INBOUND_FRAME_BYTES = 32 * 1024 * 1024

/** An agent that asks and asks, and reads none of the answers, would fill the memory with them. */
const MOST_UNREAD_BYTES = 32 * 1024 * 1024

const TOO_LONG = 'ACP inbound frame exceeded the 32 MiB limit'

const PROTOCOL_VERSION = 1
const INTERNAL_ERROR = -32603
const INIT_TIMEOUT_MS = 20_000
/** Other methods may take as long as they like: some turns go on for hours. */
const REQUEST_TIMEOUT_MS: Readonly<Record<string, number>> = {
  'session/new': 30_000,
  'session/load': 30_000,
  'session/set_model': 30_000,
}
const SIGTERM_GRACE_MS = 2000
/** What a program says right before it ends is still read, unless somebody else keeps its output open. */
const LAST_WORDS_MS = 250
/** A program that takes nothing more has mostly ended: how, is soon known, and says more. */
const DEAF_MS = 1000
const MAX_REASON_LENGTH = 300

export type RpcId = string | number

export interface AcpHandlers {
  /** `length` is that of the whole message. */
  readonly onNotification: (method: string, params: unknown, length: number) => void
  readonly onAgentRequest: (method: string, id: RpcId, params: unknown, length: number) => void
  /** An agent that had answered is gone, and nobody here had asked for that. */
  readonly onLost: (reason: string) => void
  /** What it writes beside the protocol. */
  readonly onDiagnostic?: (line: string) => void
}

/** How an agent's program ended; "bounded" when nobody saw its end in time. */
export type TeardownReceipt =
  | { readonly kind: 'terminal'; readonly code: number | null }
  | { readonly kind: 'bounded'; readonly termAttempted: boolean; readonly killAttempted: boolean }

/** The agent's own refusal. */
export class AcpRpcError extends Error {
  override readonly name = 'AcpRpcError'
  readonly code: number

  constructor(code: number, message: string) {
    super(message)
    this.code = code
  }
}

interface Pending {
  readonly resolve: (result: unknown) => void
  readonly reject: (error: Error) => void
}

/**
 * Speaks the Agent Client Protocol with one program: JSON-RPC 2.0, one message a line, over its standard streams.
 * When the program is lost the client is closed for good.
 */
export class AcpClient {
  readonly #child: AgentChild
  readonly #handlers: AcpHandlers
  readonly #pending = new Map<number, Pending>()
  readonly #ended = Promise.withResolvers<TeardownReceipt>()
  #lastId = 0
  #isReady = false
  #isClosed = false
  #hasEnded = false
  #isHeld = false
  #lines = new ByteLines()
  /** What it wrote last beside the protocol. */
  #complaint = ''
  #teardown: Promise<TeardownReceipt> | undefined

  constructor(child: AgentChild, handlers: AcpHandlers) {
    this.#child = child
    this.#handlers = handlers
    const { stdin, stdout, stderr, onError, onExit, onClose } = child.io
    const outputEnd = finished(stdout, { writable: false })
    outputEnd.catch(() => {})
    stdout.on('data', (chunk: Buffer) => this.#read(chunk))
    stderr.setEncoding('utf8').on('data', (text: string) => {
      for (const line of text.split('\n')) {
        if (line.trim() === '') continue
        this.#complaint = line.trim()
        handlers.onDiagnostic?.(line)
      }
    })
    stdin.on('error', ({ message }) =>
      setTimeout(() => this.#fail(`ACP stdin write failed: ${message}`), DEAF_MS).unref(),
    )
    onError((error) => this.#fail(error.message))
    const endOnceRead = async ({ code }: AppProcessExit) => {
      let isRead: boolean
      do isRead = await within(outputEnd, LAST_WORDS_MS)
      while (!isRead && this.#isHeld)
      this.#end(code)
    }
    onExit(endOnceRead)
    onClose(endOnceRead)
  }

  get closed(): boolean {
    return this.#isClosed
  }

  /** While it is held nothing more of it is read: an agent that says more than anybody can take has to wait. */
  hold(isHeld: boolean): void {
    if (this.#isClosed || isHeld === this.#isHeld) return
    this.#isHeld = isHeld
    const { stdout } = this.#child.io
    if (isHeld) stdout.pause()
    else stdout.resume()
  }

  /** Has to come first. A program that does not answer it is of no use. */
  async initialize(): Promise<unknown> {
    const params = {
      protocolVersion: PROTOCOL_VERSION,
      clientCapabilities: { fs: { readTextFile: false, writeTextFile: false } },
    }
    const late = new Error('ACP initialize timed out after 20s')
    try {
      const answer = await inTime(this.#request('initialize', params), INIT_TIMEOUT_MS, () => late)
      this.#isReady = true
      return answer
    } catch (error) {
      void this.#shut((error as Error).message)
      throw error
    }
  }

  /** A late answer fails the request alone: the agent may be in the middle of a turn. */
  async request(method: string, params: unknown): Promise<unknown> {
    const limitMs = REQUEST_TIMEOUT_MS[method]
    const answer = this.#request(method, params)
    if (limitMs === undefined) return answer
    return inTime(answer, limitMs, () => new Error(`ACP request '${method}' timed out after ${limitMs}ms`))
  }

  respond(id: RpcId, result: unknown): void {
    this.#write({ id, result })
  }

  respondError(id: RpcId, code: number, message: string): void {
    this.#write({ id, error: { code, message } })
  }

  close(): Promise<TeardownReceipt> {
    return this.#shut('ACP client closed')
  }

  #request(method: string, params: unknown): Promise<unknown> {
    if (this.#isClosed) return Promise.reject(new Error('ACP client is not running'))
    const id = ++this.#lastId
    const answer = new Promise<unknown>((resolve, reject) => this.#pending.set(id, { resolve, reject }))
    this.#write({ id, method, params })
    return answer
  }

  #write(message: object): void {
    if (this.#isClosed) return
    try {
      const { stdin } = this.#child.io
      stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
      if (stdin.writableLength > MOST_UNREAD_BYTES) this.#fail('the agent no longer reads what it is told')
    } catch (error) {
      this.#fail(`ACP stdin write failed: ${(error as Error).message}`)
    }
  }

  #read(chunk: Buffer): void {
    if (this.#isClosed) return
    for (const bytes of this.#lines.take(chunk)) {
      if (this.#isClosed) return
      if (bytes.length > MAX_INBOUND_FRAME_BYTES) return this.#fail(TOO_LONG)
      const line = bytes.toString()
      const message = parseMessage(line)
      if (message) this.#take(message, line.length)
    }
    if (this.#lines.openBytes > MAX_INBOUND_FRAME_BYTES) this.#fail(TOO_LONG)
  }

  #take({ id, method, params, result, error }: RpcMessage, length: number): void {
    if (typeof method === 'string') {
      this.#hear(method, id ?? undefined, params, length)
      return
    }
    // Some answer to "3" what was asked as 3.
    const asked = Number(id)
    const pending = this.#pending.get(asked)
    if (!pending) return
    this.#pending.delete(asked)
    if (error) pending.reject(new AcpRpcError(error.code, refusalText(error)))
    else pending.resolve(result)
  }

  /** What cannot be dealt with, such as lists ten thousand deep, must not cost the messages behind it. */
  #hear(method: string, id: RpcId | undefined, params: unknown, length: number): void {
    try {
      if (id === undefined) this.#handlers.onNotification(method, params, length)
      else this.#handlers.onAgentRequest(method, id, params, length)
    } catch (error) {
      const why = (error as Error).message
      this.#handlers.onDiagnostic?.(`${method} was skipped: ${why}`)
      if (id !== undefined) this.respondError(id, INTERNAL_ERROR, why)
    }
  }

  /** For everything after which the program cannot be talked to. */
  #fail(reason: string, told = reason): void {
    if (this.#isClosed) return
    void this.#shut(reason)
    if (this.#isReady) this.#handlers.onLost(told)
  }

  #end(code: number | null): void {
    if (this.#hasEnded) return
    this.#hasEnded = true
    this.#ended.resolve({ kind: 'terminal', code })
    const how = `exited (code ${code ?? 'unknown'})`
    // One that never came up has mostly said why.
    const why = this.#isReady || !this.#complaint ? '' : `: ${this.#complaint.slice(0, MAX_REASON_LENGTH)}`
    this.#fail(`ACP child ${how}${why}`, `agent process ${how}`)
  }

  /** Takes no more requests, and fails those that wait with the reason. */
  #shut(reason: string): Promise<TeardownReceipt> {
    // A program whose output nobody reads may never end.
    this.hold(false)
    this.#isClosed = true
    this.#lines = new ByteLines()
    for (const { reject } of this.#pending.values()) reject(new Error(reason))
    this.#pending.clear()
    return (this.#teardown ??= this.#tearDown())
  }

  async #tearDown(): Promise<TeardownReceipt> {
    if (this.#hasEnded) return this.#ended.promise
    let [termAttempted, killAttempted] = [false, false]
    const bounded = Promise.withResolvers<TeardownReceipt>()
    const force = setTimeout(() => (killAttempted = this.#child.kill()), SIGTERM_GRACE_MS).unref()
    const bound = setTimeout(
      () => bounded.resolve({ kind: 'bounded', termAttempted, killAttempted }),
      2 * SIGTERM_GRACE_MS,
    ).unref()
    try {
      termAttempted = await this.#child.terminate()
      return await Promise.race([this.#ended.promise, bounded.promise])
    } finally {
      clearTimeout(force)
      clearTimeout(bound)
    }
  }
}

interface RpcMessage {
  readonly id?: RpcId | null
  readonly method?: unknown
  readonly params?: unknown
  readonly result?: unknown
  readonly error?: { readonly code: number; readonly message?: string; readonly data?: unknown } | null
}

/** Agents also print what is no message. */
function parseMessage(line: string): RpcMessage | undefined {
  try {
    const message: unknown = parseForeignJson(line)
    return typeof message === 'object' && message !== null ? message : undefined
  } catch {
    return undefined
  }
}
