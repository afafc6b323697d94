import type { SeatNow, SeatState, SeatStateEvent } from '../../shared/ipc/records/terminal.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import { Subscribers } from '../base/subscribers.ts'

/** What the agents of other machines do, as their machines tell it. */
class FarSeats {
  readonly #machines = new Map<InstallationId, Map<string, SeatStateEvent>>()
  /** As the machine told them last, while it is in reach. Older ones tell nothing. */
  readonly #told = new Map<InstallationId, readonly SeatNow[]>()
  readonly #subscribers = new Subscribers<SeatStateEvent>('[far-seats] event listener failed:')

  /**
   * A machine tells of all its seats at once, and only when something has changed: one that it leaves out does not run.
   * Only seats placed there count.
   */
  hear(machine: InstallationId, placed: ReadonlySet<string>, seats = this.#told.get(machine)): void {
    if (!seats) return
    this.#told.set(machine, seats)
    const known = this.#seatsOf(machine)
    for (const bindingId of known.keys()) if (!placed.has(bindingId)) known.delete(bindingId)
    const told = new Map(seats.map((seat) => [seat.bindingId, seat]))
    for (const bindingId of placed) {
      const last = known.get(bindingId) ?? { bindingId, epoch: '', harness: '', confidence: 'high' }
      this.#tell(known, told.get(bindingId) ?? { ...last, state: 'gone', reason: 'not_running' })
    }
  }

  /** What a seat on a machine does; nothing when the machine does not tell. */
  stateOf(machine: InstallationId, bindingId: string): SeatState | undefined {
    return (
      this.#machines.get(machine)?.get(bindingId)?.state ?? (this.#told.has(machine) ? 'gone' : undefined)
    )
  }

  /** The state of its agents is unknown until the machine is in reach again. */
  lose(machine: InstallationId): void {
    this.#told.delete(machine)
    const known = this.#seatsOf(machine)
    for (const seat of known.values()) {
      if (seat.state === 'gone') continue
      this.#tell(known, { ...seat, state: 'unknown', reason: 'out_of_reach', confidence: 'low' })
    }
  }

  latest(): readonly SeatStateEvent[] {
    return [...this.#machines.values()].flatMap((seats) => [...seats.values()])
  }

  subscribe(listener: (event: SeatStateEvent) => void): () => void {
    return this.#subscribers.add(listener)
  }

  #seatsOf(machine: InstallationId): Map<string, SeatStateEvent> {
    const known = this.#machines.get(machine) ?? new Map<string, SeatStateEvent>()
    this.#machines.set(machine, known)
    return known
  }

  /** By the clock of this machine, since others may go wrong. It may be set back, but no event comes before the last. */
  #tell(known: Map<string, SeatStateEvent>, seat: SeatNow): void {
    const last = known.get(seat.bindingId)
    if (last?.epoch === seat.epoch && last.state === seat.state && last.reason === seat.reason) return
    const event = { ...seat, at: Math.max(Date.now(), last?.at ?? 0) }
    known.set(seat.bindingId, event)
    this.#subscribers.tell(event)
  }
}

export const farSeats = new FarSeats()
