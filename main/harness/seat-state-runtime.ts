import type { SeatNow, SeatState, SeatStateEvent } from '../../shared/ipc/records/terminal.ts'
import type { ScreenSnapshot } from '../terminal/index.ts'
import { SeatStateMachine } from './seat/state-machine.ts'
import type { SeatSlotView, SeatStateMachineOptions } from './seat/state-machine.ts'
import { Subscribers } from '../base/subscribers.ts'
import { terminalObserverPlane } from '../terminal/index.ts'

/** The state of every managed seat, read from its screen. */
export class SeatStateRuntime {
  readonly machine: SeatStateMachine
  readonly #harnesses = new Map<string, string>()
  readonly #subscribers = new Subscribers<SeatStateEvent>('[seat-state] event listener failed:')
  #stop: (() => void) | undefined

  constructor({ now, onEvent }: SeatStateMachineOptions = {}) {
    this.machine = new SeatStateMachine({
      now,
      onEvent: (event) => {
        onEvent?.(event)
        this.#subscribers.tell(event)
      },
    })
  }

  start(): void {
    this.#stop ??= terminalObserverPlane.subscribeAll((snapshot) => this.onSnapshot(snapshot))
  }

  stop(): void {
    this.#stop?.()
    this.#stop = undefined
    this.machine.dispose()
    this.#harnesses.clear()
    this.#subscribers.clear()
  }

  bindHarness(bindingId: string, harness: string, epoch: string): void {
    this.#harnesses.set(bindingId, harness)
    this.machine.bind(bindingId, { harness, epoch })
  }

  unbind(bindingId: string, epoch?: string, reason = 'generation_unbound'): void {
    const slot = this.machine.getSlot(bindingId)
    if (!slot || (epoch !== undefined && epoch !== slot.epoch)) return
    this.#harnesses.delete(bindingId)
    this.machine.unbind(bindingId, { epoch, reason })
  }

  /**
   * What stands in the field for prompts, mostly an empty text. Nothing while the agent works or something else covers it. Whoever asks is
   * about to type: a dialog that has just opened must not be missed.
   */
  fieldOf(bindingId: string): SeatSlotView['field'] {
    terminalObserverPlane.get(bindingId)?.flushSnapshot()
    return this.machine.getSlot(bindingId)?.field
  }

  /** A state that was forced ends: what stands on the screen counts again. */
  lookAgain(bindingId: string): void {
    const snapshot = terminalObserverPlane.snapshot(bindingId)
    if (snapshot) this.onSnapshot(snapshot)
  }

  getState(bindingId: string): SeatState | undefined {
    return this.machine.getState(bindingId)
  }

  list(): readonly SeatNow[] {
    return this.machine.list()
  }

  subscribe(listener: (event: SeatStateEvent) => void): () => void {
    return this.#subscribers.add(listener)
  }

  /** Plain terminals have no harness and no state. */
  onSnapshot(snapshot: ScreenSnapshot): void {
    const { bindingId } = snapshot
    const harness = this.#harnesses.get(bindingId) ?? this.machine.getSlot(bindingId)?.harness
    if (harness !== undefined) this.machine.feed(snapshot, { harness })
  }
}

export const seatStateRuntime = new SeatStateRuntime()
