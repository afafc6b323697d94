import type { SeatNow } from '../../shared/ipc/records/terminal.ts'
import { seatStateRuntime } from './seat-state-runtime.ts'
import { seatTroubles } from './seat-troubles.ts'
import type { SeatTrouble } from './seat-troubles.ts'

// A machine tells its Ruvoded Center what its agents do, and of each that does not come up, why: as the reason of its state,
// where an older station takes any text.

const CANNOT_START = 'cannot_start '
const ENDS_AT_START = /^ends_at_start (\d+) /
const MOST_CHARS = 512

/** What the Ruvoded Center is told of the agents here. */
export const toldSeats = {
  list: (): readonly SeatNow[] => {
    const seats = new Map(seatStateRuntime.list().map((seat) => [seat.bindingId, seat]))
    for (const bindingId of seatTroubles.failing()) {
      const trouble = seatTroubles.of(bindingId)!
      if (trouble.kind === 'needs-operator') continue
      const reason =
        trouble.kind === 'cannot-start'
          ? CANNOT_START + trouble.why
          : `ends_at_start ${trouble.runs} ${trouble.lastLine}`
      const none = { bindingId, epoch: '', state: 'gone', confidence: 'high', harness: 'none' } as const
      const seat = seats.get(bindingId) ?? none
      seats.set(bindingId, { ...seat, reason: reason.slice(0, MOST_CHARS).toWellFormed() })
    }
    return [...seats.values()]
  },
  subscribe: (listener: () => void): (() => void) => seatTroubles.subscribe(listener),
}

/** What keeps the agent of another machine from its work. */
export function toldTrouble({ state, reason }: SeatNow): SeatTrouble | undefined {
  if (state === 'attention') return { kind: 'needs-operator', reason }
  if (reason.startsWith(CANNOT_START)) return { kind: 'cannot-start', why: reason.slice(CANNOT_START.length) }
  const [start, runs] = ENDS_AT_START.exec(reason) ?? []
  return start
    ? { kind: 'ends-at-start', runs: Number(runs), lastLine: reason.slice(start.length) }
    : undefined
}
