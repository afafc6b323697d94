import { SERVICE_FAILED, UNSENT_TEXT } from '../../shared/harness/idle-reasons.ts'
import type { SeatNow } from '../../shared/ipc/records/terminal.ts'

const FIRST_WAIT_MS = 30_000
const LONGEST_WAIT_MS = 15 * 60_000
/** Two failures with more between them have nothing to do with each other. Grok tries for twenty minutes before it gives up. */
const IN_A_ROW_MS = 30 * 60_000
/** An agent that works for so long has its service back. Some tools try for three minutes before they give up. */
const TRY_MS = 4 * 60_000

interface Failure {
  /** How many there were in a row. */
  readonly count: number
  /** When the agent is told its task again, or was. */
  readonly tryAt: number
  timer?: NodeJS.Timeout
  isDue?: boolean
  /** When the agent began its next turn. */
  turnAt?: number
  /** That turn has ended as it should. */
  isOver?: boolean
}

/** Agents whose last turn has ended because the service of their model failed, and when each is tried again. */
export class ServiceFailures {
  readonly #failures = new Map<string, Failure>()
  readonly #onDue: () => void

  constructor(onDue: () => void) {
    this.#onDue = onDue
  }

  hear({ bindingId, state, reason }: Pick<SeatNow, 'bindingId' | 'state' | 'reason'>): void {
    // Text in the field covers the failure.
    if (reason === UNSENT_TEXT) return
    const last = this.#failures.get(bindingId)
    if (state === 'idle' && reason === SERVICE_FAILED) {
      // It is a new one only after another turn.
      if (!last || last.turnAt !== undefined) this.#add(bindingId, last)
    } else if (state === 'idle') {
      // The line that tells of the failure may still come.
      if (last?.turnAt !== undefined) last.isOver = true
    } else if (last && state !== 'unknown') {
      this.#stopWaiting(last)
      last.turnAt ??= Date.now()
      // The next run of a program hears of its task in any case.
      if (last.isOver || state === 'gone') this.#failures.delete(bindingId)
    }
  }

  /** Whether the agent has waited long enough to be told its task again. */
  isDue(bindingId: string): boolean {
    return this.#failures.get(bindingId)?.isDue === true
  }

  /** The agent was told something. The turn that follows may be too short to be seen. */
  tried(bindingId: string): void {
    const failure = this.#failures.get(bindingId)
    if (failure && failure.turnAt === undefined) this.#wait(failure)
  }

  /** When the agent is tried again, or was a moment ago. Nothing for an agent that has its service. */
  tryAtOf(bindingId: string): number | undefined {
    const failure = this.#failures.get(bindingId)
    if (!failure || failure.isOver) return undefined
    const { turnAt, tryAt } = failure
    return turnAt === undefined || Date.now() - turnAt < TRY_MS ? tryAt : undefined
  }

  #add(bindingId: string, last: Failure | undefined): void {
    const isNext = last !== undefined && Date.now() - last.turnAt! < IN_A_ROW_MS
    const count = isNext ? last.count + 1 : 1
    const failure = { count, tryAt: Date.now() + waitAfter(count) }
    this.#failures.set(bindingId, failure)
    this.#wait(failure)
  }

  #wait(failure: Failure): void {
    this.#stopWaiting(failure)
    const end = () => {
      failure.isDue = true
      this.#onDue()
    }
    failure.timer = setTimeout(end, waitAfter(failure.count)).unref()
  }

  #stopWaiting(failure: Failure): void {
    clearTimeout(failure.timer)
    failure.isDue = false
  }
}

const waitAfter = (failures: number): number => Math.min(FIRST_WAIT_MS * 2 ** (failures - 1), LONGEST_WAIT_MS)
