/*
 * Keeps in a flag whether preventDefault was called on the event.
 */
import type { Cancellable } from './types.ts'

export class CancellableEvent implements Cancellable {
  defaultPrevented = false

  preventDefault(): void {
    this.defaultPrevented = true
  }
}
