import type { BrowserStopReceipt } from '../../../shared/ipc/records/browser.ts'
import type { BrowserAuthorizationSnapshot } from '../types.ts'
import { BrowserOperationFailure, noSession } from './failure.ts'
import type { LiveSessions } from './live-sessions.ts'
import { authorizationOf } from './session.ts'
import { type ViewWitness, whenViewsAreGone } from './view-teardowns.ts'

const MAX_STOP_RECEIPTS = 1024

interface Stop {
  readonly snapshot: BrowserAuthorizationSnapshot
  readonly witness: ViewWitness
  /** Settles with the page; rejects when it does not end in time. */
  end: Promise<void>
  state: 'ending' | 'gone' | 'stuck'
}

/** Ends pages for good, and remembers those that ended, so that whoever asks again hears the same. */
export class Stops {
  readonly #sessions: LiveSessions
  /** By session id, the newest last. */
  readonly #stops = new Map<string, Stop>()

  constructor(sessions: LiveSessions) {
    this.#sessions = sessions
  }

  has(sessionId: string): boolean {
    return this.#stops.has(sessionId)
  }

  async stop(owner: string, sessionId: string): Promise<BrowserStopReceipt> {
    const known = this.#stops.get(sessionId)
    const stop = known ?? this.#begin(owner, sessionId)
    if (stop.snapshot.owner !== owner) throw noSession(sessionId)
    if (stop.state === 'stuck') this.#wait(stop)
    await stop.end
    const { ref, profile } = stop.snapshot
    return Object.freeze({ sessionId, ref, profile, stopped: true, alreadyStopped: known !== undefined })
  }

  /** What the page was when it was stopped. */
  snapshot(owner: string, sessionId: string): BrowserAuthorizationSnapshot {
    const stop = this.#stops.get(sessionId)
    if (stop?.snapshot.owner !== owner) {
      throw new BrowserOperationFailure('not_found', `no stopped session for ${sessionId}`)
    }
    return stop.snapshot
  }

  /** Pages of a profile that may still be there. */
  lingering(profile: string): readonly ViewWitness[] {
    return [...this.#stops.values()]
      .filter(({ snapshot, state }) => snapshot.profile === profile && state !== 'gone')
      .map(({ witness }) => witness)
  }

  #begin(owner: string, sessionId: string): Stop {
    const session = this.#sessions.get(owner, sessionId)
    const snapshot = authorizationOf(session)
    const witness = this.#sessions.destroy(session)
    const stop: Stop = { snapshot, witness, end: Promise.resolve(), state: 'stuck' }
    this.#stops.set(sessionId, stop)
    const [oldest] = this.#stops.keys()
    if (this.#stops.size > MAX_STOP_RECEIPTS) this.#stops.delete(oldest!)
    return stop
  }

  #wait(stop: Stop): void {
    stop.state = 'ending'
    stop.end = whenViewsAreGone([stop.witness])
    stop.end.then(
      () => (stop.state = 'gone'),
      () => (stop.state = 'stuck'),
    )
  }
}
