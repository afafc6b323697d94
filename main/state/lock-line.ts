import { Context, Effect } from 'effect'
import { STATE_BUSY_TIMEOUT_MS } from './connection.ts'

const POLL_MS = 20

/** How long a transaction waits until another program lets go of the database. */
export const LockPatience = Context.Reference<number>('@orlend/LockPatience', {
  defaultValue: () => STATE_BUSY_TIMEOUT_MS,
})

interface Place {
  readonly end: number
  /** False when it has to stay. */
  readonly tryAgain: (isLast: boolean) => boolean
}

/** Those who cannot write since another program does. They keep their order, and everybody else goes on. */
export class LockLine {
  readonly #places = new Set<Place>()

  get isEmpty(): boolean {
    return this.#places.size === 0
  }

  /** `attempt` answers nothing when it has to be repeated. The last time it has to answer. */
  wait<A, E>(attempt: (isLast: boolean) => Effect.Effect<A, E> | undefined): Effect.Effect<A, E> {
    return Effect.flatMap(LockPatience, (patience) =>
      Effect.callback<A, E>((resume) => {
        const place: Place = {
          end: performance.now() + patience,
          tryAgain: (isLast) => {
            const result = attempt(isLast)
            if (result) resume(result)
            return result !== undefined
          },
        }
        if (this.isEmpty) setTimeout(() => this.#serve(), POLL_MS)
        this.#places.add(place)
        return Effect.sync(() => this.#places.delete(place))
      }),
    )
  }

  #serve(): void {
    let isLocked = false
    for (const place of this.#places) {
      const isLast = performance.now() >= place.end
      if (isLocked && !isLast) continue
      if (place.tryAgain(isLast)) this.#places.delete(place)
      else isLocked = true
    }
    if (!this.isEmpty) setTimeout(() => this.#serve(), POLL_MS)
  }
}
