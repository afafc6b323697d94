import type { Unsubscribe } from './leases.ts'

export type Listener<Event> = (event: Event) => void

export const nothingToUnsubscribe: Unsubscribe = () => {}

/** Those who want to hear of one kind of event. One that throws does not keep the others from hearing it. */
export class Listeners<Event> {
  readonly #listeners = new Set<Listener<Event>>()

  add(listener: Listener<Event>): Unsubscribe {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  emit(event: Event): void {
    for (const listener of Array.from(this.#listeners)) tell(listener, event)
  }

  clear(): void {
    this.#listeners.clear()
  }
}

export function tell<Event>(listener: Listener<Event>, event: Event): void {
  try {
    listener(event)
  } catch {
    // Whoever listens answers for itself.
  }
}
