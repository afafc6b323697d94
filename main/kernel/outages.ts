import {
  FAILED_FOR_GOOD,
  FLAGGED,
  NO_MODEL,
  NO_PLAN,
  SERVICE_FAILED,
  SIGNED_OUT,
  UNSENT_TEXT,
} from '../../shared/harness/seat-reasons.ts'
import type { SeatNow } from '../../shared/ipc/records/terminal.ts'

const FIRST_WAIT_MS = 30_000
const LONGEST_WAIT_MS = 15 * 60_000
/** Two failures with more between them have nothing to do with each other. Grok tries for twenty minutes before it gives up. */
const IN_A_ROW_MS = 30 * 60_000
/** An agent that works for so long has its service back. Some tools try for three minutes before they give up. */
const TRY_MS = 4 * 60_000
/** What its tool says may then mean something that only its operator can mend: the words change with each version. */
const LONG_MS = 30 * 60_000
/** Its last turn has failed for one of these, which only the operator can mend. */
const REFUSED: readonly string[] = [SIGNED_OUT, FAILED_FOR_GOOD, NO_PLAN, NO_MODEL, FLAGGED]

interface Failure {
  /** How many there were in a row. */
  readonly count: number
  /** When the first of them was. */
  readonly since: number
  readonly isLong: boolean
  /** When the agent is told its task again. */
  tryAt: number
  timer?: NodeJS.Timeout
  /** The pause is over, whatever the clock says. */
  isDue?: boolean
  /** The agent was told its task since. */
  isTold?: boolean
  /** When the agent began its next turn. */
  turnAt?: number
  /** That turn has ended as it should. */
  isOver?: boolean
}

/** What an agent cannot go on without. */
export interface Outage {
  readonly of: 'service' | 'storage'
  /** When the agent is tried again; nothing during that. */
  readonly triesAt?: number
  /** It was tried for long, in vain. */
  readonly isLong: boolean
}

/**
 * Agents whose last turn has ended because the service of their model failed, or because nothing could be stored for them,
 * and when each is tried again.
 */
export class Outages {
  readonly #failures = new Map<string, Failure>()
  /** Whose last change was refused because it could not be stored. */
  readonly #unstored = new Set<string>()
  /** Whose last turn has failed for a reason that only the operator can mend. */
  readonly #refused = new Set<string>()
  readonly #onDue: () => void

  constructor(onDue: () => void) {
    this.#onDue = onDue
  }

  hear({ bindingId, state, reason }: Pick<SeatNow, 'bindingId' | 'state' | 'reason'>): void {
    // Text in the field covers the failure.
    if (reason === UNSENT_TEXT) return
    if (REFUSED.includes(reason)) this.#refused.add(bindingId)
    const last = this.#failures.get(bindingId)
    const wasRefused = state === 'idle' && this.#refused.delete(bindingId)
    if (wasRefused && reason !== SERVICE_FAILED) {
      // The operator has mended it. First he may tell the agent himself how to go on.
      this.#add(bindingId, undefined)
    } else if (state === 'idle' && (reason === SERVICE_FAILED || this.#unstored.has(bindingId))) {
      // It is a new one only after another turn.
      if (!last || last.turnAt !== undefined) this.#add(bindingId, last)
    } else if (state === 'idle') {
      // The line that tells of the failure may still come.
      if (last?.turnAt !== undefined && last.isTold) last.isOver = true
      else if (last?.turnAt !== undefined) {
        // It was a letter that it has answered, and its task still waits: not longer for each further letter.
        last.turnAt = undefined
        this.#wait(last, Math.max(0, Math.min(last.tryAt - Date.now(), FIRST_WAIT_MS)))
      }
    } else if (last && state !== 'unknown') {
      this.#stopWaiting(last)
      last.turnAt ??= Date.now()
      // The next run of a program hears of its task in any case.
      if (last.isOver || state === 'gone') this.#failures.delete(bindingId)
    }
    if (state === 'gone') {
      this.#unstored.delete(bindingId)
      this.#refused.delete(bindingId)
    }
  }

  /** An agent has asked for a change, and it could be stored or not. */
  markStored(bindingId: string, isStored: boolean): void {
    if (!isStored) this.#unstored.add(bindingId)
    else if (this.#unstored.delete(bindingId)) {
      clearTimeout(this.#failures.get(bindingId)?.timer)
      this.#failures.delete(bindingId)
    }
  }

  /** Whether the agent has waited long enough to be told its task again. Timers stand still while the machine sleeps. */
  isDue(bindingId: string): boolean {
    const failure = this.#failures.get(bindingId)
    if (!failure || failure.turnAt !== undefined) return false
    return failure.isDue === true || Date.now() >= failure.tryAt
  }

  /** The agent was told something. The turn that follows may be too short to be seen. */
  tried(bindingId: string): void {
    const failure = this.#failures.get(bindingId)
    if (!failure || failure.turnAt !== undefined) return
    failure.isTold = true
    this.#wait(failure)
  }

  /** What the agent waits for; nothing for one that can work. */
  of(bindingId: string): Outage | undefined {
    const failure = this.#failures.get(bindingId)
    if (!failure || failure.isOver) return undefined
    const { isLong, turnAt, tryAt } = failure
    const outage = { of: this.#unstored.has(bindingId) ? 'storage' : 'service', isLong } as const
    if (turnAt !== undefined) return Date.now() - turnAt < TRY_MS ? outage : undefined
    return tryAt > Date.now() ? { ...outage, triesAt: tryAt } : outage
  }

  #add(bindingId: string, last: Failure | undefined): void {
    const isNext = last !== undefined && Date.now() - last.turnAt! < IN_A_ROW_MS
    const { count, since } = isNext ? last : { count: 0, since: Date.now() }
    const failure = { count: count + 1, since, isLong: Date.now() - since >= LONG_MS, tryAt: 0 }
    this.#failures.set(bindingId, failure)
    this.#wait(failure)
  }

  #wait(failure: Failure, waitMs = waitAfter(failure.count)): void {
    this.#stopWaiting(failure)
    const end = () => {
      failure.isDue = true
      this.#onDue()
    }
    failure.tryAt = Date.now() + waitMs
    failure.timer = setTimeout(end, waitMs).unref()
  }

  #stopWaiting(failure: Failure): void {
    clearTimeout(failure.timer)
    failure.isDue = false
  }
}

const waitAfter = (failures: number): number => Math.min(FIRST_WAIT_MS * 2 ** (failures - 1), LONGEST_WAIT_MS)
