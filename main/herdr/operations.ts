import { awaitHerdrPromiseFixedPoint } from './receipts.ts'

/** What was begun and has not settled yet. */
export class Operations {
  readonly #running = new Set<Promise<unknown>>()

  track<Answer>(operation: Promise<Answer>): Promise<Answer> {
    const settled = () => this.#running.delete(operation)
    this.#running.add(operation)
    operation.then(settled, settled)
    return operation
  }

  /** Answers how many are left when the time is over. */
  async settle(timeoutMs: number): Promise<number> {
    await awaitHerdrPromiseFixedPoint(() => Array.from(this.#running), timeoutMs)
    return this.#running.size
  }
}
