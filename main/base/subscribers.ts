/** Called in the order in which they came. One that throws is logged, and the next still hears of the event. */
export class Subscribers<Event> {
  readonly #complaint: (event: Event) => string
  readonly #listeners = new Set<(event: Event) => void>()

  constructor(complaint: string | ((event: Event) => string)) {
    this.#complaint = typeof complaint === 'string' ? () => complaint : complaint
  }

  get size(): number {
    return this.#listeners.size
  }

  add(listener: (event: Event) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** A listener that is added meanwhile gets only the next event. */
  tell(event: Event): void {
    for (const listener of Array.from(this.#listeners)) {
      if (this.#listeners.has(listener)) this.tellLate(listener, event)
    }
  }

  /** For one who comes when the event has been. */
  tellLate(listener: (event: Event) => void, event: Event): void {
    try {
      listener(event)
    } catch (error) {
      console.error(this.#complaint(event), error)
    }
  }

  clear(): void {
    this.#listeners.clear()
  }
}
