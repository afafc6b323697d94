/*
 * Keeps account of the browser operations under way, so that a quit can shut the door and then
 * wait for them. Work enters through `run`, which refuses once closed, or through `retain`, which
 * does not. `close` moves what is active into the awaited set, and later retained work joins it
 * there. `drain` empties that set in rounds under one deadline, and is meant to follow `close`,
 * since nothing is awaited before it.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { allSettledBefore } from '../../base/deadlines.ts'
import { BROWSER_UI_SHUTDOWN_DRAIN_TIMEOUT_MS } from '../limits.ts'
import type { BrowserResult, BrowserUiDrainReceipt, BrowserUiShutdownPrecommit } from '../types.ts'
import { refuse } from './failure.ts'

export type UiOperation =
  | 'open'
  | 'goto'
  | 'eval'
  | 'screenshot'
  | 'stop'
  | 'profiles-read'
  | 'profile-wipe'
  | 'surface-config'
  | 'view-destroy'
  | 'page-resolve'
  | 'profile-wipe-confirmation'

interface Retained {
  readonly kind: UiOperation
  readonly promise: Promise<unknown>
}

/** Lets operations in until a quit begins, which then waits for those that are under way. */
export class UiAdmission {
  readonly #active = new Set<Retained>()
  /** Of which the quit has yet to hear. */
  readonly #awaited = new Set<Retained>()
  /**
   * Undefined while operations are let in. Once set it is not cleared.
   */
  #closed: Pick<BrowserUiShutdownPrecommit, 'epoch' | 'closedAt'> | undefined

  get isOpen(): boolean {
    return this.#closed === undefined
  }

  run<Data>(kind: UiOperation, operation: () => Promise<BrowserResult<Data>>): Promise<BrowserResult<Data>> {
    return this.isOpen ? this.retain(kind, operation) : Promise.resolve(shuttingDown())
  }

  /** For what has to come to its end also after the quit has begun. */
  retain<Value>(kind: UiOperation, operation: () => Promise<Value>): Promise<Value> {
    // `Promise.try` turns a synchronous throw into a rejection, so even an operation that fails at
    // once is recorded and forgotten like the others.
    const promise = Promise.try(operation)
    const retained = { kind, promise }
    this.#active.add(retained)
    if (!this.isOpen) this.#awaited.add(retained)
    const forget = () => void this.#active.delete(retained)
    // Handling both outcomes keeps this side chain from rejecting unhandled. The caller still sees
    // the failure through `promise` itself.
    promise.then(forget, forget)
    return promise
  }

  /** For good. */
  close(now: number): BrowserUiShutdownPrecommit {
    // A second call keeps the first epoch and time, and only reports the kinds that are active by
    // now.
    if (this.#closed === undefined) {
      this.#closed = { epoch: 1, closedAt: now }
      for (const operation of this.#active) this.#awaited.add(operation)
    }
    return Object.freeze({ ...this.#closed, activeOperations: this.#activeKinds() })
  }

  /** Waits for everything that was let in, and for what that still begins. */
  async drain(endSessions: () => number): Promise<Omit<BrowserUiDrainReceipt, 'teardownWitnessFailures'>> {
    const deadline = performance.now() + BROWSER_UI_SHUTDOWN_DRAIN_TIMEOUT_MS
    const operations: UiOperation[] = []
    let [sessionsDestroyed, rounds, settled, fulfilled] = [endSessions(), 0, 0, 0]
    let timedOut = false
    for (;;) {
      // An operation that has just settled may have callbacks that retain more work. One turn of
      // the event loop lets them run before the set is taken to be empty.
      if (this.#awaited.size === 0) await nextTurn()
      // Asked again in each round, because an operation let in earlier may have opened a session
      // since. Say an `open` settles in round one: its session is ended here, the view's
      // `view-destroy` is retained, and round two waits for that.
      sessionsDestroyed += endSessions()
      const round = [...this.#awaited]
      if (round.length === 0) break
      rounds += 1
      operations.push(...round.map(({ kind }) => kind))
      const ends = await allSettledBefore(
        round.map(({ promise }) => promise),
        deadline,
      )
      // No ends means that the deadline passed. The kinds of that round stay in `operations` but
      // are not counted in `settled`, so the two can differ.
      timedOut = ends === undefined
      if (ends === undefined) break
      fulfilled += ends.filter(({ status }) => status === 'fulfilled').length
      settled += round.length
      for (const operation of round) this.#awaited.delete(operation)
    }
    const activeOperations = this.#activeKinds()
    return {
      epoch: this.#closed?.epoch ?? 0,
      clean: !timedOut && activeOperations.length === 0,
      operations,
      settled,
      fulfilled,
      rejected: settled - fulfilled,
      rounds,
      timedOut,
      activeOperations,
      sessionsDestroyed,
    }
  }

  #activeKinds(): readonly UiOperation[] {
    return [...this.#active].map(({ kind }) => kind)
  }
}

export const shuttingDown = () => refuse('cancelled', 'browser runtime is shutting down')
