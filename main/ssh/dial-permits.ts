import { Permits } from '../base/permits.ts'

const PER_ENDPOINT = 2
const IN_ALL = 6

/** How many connections may be dialled at once: a server refuses those who knock too often. */
export class DialPermits {
  readonly #all = new Permits(IN_ALL)
  readonly #endpoints = new Map<string, Permits>()

  /** An operation's time begins when it has its permit. */
  hold<T>(endpoint: string, work: () => Promise<T>): Promise<T> {
    let permits = this.#endpoints.get(endpoint)
    if (!permits) this.#endpoints.set(endpoint, (permits = new Permits(PER_ENDPOINT)))
    return permits.hold(() => this.#all.hold(work))
  }
}
