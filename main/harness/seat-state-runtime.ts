import type { SeatNow, SeatState, SeatStateEvent } from '../../shared/ipc/records/terminal.ts'
import { terminalObserverPlane } from '../terminal/index.ts'
import type { ScreenSnapshot } from '../terminal/index.ts'
import { hookStateFromSnapshot } from './seat/hook-evidence.ts'
import { SeatStateMachine } from './seat/state-machine.ts'
import type { SeatStateMachineOptions } from './seat/state-machine.ts'
import { Subscribers } from '../base/subscribers.ts'

/** The state of every managed seat, read from its screen. */
export class SeatStateRuntime {
  readonly machine: SeatStateMachine
  readonly #harnesses = new Map<string, string>()
  readonly #subscribers = new Subscribers<SeatStateEvent>('[seat-state] event listener failed:')
  #stops: (() => void)[] = []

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
    if (this.#stops.length > 0) return
    // In this order: what title and progress say counts from the next look on.
    this.#stops = [
      terminalObserverPlane.subscribeAll((snapshot) => this.onSnapshot(snapshot)),
      attachOscHookFeed(this.machine),
    ]
  }

  stop(): void {
    for (const stop of this.#stops.splice(0)) stop()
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

  /** Whoever asks is about to type: a dialog that has just opened must not be missed. */
  isSeatIdle(bindingId: string): boolean {
    terminalObserverPlane.get(bindingId)?.flushSnapshot()
    return this.getState(bindingId) === 'idle'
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

function attachOscHookFeed(machine: SeatStateMachine): () => void {
  return terminalObserverPlane.subscribeAll((snapshot) => {
    const slot = machine.getSlot(snapshot.bindingId)
    const evidence = slot && hookStateFromSnapshot(snapshot, slot.harness)
    if (evidence) machine.setHookState(snapshot.bindingId, evidence)
  })
}

export const seatStateRuntime = new SeatStateRuntime()
