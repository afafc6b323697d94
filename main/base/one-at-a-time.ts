import { Permits } from './permits.ts'

/** Work on one thing waits for earlier work on the same thing. */
export class OneAtATime {
  readonly #turns = new Map<string, Permits>()

  run<T>(name: string, work: () => Promise<T>): Promise<T> {
    let turn = this.#turns.get(name)
    if (!turn) this.#turns.set(name, (turn = new Permits(1)))
    return turn.hold(work)
  }
}
