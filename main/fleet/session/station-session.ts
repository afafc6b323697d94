/*
 * Runs both directions of a session over one pair of line streams. `request` sends a question and
 * waits, while a single reading loop, started by the constructor, sorts incoming frames into
 * answers and questions. Requests sent wait in one map by id until the loop settles them; those
 * received stay in another until their reply is written. Every end, whether by timeout, broken
 * rule, lost transport or `close`, goes through `#end`, which fails the open requests at once,
 * closes the lines, and only then settles `closed`.
 */
import { inTime } from '../../base/deadlines.ts'
import { Permits } from '../../base/permits.ts'
import type { InstallationId } from '../../../shared/work/types.ts'
import {
  decideStationSessionCorrelation,
  decodeStationSessionFrame,
  stationControlErr,
  stationSessionRequest,
  stationSessionResponse,
} from '../../station/index.ts'
import type {
  StationApiRequest,
  StationApiResponse,
  StationControlEnvelope,
  StationSessionRequestFrame,
  StationSessionResponseFrame,
} from '../../station/index.ts'
import {
  StationPeerRejectedError,
  StationPeerSessionCapacityError,
  StationPeerSessionClosedError,
  StationPeerSessionProtocolError,
  StationSessionTransportError,
} from './failures.ts'
import { failure, NOT_AS_AGREED } from './frame-lines.ts'
import type { FrameLines } from './frame-lines.ts'

export const STATION_PEER_MAX_PENDING_REQUESTS = 64
/**
 * The 16th request still running pauses the reading loop. Unlike the limit for own requests, this
 * refuses nothing; it slows the other station down.
 */
export const STATION_PEER_MAX_INBOUND_REQUESTS = 16
export const STATION_PEER_REQUEST_TIMEOUT_MS = 30_000

/** Why a request of the other station ends the session. It may be told so first. */
export interface Offence {
  readonly message: string
  readonly answer?: StationControlEnvelope
}

export interface StationSessionOptions {
  readonly lines: Pick<FrameLines, 'next' | 'send' | 'close'>
  /** Unknown to a station that was called. */
  readonly peerInstallationId?: InstallationId
  readonly offenceOf?: (request: StationApiRequest) => Offence | undefined
  readonly answer: (request: StationApiRequest) => Promise<StationControlEnvelope>
  readonly requestTimeoutMs?: number
}

interface Pending {
  readonly frame: StationSessionRequestFrame
  readonly answer: PromiseWithResolvers<StationControlEnvelope>
}

type ResponseTo<Request extends StationApiRequest> = Extract<
  StationApiResponse,
  { readonly op: Request['op'] }
>

/** A conversation of two stations. Both ask, and each answer finds its question by an id. */
export class StationSession {
  /** Settles when the session has ended, with the reason. */
  readonly closed: Promise<StationPeerSessionClosedError>
  readonly #options: StationSessionOptions
  readonly #peer: InstallationId
  readonly #pending = new Map<string, Pending>()
  readonly #inbound = new Map<string, Promise<void>>()
  /** An end waits for what was promised a live session. */
  readonly #life = new Permits(1)
  readonly #ended = Promise.withResolvers<StationPeerSessionClosedError>()
  /**
   * Set once and never cleared. It marks the end at once, while `closed` settles only after the
   * lines were closed.
   */
  #closing: StationPeerSessionClosedError | undefined

  /** With a value that was read already, the conversation begins with it. */
  constructor(options: StationSessionOptions, first?: unknown) {
    this.#options = options
    this.#peer = options.peerInstallationId ?? ''
    this.closed = this.#ended.promise
    void this.#read(first)
  }

  get isOpen(): boolean {
    return this.#closing === undefined
  }

  /** A request without an answer ends the session: nobody could tell to what a late one belongs. */
  async request<Request extends StationApiRequest>(request: Request): Promise<ResponseTo<Request>> {
    const { requestTimeoutMs = STATION_PEER_REQUEST_TIMEOUT_MS } = this.#options
    if (this.#closing) throw this.#closing
    if (this.#pending.size >= STATION_PEER_MAX_PENDING_REQUESTS) {
      throw new StationPeerSessionCapacityError({
        peerInstallationId: this.#peer,
        limit: STATION_PEER_MAX_PENDING_REQUESTS,
      })
    }
    const frame = stationSessionRequest(request)
    const answer = Promise.withResolvers<StationControlEnvelope>()
    // Keeps a rejection from being reported as unhandled, even if nobody is waiting for the answer
    // at that moment.
    answer.promise.catch(() => {})
    // Must come before the sending, since the loop ends the session over an answer whose id it
    // does not find here.
    this.#pending.set(frame.requestId, { frame, answer })
    const late = () =>
      this.#end('request-timeout', `Station request exceeded its ${requestTimeoutMs}ms deadline`)
    try {
      // Not awaited, so the deadline also covers the time spent writing. A failed write ends the
      // session, and that rejects the answer awaited below.
      void this.#options.lines.send(frame).catch((error: unknown) => this.#transportFailed(error))
      const envelope = await inTime(answer.promise, requestTimeoutMs, late)
      if (envelope.ok) return envelope.response as ResponseTo<Request>
      throw new StationPeerRejectedError({
        peerInstallationId: this.#peer,
        operation: request.op,
        ...envelope.error,
      })
    } finally {
      this.#pending.delete(frame.requestId)
    }
  }

  /** Runs the action while the session lives, and keeps it alive until the action has ended. */
  withOpen<T>(action: () => Promise<T>): Promise<T> {
    // The check stands inside the hold because the session may end while the action waits for its
    // turn. An action must not await `close`, which itself waits for the permit the action holds.
    return this.#life.hold(() => {
      if (this.#closing) throw this.#closing
      return action()
    })
  }

  async close(): Promise<void> {
    this.#end('local-close', 'Station peer session closed locally')
    await this.closed
  }

  async #read(first: unknown): Promise<void> {
    try {
      for (let value = first ?? (await this.#next()); value !== undefined; value = await this.#next()) {
        const frame = decodeStationSessionFrame(value)
        if (!frame.ok) throw failure('malformed-frame', NOT_AS_AGREED)
        // Awaiting a request holds up all further reading, answers to own requests included, until
        // `#takeRequest` lets go.
        if (frame.value.frame === 'response') this.#takeResponse(frame.value)
        else await this.#takeRequest(frame.value)
        if (this.#closing) return
      }
      // The end of input is no failure yet: replies still being worked out are written before the
      // lines close.
      await this.#answerAll()
      this.#end('transport-ended', 'Station peer transport ended')
    } catch (error) {
      this.#transportFailed(error)
    }
  }

  #next(): Promise<unknown> {
    return this.#options.lines.next()
  }

  #takeResponse(frame: StationSessionResponseFrame): void {
    const pending = this.#pending.get(frame.requestId)
    if (pending === undefined) {
      return void this.#end('protocol-failed', 'Station peer returned an unknown or duplicate request ID')
    }
    // Removed before it is checked, so a second answer with the same id counts as unknown and ends
    // the session.
    this.#pending.delete(frame.requestId)
    const { envelope } = frame
    const { peerInstallationId } = this.#options
    // Among successful answers only `status` is checked for the installation it names; errors and
    // other operations pass on to the correlation check.
    const isOfPeer =
      !envelope.ok ||
      envelope.response.op !== 'status' ||
      envelope.response.installationId === peerInstallationId
    if (isOfPeer && decideStationSessionCorrelation(pending.frame, frame)._tag === 'correlated') {
      return pending.answer.resolve(envelope)
    }
    const message = 'Station peer response does not exactly match its request'
    // Rejected before the session ends, so this request gets the precise error while all others
    // still open fail with the closed one.
    pending.answer.reject(
      new StationPeerSessionProtocolError({
        peerInstallationId: this.#peer,
        reason: isOfPeer ? 'response-mismatch' : 'other-installation',
        message,
      }),
    )
    this.#end('protocol-failed', message)
  }

  async #takeRequest(frame: StationSessionRequestFrame): Promise<void> {
    const { request, requestId } = frame
    const { lines, offenceOf, answer } = this.#options
    const offence = this.#inbound.has(requestId)
      ? { message: 'Station peer reused an active request ID' }
      : offenceOf?.(request)
    if (offence) {
      // Sent before the end, because closing would cut the reply off. Whether it arrives makes no
      // difference to the outcome.
      if (offence.answer) await lines.send(stationSessionResponse(frame, offence.answer)).catch(() => {})
      return void this.#end('protocol-failed', offence.message)
    }
    // A failing handler costs only its own request, which is answered with `internal_error`; a
    // failing write ends the session. As failures are caught on the way, the stored promise does
    // not reject.
    const answering = answer(request)
      .catch(() => stationControlErr('internal_error', 'Station request handler failed', false))
      .then((envelope) => (this.isOpen ? lines.send(stationSessionResponse(frame, envelope)) : undefined))
      .catch((error: unknown) => this.#transportFailed(error))
      .finally(() => this.#inbound.delete(requestId))
    // The `finally` above runs in a later microtask at the earliest, so it cannot delete the id
    // before it is stored.
    this.#inbound.set(requestId, answering)
    if (this.#inbound.size >= STATION_PEER_MAX_INBOUND_REQUESTS) {
      // One finished reply is enough to read on. `closed` is in the race so that a handler that
      // hangs cannot hold the loop after the end.
      await Promise.race([...this.#inbound.values(), this.closed])
    }
  }

  /** The other side has sent its last request, and still gets all answers. */
  async #answerAll(): Promise<void> {
    const { requestTimeoutMs = STATION_PEER_REQUEST_TIMEOUT_MS } = this.#options
    const late = () => failure('closed', 'Station session ended without all its answers')
    // Running out of time lands in the `catch` of `#read`, so the session then ends as
    // `transport-failed` and not as `transport-ended`.
    await inTime(Promise.race([Promise.all(this.#inbound.values()), this.closed]), requestTimeoutMs, late)
  }

  #transportFailed(error: unknown): void {
    const message = error instanceof StationSessionTransportError ? error.message : 'Station session failed'
    this.#end('transport-failed', message)
  }

  /** The first reason counts. */
  #end(reason: StationPeerSessionClosedError['reason'], message: string): StationPeerSessionClosedError {
    if (this.#closing) return this.#closing
    const closing = new StationPeerSessionClosedError({ peerInstallationId: this.#peer, reason, message })
    // Set before anything is rejected, so whoever reacts to a rejection already finds the session
    // closed.
    this.#closing = closing
    for (const { answer } of this.#pending.values()) answer.reject(closing)
    this.#pending.clear()
    // Closing the lines waits for a running `withOpen` action. `closed` settles even if closing
    // them fails, so nobody waits for it in vain.
    void this.#life
      .hold(() => this.#options.lines.close())
      .catch(() => {})
      .then(() => this.#ended.resolve(closing))
    return closing
  }
}
