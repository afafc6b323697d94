import type { SeatNow, SeatStateEvent } from '../../shared/ipc/records/terminal.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import { Subscribers } from '../base/subscribers.ts'

/** What the agents of other machines do, as their machines tell it. */
class FarSeats {
  readonly #machines = new Map<InstallationId, Map<string, SeatStateEvent>>()
  readonly #subscribers = new Subscribers<SeatStateEvent>('[far-seats] event listener failed:')

  /** A machine tells of all its seats at once: one that it leaves out has ended. Only seats placed there count. */
  hear(machine: InstallationId, placed: ReadonlySet<string>, seats: readonly SeatNow[]): void {
    const known = this.#seatsOf(machine)
    for (const bindingId of known.keys()) if (!placed.has(bindingId)) known.delete(bindingId)
    const told = new Map(seats.map((seat) => [seat.bindingId, seat]))
    for (const bindingId of placed) {
      const last = known.get(bindingId)
      const seat = told.get(bindingId) ?? (last && { ...last, state: 'gone', reason: 'not_running' })
      if (seat) this.#tell(known, seat)
    }
  }

  /** The state of its agents is unknown until the machine is in reach again. */
  lose(machine: InstallationId): void {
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
