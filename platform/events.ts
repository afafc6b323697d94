import type { EventEmitter } from 'node:events'

export type Emits<Events extends Record<keyof Events, unknown[]>> = Pick<
  EventEmitter<Events>,
  'on' | 'once' | 'off' | 'removeListener'
>

/** What a listener may call off, as long as it does so before it returns. */
export interface Cancellable {
  preventDefault(): void
  readonly defaultPrevented: boolean
}

export class CancellableEvent implements Cancellable {
  defaultPrevented = false

  preventDefault(): void {
    this.defaultPrevented = true
  }
}
