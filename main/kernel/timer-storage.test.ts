/*
 * Runs the timer storage and the kernel state on a temporary database that is opened anew for each
 * test. `build` makes a repository from its live layer on that database, and `claim` asks for a
 * timer at so many minutes after `T`, so the tests read as a timeline in minutes. Some tests write
 * wrong values straight into the tables to see that the repositories refuse them.
 */
import { Effect, Layer } from 'effect'
import { beforeEach, expect, test } from 'vitest'
import { openTemporaryState, readAll } from '../state/home.fixture.ts'
import { StateEngine } from '../state/state-engine.ts'
import { type Firing, type IntervalInput } from './interval-timer.ts'
import { KernelStateRepository, KernelStateRepositoryLive } from './kernel-state.ts'
import { SchedulerRepository, SchedulerRepositoryLive } from './timer-storage.ts'

const MINUTE = 60_000
/**
 * Far enough above zero that a clock set back by 500 minutes is still a valid time.
 */
const T = 1_000 * MINUTE
let state: ReturnType<typeof openTemporaryState>
let scheduler: SchedulerRepository['Service']

/**
 * Takes `state` at the time of the call, so it works only after `beforeEach` has opened the
 * database.
 */
const build = <Identifier, Service>(
  tag: Effect.Effect<Service, never, Identifier>,
  layer: Layer.Layer<Identifier, never, StateEngine>,
) => Effect.runSync(tag.pipe(Effect.provide(layer), Effect.provideService(StateEngine, state.engine)))

beforeEach(() => {
  state = openTemporaryState()
  scheduler = build(SchedulerRepository, SchedulerRepositoryLive)
})

const input: IntervalInput = {
  timerKey: 'main::t',
  localStationId: 'local',
  homeStationIds: ['local'],
  nowEpochMs: T,
  everyMinutes: 10,
}
const claim = (minutes: number, more: Partial<IntervalInput> = {}) =>
  Effect.runPromise(scheduler.claimInterval({ ...input, nowEpochMs: T + minutes * MINUTE, ...more }))

test('a timer fires one interval after its start, keeps its beat, and makes up for missed slots once', async () => {
  expect(await claim(0)).toMatchObject({ _tag: 'Initialized', state: { nextDueAtEpochMs: T + 10 * MINUTE } })
  expect(await claim(9)).toMatchObject({ _tag: 'NotDue' })
  // Slot 0 was due at minute 10. Five minutes late is less than an interval, so nothing was
  // missed, and slot 1 stays due at 20, not at 25.
  expect(await claim(15)).toMatchObject({ _tag: 'Firing', coalescedMissedSlots: '0', dueSlot: '0' })
  // Slots 1, 2 and 3 were due at 20, 30 and 40. One firing stands for all three, which makes two
  // missed, and slot 4 is due at 50.
  const late = (await claim(45)) as Firing
  expect(late).toMatchObject({ claimSlot: '1', dueSlot: '3', coalescedMissedSlots: '2' })
  expect(late.nextState.nextDueAtEpochMs).toBe(T + 50 * MINUTE)
  // The same moment again finds slot 4 as the next one, and that is still five minutes away.
  expect(await claim(45)).toMatchObject({ _tag: 'NotDue' })
  // Slot 4 is due right now, but another interval begins a new schedule, which counts from slot 0
  // and does not fire at once.
  const renewed = await claim(50, { everyMinutes: 15 })
  expect(renewed).toMatchObject({ _tag: 'Initialized', state: { nextDueSlot: '0' } })
  expect(await claim(50, { everyMinutes: 0.5 })).toMatchObject({ _tag: 'Initialized' })
})

test('the latest firings of a timer are kept', async () => {
  await claim(0)
  // The claim at minute 10 fires slot 0, so 130 claims use the slots 0 to 129.
  for (let firing = 1; firing <= 130; firing++) await claim(10 * firing)
  const slots = readAll(state.engine, 'SELECT claim_slot AS slot FROM scheduler_interval_firings')
  // Slot 129 was due at minute 1300, and 100 intervals before that is minute 300, when slot 29 was
  // due. The row at the limit stays, which makes 101.
  expect(slots.map(({ slot }) => Number(slot)).toSorted((a, b) => a - b)).toEqual(
    Array.from({ length: 101 }, (_, index) => 29 + index),
  )
})

test('a timer starts anew when the clock is set back, and does not wait for the old time', async () => {
  await claim(0)
  await claim(10)
  // The next slot was due at minute 20, which is 520 minutes away now. That is more than one
  // interval, so the schedule starts anew and is due at -490.
  expect(await claim(-500)).toMatchObject({ _tag: 'Initialized' })
  expect(await claim(-490)).toMatchObject({ _tag: 'Firing', coalescedMissedSlots: '0' })
})

test.each<[string, Partial<IntervalInput>]>([
  ['invalid-local-station', { localStationId: '-x' }],
  ['unhomed', { homeStationIds: [] }],
  ['ambiguous-home', { homeStationIds: ['local', 'studio'] }],
  ['invalid-home', { homeStationIds: ['a b'] }],
  ['foreign-home', { homeStationIds: ['studio'] }],
  ['invalid-timer-key', { timerKey: 'x'.repeat(513) }],
  ['invalid-clock', { nowEpochMs: -1 }],
  ['invalid-interval', { everyMinutes: 0 }],
  ['invalid-interval', { everyMinutes: Number.NaN }],
  ['schedule-overflow', { nowEpochMs: Number.MAX_SAFE_INTEGER }],
])('a timer with %s never runs', async (reason, wrong) => {
  expect(await claim(0, wrong)).toEqual({ _tag: 'Ineligible', reason })
  // With no active keys every stored cursor would count as gone, so zero proves that the refused
  // claim wrote none.
  expect(await Effect.runPromise(scheduler.reconcileHome('local', []))).toBe(0)
})

test('no slot fires twice, and a spoiled cursor silences its timer alone', async () => {
  await claim(0)
  const run = (sql: string) => Effect.runPromise(state.engine.transaction('spoil', (db) => db.run(sql)))
  await claim(10)
  // Slot 0 has fired already, but this cursor agrees with itself. Only the row of the earlier
  // firing gives it away.
  await run(`UPDATE scheduler_interval_state SET next_due_slot = '0', last_fired_slot = NULL`)
  await expect(claim(30)).rejects.toThrow('interval cursor points at an already-claimed firing slot')
  // After slot 5 the next one must be 6, so this row is refused as soon as it is read.
  await run(`UPDATE scheduler_interval_state SET next_due_slot = '7', last_fired_slot = '5'`)
  await expect(claim(30)).rejects.toThrow('does not satisfy the scheduler contract')
  expect(await claim(30, { timerKey: 'main::other' })).toMatchObject({ _tag: 'Initialized' })

  expect(await Effect.runPromise(scheduler.reconcileHome('local', ['main::other']))).toBe(1)
  // With the spoiled cursor gone the timer starts again under a new schedule.
  expect(await claim(30)).toMatchObject({ _tag: 'Initialized' })
  await expect(Effect.runPromise(scheduler.reconcileHome('local', ['']))).rejects.toThrow('valid timer keys')
})

test('armed regions and the newest pulses outlast a restart', async () => {
  const kept = build(KernelStateRepository, KernelStateRepositoryLive)
  const run = Effect.runPromise
  // Arming twice must list a region once, and disarming one that was never armed must do no harm.
  for (const [region, armed] of [
    ['b', true],
    ['a', true],
    ['a', true],
    ['b', false],
    ['c', false],
  ] as const) {
    await run(kept.setRegionArmed('main', region, armed))
  }
  expect(await run(kept.listArmedRegions)).toEqual([{ canvasName: 'main', regionId: 'a' }])
  await expect(run(kept.setRegionArmed('Main', 'a', true))).rejects.toThrow()

  // Even numbers have a region and odd ones have none, so both forms are written and read back.
  const pulse = (n: number) => ({
    id: `pulse-${n}`,
    at: n,
    sourceNodeId: 't',
    kind: 'timer',
    summary: 's',
    canvasName: 'main',
    ...(n % 2 === 0 && { regionId: 'a' }),
    delivered: ['local:claude'],
    dry: false,
  })
  const pulses = Array.from({ length: 25 }, (_, n) => pulse(n))
  await run(kept.replaceDebugPulseRing(pulses))
  // The first five of the 25 are dropped: the ring holds the newest 20.
  expect(await run(kept.readDebugPulseRing)).toEqual(pulses.slice(5))
  await expect(run(kept.replaceDebugPulseRing([{ ...pulse(1), summary: '' }]))).rejects.toThrow()
  // The refused write has left the earlier ring as it was.
  expect(await run(kept.readDebugPulseRing)).toHaveLength(20)
  // Valid JSON, but a recipient has to be a string.
  await run(
    state.engine.transaction('spoil', (db) =>
      db.run(`UPDATE kernel_debug_pulses SET delivered_json = '[1]'`),
    ),
  )
  await expect(run(kept.readDebugPulseRing)).rejects.toThrow('kernel debug pulse 0 has invalid recipients: ')
})
