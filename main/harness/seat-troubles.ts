import { Subscribers } from '../base/subscribers.ts'
import { seatStateRuntime } from './seat-state-runtime.ts'

/** Why the agent in a seat does not get on by itself. */
export type SeatTrouble =
  /** `reason` is that of its state. */
  | { readonly kind: 'needs-operator'; readonly reason: string; readonly question?: string }
  /** So many runs in a row never came up. */
  | { readonly kind: 'ends-at-start'; readonly lastLine: string; readonly runs: number }
  | { readonly kind: 'cannot-start'; readonly why: string }

type Failure = Exclude<SeatTrouble, { kind: 'needs-operator' }>

/** What a seat needs its operator for, also between two runs of its program. */
class SeatTroubles {
  readonly #failures = new Map<string, Failure>()
  readonly #subscribers = new Subscribers<string>('[seat-troubles] listener failed:')

  constructor() {
    seatStateRuntime.subscribe(({ bindingId, state }) => {
      if (state === 'idle' || state === 'working') this.#failures.delete(bindingId)
      this.#subscribers.tell(bindingId)
    })
  }

  of(bindingId: string): SeatTrouble | undefined {
    const seat = seatStateRuntime.machine.getSlot(bindingId)
    if (seat?.state !== 'attention') return this.#failures.get(bindingId)
    const { reason, question } = seat
    return { kind: 'needs-operator', reason, ...(question && { question }) }
  }

  /** The seats whose program does not come up. */
  failing(): Iterable<string> {
    return this.#failures.keys()
  }

  endedAtStart(bindingId: string, lastLine: string): void {
    const last = this.#failures.get(bindingId)
    const runs = last?.kind === 'ends-at-start' ? last.runs + 1 : 1
    this.#set(bindingId, { kind: 'ends-at-start', lastLine, runs })
  }

  couldNotStart(bindingId: string, why: string): void {
    this.#set(bindingId, { kind: 'cannot-start', why })
  }

  forget(bindingId: string): void {
    if (this.#failures.delete(bindingId)) this.#subscribers.tell(bindingId)
  }

  /** The listener hears the binding of each seat whose trouble may have changed. */
  subscribe(listener: (bindingId: string) => void): () => void {
    return this.#subscribers.add(listener)
  }

  #set(bindingId: string, failure: Failure): void {
    this.#failures.set(bindingId, failure)
    this.#subscribers.tell(bindingId)
  }
}

export const seatTroubles = new SeatTroubles()
