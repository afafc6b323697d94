import { within } from '../base/deadlines.ts'
import { Permits } from '../base/permits.ts'

const PER_ENDPOINT = 2
const IN_ALL = 6
/** A machine that has not answered by then may be gone. The way to all others must not wait for it. */
const ANSWERS_WITHIN_MS = 1000

/** How many connections may be dialled at once: a server refuses those who knock too often. */
export class DialPermits {
  readonly #all = new Permits(IN_ALL)
  readonly #endpoints = new Map<string, Permits>()

  /** An operation's time begins when it has its permit. */
  hold<T>(endpoint: string, work: () => Promise<T>): Promise<T> {
    let permits = this.#endpoints.get(endpoint)
    if (!permits) this.#endpoints.set(endpoint, (permits = new Permits(PER_ENDPOINT)))
    return permits.hold(async () => {
      const { outcome } = await this.#all.hold(async () => {
        const outcome = work()
        await within(outcome, ANSWERS_WITHIN_MS)
        return { outcome }
      })
      return outcome
    })
  }
}
