import { setTimeout as sleep } from 'node:timers/promises'
import type { StationProtocolObservation } from '../../shared/ipc/records/hosts.ts'
import type { OnRemoteReport, StationPeerSession } from './peer/peer-session.ts'
import type { StationProtocolBinding } from './peer/protocol-binding.ts'
import type { StationFleetTargetIdentity, StatusResponse } from '../station/index.ts'
import {
  StationPeerExchangeError,
  StationPeerRejectedError,
  StationPeerSessionClosedError,
  StationPeerSessionProtocolError,
} from './session/failures.ts'
import { NOT_AS_AGREED } from './session/frame-lines.ts'
import { isRetryable, StationFleetPeerUnavailable, StationPeerRouteResolutionError } from './failures.ts'

const RECONNECT_MIN_MS = 250
const RECONNECT_MAX_MS = 30_000
/** A Remote tells something every minute. One that stands still does not, and its line stays open all the same. */
const QUIET_MS = 65_000
/** A session that lasted this long was a good one. */
const STABLE_SESSION_MS = 30_000

export type StationFleetPhase =
  | 'connecting'
  | 'synchronizing'
  | 'ready'
  | 'backoff'
  | 'update-required'
  | 'stopped'

export interface StationFleetPeerStatus extends StationFleetTargetIdentity {
  readonly phase: StationFleetPhase
  readonly updatedAt: string
  readonly nextRetryAt?: string
  readonly protocol?: StationProtocolObservation
  /** What the Remote said of itself when it was last up to date. */
  readonly remoteStatus?: StatusResponse
  readonly lastFailure?: StationFleetPeerUnavailable
  /** Since an attempt to reach it has failed, until the next success. A line that was cut is no such thing yet. */
  readonly away?: { readonly since: string; readonly failure: StationFleetPeerUnavailable }
}

export type StationFleetResult =
  | { readonly ok: true; readonly remoteStatus: StatusResponse; readonly status: StationFleetPeerStatus }
  | {
      readonly ok: false
      readonly error: StationFleetPeerUnavailable
      readonly status?: StationFleetPeerStatus
    }

/** What is new: nothing but work, or anything. */
export type News = 'work' | 'all'

export interface FleetWorkerOptions {
  readonly connect: (
    target: StationFleetTargetIdentity,
    onRemoteReport: OnRemoteReport,
  ) => Promise<StationPeerSession>
  readonly synchronize: (
    target: StationFleetTargetIdentity,
    session: StationPeerSession,
    news: News,
    /** What the Remote said of itself in this session. */
    known: StatusResponse | undefined,
  ) => Promise<StatusResponse>
  readonly onRemoteReport: OnRemoteReport
  /** The Remote can be worked with from now on, until the answer is called. */
  readonly onLive: (target: StationFleetTargetIdentity, session: StationPeerSession) => () => void
  readonly onStatus?: () => void
  /** After so long without a word the Remote is asked for one. */
  readonly quietMs?: number
}

/** Keeps one Remote connected and up to date, for as long as it is enrolled. */
export class FleetWorker {
  readonly target: StationFleetTargetIdentity
  status: StationFleetPeerStatus
  readonly #options: FleetWorkerOptions
  readonly #waiters = new Set<(result: StationFleetResult) => void>()
  #news: News | undefined
  #wakeUp = Promise.withResolvers<void>()
  #pause = new AbortController()
  #session: StationPeerSession | undefined
  #isStopped = false
  #failures = 0
  #away: StationFleetPeerStatus['away']

  constructor(target: StationFleetTargetIdentity, options: FleetWorkerOptions) {
    this.target = target
    this.#options = options
    this.status = { ...target, phase: 'connecting', updatedAt: now() }
    void this.#work()
  }

  wake(news: News): void {
    if (this.#news !== 'all') this.#news = news
    this.#wakeUp.resolve()
  }

  /** For a machine whose ssh address has changed. */
  reconnect(): void {
    this.#failures = 0
    void this.#session?.close()
    this.#hurry()
  }

  /** The outcome of the next attempt to bring the Remote up to date. */
  async synchronized(timeoutMs: number): Promise<StationFleetResult> {
    const { promise, resolve } = Promise.withResolvers<StationFleetResult>()
    this.#waiters.add(resolve)
    if (this.status.phase !== 'connecting' && this.status.phase !== 'synchronizing') this.#hurry()
    const timer = setTimeout(() => {
      const message = 'Station did not complete reconciliation before the bounded deadline'
      // The last attempt may know it better.
      const error = this.#away?.failure ?? this.#unavailable('deadline', message)
      resolve({ ok: false, error, status: this.status })
    }, timeoutMs)
    try {
      return await promise
    } finally {
      clearTimeout(timer)
      this.#waiters.delete(resolve)
    }
  }

  async stop(message: string): Promise<void> {
    this.#isStopped = true
    this.#tell('stopped', { lastFailure: this.#unavailable('stopped', message) })
    this.#answer({ ok: false, error: this.status.lastFailure!, status: this.status })
    this.#hurry()
    await this.#session?.close()
  }

  /** Somebody wants the next attempt now. */
  #hurry(): void {
    this.wake('all')
    this.#pause.abort()
  }

  async #work(): Promise<void> {
    while (!this.#isStopped) {
      this.#tell('connecting')
      this.#news = undefined
      this.#wakeUp = Promise.withResolvers()
      const attempt = { synchronizedAt: undefined as number | undefined }
      try {
        await this.#attempt(attempt)
      } catch (error) {
        if (this.#isStopped) return
        const { synchronizedAt = Infinity } = attempt
        if (performance.now() - synchronizedAt >= STABLE_SESSION_MS) this.#failures = 0
        await this.#rest(error, attempt.synchronizedAt !== undefined)
      }
    }
  }

  async #attempt(attempt: { synchronizedAt: number | undefined }): Promise<void> {
    const { connect, synchronize, onRemoteReport, onLive, quietMs = QUIET_MS } = this.#options
    let quiet: NodeJS.Timeout | undefined
    const session = await connect(this.target, (report) => {
      quiet?.refresh()
      return onRemoteReport(report)
    })
    quiet = setTimeout(() => this.wake('work'), quietMs).unref()
    this.#session = session
    let end: Error | undefined
    void session.closed.then((reason) => {
      end = reason
      this.#wakeUp.resolve()
    })
    let retire: (() => void) | undefined
    let remoteStatus: StatusResponse | undefined
    try {
      for (let news: News = 'all'; !this.#isStopped;) {
        if (news === 'all') this.#tell('synchronizing', { protocol: observationOf(session.protocol) })
        remoteStatus = await synchronize(this.target, session, news, remoteStatus)
        retire ??= onLive(this.target, session)
        attempt.synchronizedAt ??= performance.now()
        this.#away = undefined
        if (news === 'all') this.#tell('ready', { remoteStatus })
        this.#answer({ ok: true, remoteStatus, status: this.status })
        quiet.refresh()
        await this.#wakeUp.promise
        if (end) throw end
        news = this.#news ?? 'all'
        this.#news = undefined
        this.#wakeUp = Promise.withResolvers()
      }
    } finally {
      clearTimeout(quiet)
      retire?.()
      this.#session = undefined
      await session.close()
    }
  }

  /**
   * Until it is time for another attempt, or somebody wants one. In a busy factory something changes all the time, which
   * brings no machine back: so a change has to wait, too.
   */
  async #rest(error: unknown, wasReached: boolean): Promise<void> {
    const delay = isRetryable(error) ? this.#nextDelay() : undefined
    if (delay === undefined) this.#failures = 0
    const failure = this.#classify(error)
    if (!wasReached) this.#away = { since: this.#away?.since ?? now(), failure }
    const observation = failure.reason === 'update-required' && updateRequired(error)
    this.#pause = new AbortController()
    // The end of a session is nothing new.
    if (this.#news === undefined) this.#wakeUp = Promise.withResolvers()
    this.#tell(failure.reason === 'update-required' ? 'update-required' : 'backoff', {
      lastFailure: failure,
      ...(observation && { protocol: observation }),
      ...(delay !== undefined && { nextRetryAt: new Date(Date.now() + delay).toISOString() }),
    })
    this.#answer({ ok: false, error: failure, status: this.status })
    const { signal } = this.#pause
    await sleep(delay ?? RECONNECT_MAX_MS, undefined, { signal, ref: false }).catch(() => {})
    if (delay === undefined) await this.#wakeUp.promise
  }

  #nextDelay(): number {
    const base = Math.min(RECONNECT_MAX_MS, RECONNECT_MIN_MS * 2 ** Math.min(this.#failures++, 16))
    return Math.min(
      RECONNECT_MAX_MS,
      Math.max(RECONNECT_MIN_MS, Math.round(base * (0.8 + 0.4 * Math.random()))),
    )
  }

  #classify(error: unknown): StationFleetPeerUnavailable {
    if (error instanceof StationPeerRouteResolutionError) {
      return this.#unavailable('route-unavailable', error.message, error)
    }
    if (error instanceof StationPeerExchangeError && error.reason === 'protocol-incompatible') {
      const message = 'Remote is running locally — Station protocol update required'
      return this.#unavailable('update-required', message, error)
    }
    if (hasOtherInstallation(error)) {
      const message = 'it was set up anew, and is not what worked for this Ruvoded Center before'
      return this.#unavailable('set-up-anew', message)
    }
    const { local, peer } = this.status.protocol ?? {}
    if (local && peer && local.appVersion !== peer.appVersion && isMisunderstanding(error)) {
      const message = `it runs Orlend ${peer.appVersion} and this machine ${local.appVersion}, which do not understand each other: update the older one`
      return this.#unavailable('synchronization-failed', message)
    }
    if (error instanceof StationPeerExchangeError || error instanceof StationPeerSessionClosedError) {
      return this.#unavailable('connection-failed', 'persistent Station session is unavailable', error)
    }
    return this.#unavailable('synchronization-failed', 'Station synchronization failed', error)
  }

  #unavailable(reason: StationFleetPeerUnavailable['reason'], message: string, cause?: unknown) {
    return new StationFleetPeerUnavailable({ ...this.target, reason, message, cause })
  }

  /** What was learned of the Remote stays, the last failure does not. */
  #tell(phase: StationFleetPhase, news: Partial<StationFleetPeerStatus> = {}): void {
    const { protocol, remoteStatus } = this.status
    const known = { ...(protocol && { protocol }), ...(remoteStatus && { remoteStatus }) }
    const away = this.#away && { away: this.#away }
    this.status = { ...this.target, phase, updatedAt: now(), ...known, ...away, ...news }
    this.#options.onStatus?.()
  }

  #answer(result: StationFleetResult): void {
    for (const resolve of this.#waiters) resolve(result)
    this.#waiters.clear()
  }
}

const now = () => new Date().toISOString()

const observationOf = (binding: StationProtocolBinding): StationProtocolObservation =>
  binding.compatibility === 'legacy-v2'
    ? { compatibility: 'compatible', negotiatedProtocol: 2, legacy: true, local: binding.local }
    : { ...binding, legacy: false }

const hasOtherInstallation = (error: unknown): boolean =>
  error instanceof StationPeerExchangeError &&
  error.cause instanceof StationPeerSessionProtocolError &&
  error.cause.reason === 'other-installation'

/** One of the two stations was sent something that it does not know. */
const isMisunderstanding = (error: unknown): boolean =>
  (error instanceof StationPeerRejectedError && error.code === 'request_rejected') ||
  (error instanceof StationPeerSessionClosedError && error.message === NOT_AS_AGREED)

function updateRequired(error: unknown): StationProtocolObservation | undefined {
  if (!(error instanceof StationPeerExchangeError) || !error.peerProtocol) return undefined
  return { compatibility: 'update-required', local: error.localProtocol, peer: error.peerProtocol }
}
