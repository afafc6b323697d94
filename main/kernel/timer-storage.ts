/*
 * Stores a cursor for each timer, with the slot that is due next, and a row for each slot that was
 * claimed. A claim checks its input first. Then one transaction reads the cursor, lets the
 * interval functions decide, and writes the firing together with the moved cursor, so that neither
 * stands without the other. Reconciling removes the cursors of timers that are gone. What goes
 * wrong inside the database work comes back as a typed failure that names the operation or the
 * timer.
 */
import { randomUUID } from 'node:crypto'
import { Context, Data, Effect, Layer } from 'effect'
import { isValidStationHostId } from '../../shared/canvas/station-hosts.ts'
import { StateEngine } from '../state/index.ts'
import type { StateEngineError, StateReader, StateWriter } from '../state/index.ts'
import {
  evaluateIntervalTimer,
  type Firing,
  ineligibilityOf,
  initializeIntervalTimer,
  type IntervalDecision,
  type IntervalInput,
  intervalMillisecondsOf,
  type IntervalTimerState,
  isValidTimerKey,
} from './interval-timer.ts'

/**
 * The database could not do its work; `cause` is what the state engine reported.
 */
export class SchedulerPersistenceError extends Data.TaggedError('SchedulerPersistenceError')<{
  readonly operation: string
  readonly message: string
  readonly cause: unknown
}> {}

/**
 * A stored cursor contradicts itself or the firings. It is thrown inside a transaction and so also
 * ends it.
 */
export class SchedulerStateCorruptError extends Data.TaggedError('SchedulerStateCorruptError')<{
  readonly homeStation: string
  readonly timerKey: string
  readonly message: string
}> {}

/**
 * The caller passed something invalid. Raised before the database is touched.
 */
export class SchedulerInputError extends Data.TaggedError('SchedulerInputError')<{
  readonly operation: string
  readonly message: string
}> {}

type Failure = SchedulerPersistenceError | SchedulerStateCorruptError | SchedulerInputError

/** Remembers over restarts and sleep when each timer fires next, and lets no slot fire twice. */
export class SchedulerRepository extends Context.Service<
  SchedulerRepository,
  {
    /**
     * A slot is spent as soon as this answers `Firing`. If the process ends before the caller acts
     * on it, that firing is lost and not repeated.
     */
    readonly claimInterval: (input: IntervalInput) => Effect.Effect<IntervalDecision, Failure>
    /** Forgets the timers of this station that are gone. Answers how many. */
    readonly reconcileHome: (
      homeStation: string,
      activeTimerKeys: readonly string[],
    ) => Effect.Effect<number, Failure>
    /**
     * Only looks and moves nothing. A timer without a cursor gives undefined.
     */
    readonly readIntervalState: (
      homeStation: string,
      timerKey: string,
    ) => Effect.Effect<IntervalTimerState | undefined, Failure>
  }
>()('@orlend/SchedulerRepository') {}

export const SchedulerRepositoryLive = Layer.effect(SchedulerRepository)(
  Effect.gen(function* () {
    const state = yield* StateEngine
    // The engine hands over what a callback threw as the `cause` of its own error. A corrupt
    // cursor is taken out again, so the caller learns which timer it concerns; all else becomes a
    // persistence error.
    const named =
      (operation: string) =>
      ({ message, cause }: StateEngineError): Failure =>
        cause instanceof SchedulerStateCorruptError
          ? cause
          : new SchedulerPersistenceError({ operation, message, cause })

    return {
      claimInterval: (input) => {
        // Has to come before the transaction: `claim` relies on an interval that is valid.
        const reason = ineligibilityOf(input)
        if (reason !== undefined) return Effect.succeed({ _tag: 'Ineligible', reason })
        return state
          .transaction('scheduler.claim-interval', (db) => claim(db, input))
          .pipe(Effect.mapError(named('claim-interval')))
      },

      reconcileHome: (homeStation, activeTimerKeys) => {
        // One invalid key fails the whole call. To skip it could make a timer look gone that is
        // still there.
        if (!isValidStationHostId(homeStation) || !activeTimerKeys.every(isValidTimerKey)) {
          const message = 'scheduler reconciliation requires one valid home and valid timer keys'
          return Effect.fail(new SchedulerInputError({ operation: 'reconcile-home', message }))
        }
        const active = new Set(activeTimerKeys)
        // Cursors of other homes go too, whatever their key. For home `a` with the active key `x`,
        // both `b` with `x` and `a` with `y` are gone.
        const isGone = ({ home, key }: CursorKey) => home !== homeStation || !active.has(key)
        // Nearly always there is nothing to forget, and then nothing is written.
        return state
          .read('scheduler.reconcile-home', (db) => db.all<CursorKey>(SELECT_KEYS).filter(isGone))
          .pipe(
            Effect.flatMap((gone) =>
              gone.length === 0
                ? Effect.succeed(0)
                : state.transaction('scheduler.reconcile-home', (db) => {
                    // The list was read before this transaction began. To delete a cursor that has
                    // vanished since then does nothing.
                    for (const { home, key } of gone) db.run(DELETE_CURSOR, [home, key])
                    return gone.length
                  }),
            ),
            Effect.mapError(named('reconcile-home')),
          )
      },

      readIntervalState: (homeStation, timerKey) =>
        state
          .read('scheduler.read-interval-state', (db) => selectCursor(db, homeStation, timerKey))
          .pipe(Effect.mapError(named('read-interval-state'))),
    }
  }),
)

/** A timer that fires each minute would write half a million rows in a year. */
const KEPT_FIRINGS = 100

interface CursorKey {
  readonly home: string
  readonly key: string
}

/**
 * Must run inside a transaction, since it reads the cursor and then writes by what it read.
 * Without a cursor, with another interval or after the clock was set back, a new schedule begins.
 * Otherwise the stored one is evaluated.
 */
function claim(db: StateWriter, input: IntervalInput): IntervalDecision {
  const { timerKey, localStationId: home, nowEpochMs, everyMinutes } = input
  const cursor = selectCursor(db, home, timerKey)
  const interval = intervalMillisecondsOf(everyMinutes)!
  // With an interval of 10 minutes, a slot that is 520 minutes away cannot be right, and the timer
  // would be silent for all that time. Exactly 10 minutes is still current: that much is left
  // right after a start.
  const isCurrent =
    cursor?.intervalMilliseconds === interval &&
    // More than one interval is left only when the clock was set back, maybe by years.
    cursor.nextDueAtEpochMs - nowEpochMs <= interval
  // The cursor stays where it is, even when its slot is overdue, so the first claim after the
  // pause fires once for all that passed. A new or changed timer still gets its first cursor
  // during a pause.
  if (isCurrent && input.isPaused) return { _tag: 'NotDue', state: cursor }
  // Each schedule counts from slot 0. The random id keeps its slots apart from those of the
  // schedule before, whose rows may still be there.
  const decision = isCurrent
    ? evaluateIntervalTimer(cursor, nowEpochMs)
    : initializeIntervalTimer(input, randomUUID())
  const at = () => new Date(nowEpochMs).toISOString()
  if (decision._tag === 'Initialized') saveCursor(db, home, timerKey, decision.state, at())
  if (decision._tag === 'Firing') {
    // A cursor has to be past every slot that was claimed. If it is not, the throw comes before
    // the cursor is saved and the caller gets no firing.
    if (!insertFiring(db, home, timerKey, decision, nowEpochMs, at())) {
      throw corrupt(home, timerKey, 'interval cursor points at an already-claimed firing slot')
    }
    saveCursor(db, home, timerKey, decision.nextState, at())
    // Counts back from the time of this firing: at an interval of 10 minutes, rows from more than
    // 1000 minutes before it go. Those of earlier schedules of the same timer go by the same
    // limit.
    db.run(DELETE_OLD_FIRINGS, [home, timerKey, decision.scheduledForEpochMs - KEPT_FIRINGS * interval])
  }
  return decision
}

function selectCursor(db: StateReader, home: string, timerKey: string): IntervalTimerState | undefined {
  const row = db.get<{
    readonly scheduleId: string
    readonly intervalMilliseconds: number
    readonly nextDueAtEpochMs: number
    readonly nextDueSlot: string
    readonly lastFiredSlot: string | null
  }>(SELECT_CURSOR, [home, timerKey])
  if (row === undefined) return undefined
  const { lastFiredSlot, ...state } = row
  const numbers = [state.intervalMilliseconds, state.nextDueAtEpochMs]
  // Slots are stored as decimal text and compared as BigInt, so they have no upper limit. The last
  // fired slot is the one just before the next: when one firing covered 1 to 3, the cursor holds 3
  // and 4. Before the first firing there is none.
  const follows = lastFiredSlot === null || BigInt(lastFiredSlot) + 1n === BigInt(state.nextDueSlot)
  // Beyond the safe integers the sums and differences of times would no longer be exact.
  if (!follows || !numbers.every(Number.isSafeInteger)) {
    throw corrupt(home, timerKey, 'persisted interval cursor does not satisfy the scheduler contract')
  }
  // The empty column becomes a field that is left out; `saveCursor` turns it back into null.
  return { ...state, ...(lastFiredSlot !== null && { lastFiredSlot }) }
}

function saveCursor(
  db: StateWriter,
  home: string,
  timerKey: string,
  state: IntervalTimerState,
  updatedAt: string,
): void {
  const { scheduleId, intervalMilliseconds, nextDueAtEpochMs, nextDueSlot, lastFiredSlot = null } = state
  // In the order of the placeholders in `SAVE_CURSOR`. The policy for missed slots is fixed in the
  // SQL and is not among them.
  const values = [scheduleId, intervalMilliseconds, nextDueAtEpochMs, nextDueSlot, lastFiredSlot, updatedAt]
  db.run(SAVE_CURSOR, [home, timerKey, ...values])
}

/** False when this slot was claimed before. */
function insertFiring(
  db: StateWriter,
  home: string,
  timerKey: string,
  firing: Firing,
  observedAtEpochMs: number,
  claimedAt: string,
): boolean {
  const { scheduleId, claimSlot, dueSlot, scheduledForEpochMs, coalescedMissedSlots } = firing
  const slots = [scheduleId, claimSlot, dueSlot, scheduledForEpochMs, observedAtEpochMs, coalescedMissedSlots]
  // A conflict changes no row, so zero changes mean that the slot was taken.
  return db.run(INSERT_FIRING, [home, timerKey, ...slots, claimedAt]).changes === 1
}

const corrupt = (homeStation: string, timerKey: string, message: string) =>
  new SchedulerStateCorruptError({ homeStation, timerKey, message })

/**
 * Not limited to one home, because reconciling has to find the cursors of other homes as well.
 */
const SELECT_KEYS = 'SELECT home_station AS home, timer_key AS key FROM scheduler_interval_state'
const DELETE_CURSOR = 'DELETE FROM scheduler_interval_state WHERE home_station = ? AND timer_key = ?'
const SELECT_CURSOR = `SELECT schedule_id AS scheduleId, interval_milliseconds AS intervalMilliseconds,
    next_due_at_epoch_ms AS nextDueAtEpochMs, next_due_slot AS nextDueSlot, last_fired_slot AS lastFiredSlot
  FROM scheduler_interval_state WHERE home_station = ? AND timer_key = ?`
/**
 * A timer has one cursor, so a new schedule overwrites the old one in the same row.
 */
const SAVE_CURSOR = `INSERT INTO scheduler_interval_state (home_station, timer_key, schedule_id,
    interval_milliseconds, catch_up_policy, next_due_at_epoch_ms, next_due_slot, last_fired_slot, updated_at)
  VALUES (?, ?, ?, ?, 'coalesce-latest', ?, ?, ?, ?)
  ON CONFLICT (home_station, timer_key) DO UPDATE SET schedule_id = excluded.schedule_id,
    interval_milliseconds = excluded.interval_milliseconds, next_due_at_epoch_ms = excluded.next_due_at_epoch_ms,
    next_due_slot = excluded.next_due_slot, last_fired_slot = excluded.last_fired_slot,
    updated_at = excluded.updated_at`
/** A few at a time: earlier versions kept them all. */
const DELETE_OLD_FIRINGS = `DELETE FROM scheduler_interval_firings
  WHERE (home_station, timer_key, schedule_id, claim_slot) IN (
    SELECT home_station, timer_key, schedule_id, claim_slot FROM scheduler_interval_firings
    WHERE home_station = ? AND timer_key = ? AND scheduled_for_epoch_ms < ? LIMIT 200
  )`
/**
 * A slot is unique within its schedule. The conflict is passed over without an error, so that
 * `insertFiring` can tell it by the count of changes.
 */
const INSERT_FIRING = `INSERT INTO scheduler_interval_firings (home_station, timer_key, schedule_id,
    catch_up_policy, claim_slot, due_slot, scheduled_for_epoch_ms, observed_at_epoch_ms, coalesced_missed_slots,
    claimed_at)
  VALUES (?, ?, ?, 'coalesce-latest', ?, ?, ?, ?, ?, ?)
  ON CONFLICT (home_station, timer_key, schedule_id, claim_slot) DO NOTHING`
