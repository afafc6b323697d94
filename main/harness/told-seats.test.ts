/*
 * Sends the troubles of seats through the same encoding a station request goes through, and reads
 * them back with toldTrouble. Troubles and machine states live in modules that all tests share, so
 * seat "b" is cleared from both after each test.
 */
import { afterEach, expect, test } from 'vitest'
import { decoded } from '../../shared/work/strict-decoder.ts'
import { STATION_API_PROTOCOL, stationApiRequest } from '../station/protocol/api-records.ts'
import { seatStateRuntime } from './seat-state-runtime.ts'
import { seatTroubles } from './seat-troubles.ts'
import { toldSeats, toldTrouble } from './told-seats.ts'

/** As the seats arrive at a station, whatever its version. */
function arrived() {
  const batch = { records: [], acknowledge: [], hasMore: false }
  const ends = { senderInstallationId: 'studio', targetInstallationId: 'center' }
  const report = { protocol: STATION_API_PROTOCOL, op: 'report', ...ends, batch, seats: toldSeats.list() }
  const request = decoded(stationApiRequest, JSON.parse(JSON.stringify(report)))
  return request.op === 'report' ? request.seats! : []
}

afterEach(() => {
  seatTroubles.forget('b')
  seatStateRuntime.machine.unbind('b')
})

test.each([
  { kind: 'cannot-start', why: 'working directory does not exist: /home/ada/shop' },
  { kind: 'ends-at-start', lastLine: 'error: 2 faults', runs: 2 },
] as const)('a Ruvoded Center hears why an agent elsewhere does not come up: $kind', (trouble) => {
  if (trouble.kind === 'cannot-start') seatTroubles.couldNotStart('b', trouble.why)
  else for (let run = 0; run < trouble.runs; run++) seatTroubles.endedAtStart('b', trouble.lastLine)
  // No machine state exists for "b" yet, so list() makes up a seat that is gone.
  expect(arrived()).toMatchObject([{ bindingId: 'b', state: 'gone' }])
  expect(toldTrouble(arrived()[0]!)).toEqual(trouble)

  // Its next run may come up, or end as well.
  seatStateRuntime.machine.bind('b', { harness: 'claude', epoch: '1' })
  expect(arrived()).toMatchObject([{ bindingId: 'b', epoch: '1', state: 'unknown' }])
  // Binding changes epoch and state, but the trouble is still laid over the reason.
  expect(toldTrouble(arrived()[0]!)).toEqual(trouble)
  seatStateRuntime.machine.force('b', 'attention', 'prompt-stalled')
  // Attention wins over any reason text.
  expect(toldTrouble(arrived()[0]!)).toEqual({ kind: 'needs-operator', reason: 'prompt-stalled' })
})

test('a reason of any length fits', () => {
  // The prefix takes 13 of 512 units, leaving 499 for emoji of two units each: the cut splits the
  // 250th, which toWellFormed repairs.
  seatTroubles.couldNotStart('b', '🙂'.repeat(1000))
  expect(toldTrouble(arrived()[0]!)).toMatchObject({ kind: 'cannot-start' })
})
