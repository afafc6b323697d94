import type { TerminalEvent } from '../../shared/ipc/records/terminal.ts'

export type TerminalEventListener = (event: TerminalEvent) => void

/** Those who follow the sessions. One that throws is logged; neither the others nor the session suffer from it. */
export class Subscriptions {
  readonly #listeners = new Set<TerminalEventListener>()

  add(listener: TerminalEventListener): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  publish(event: TerminalEvent): void {
    for (const listener of this.#listeners) {
      try {
        listener(event)
      } catch (error) {
        console.error(`[term] ${event.type} listener failed for ${event.bindingId}@${event.epoch}:`, error)
      }
    }
  }
}
