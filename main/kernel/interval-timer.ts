import { isValidStationHostId } from '../../shared/canvas/station-hosts.ts'

/** Where one timer stands. Slots are counted without limit, as decimal text. */
export interface IntervalTimerState {
  /** A new one for each schedule. */
  readonly scheduleId: string
  readonly intervalMilliseconds: number
  readonly nextDueAtEpochMs: number
  readonly nextDueSlot: string
  readonly lastFiredSlot?: string
}

export interface IntervalInput {
  readonly timerKey: string
  readonly localStationId: string
  /** The stations on which the timer stands: it has to be this one alone. */
  readonly homeStationIds: readonly string[]
  readonly nowEpochMs: number
  readonly everyMinutes: number
  /** Its time may come, but it does not fire before the pause is over. */
  readonly isPaused?: boolean
}

export interface Firing {
  readonly _tag: 'Firing'
  readonly scheduleId: string
  /** The first slot that was due. It can be claimed once. */
  readonly claimSlot: string
  /** The last one: those before it were missed. */
  readonly dueSlot: string
  readonly scheduledForEpochMs: number
  readonly coalescedMissedSlots: string
  readonly nextState: IntervalTimerState
}

export type IntervalDecision =
  | { readonly _tag: 'Ineligible'; readonly reason: Ineligibility }
  | { readonly _tag: 'Initialized'; readonly state: IntervalTimerState }
  | { readonly _tag: 'NotDue'; readonly state: IntervalTimerState }
  | Firing

export type Ineligibility =
  | 'invalid-local-station'
  | 'unhomed'
  | 'ambiguous-home'
  | 'invalid-home'
  | 'foreign-home'
  | 'invalid-timer-key'
  | 'invalid-clock'
  | 'invalid-interval'
  | 'schedule-overflow'

const ineligible = (reason: Ineligibility) => ({ _tag: 'Ineligible', reason }) as const

export function intervalMillisecondsOf(everyMinutes: number): number | undefined {
  const ms = everyMinutes * 60_000
  return Number.isSafeInteger(ms) && ms > 0 ? ms : undefined
}

/** Why a timer cannot run here at all; nothing when it can. */
export function ineligibilityOf(input: IntervalInput): Ineligibility | undefined {
  const { localStationId, homeStationIds, timerKey, nowEpochMs, everyMinutes } = input
  const [home, ...others] = homeStationIds
  if (!isValidStationHostId(localStationId)) return 'invalid-local-station'
  if (home === undefined) return 'unhomed'
  if (others.length > 0) return 'ambiguous-home'
  if (!isValidStationHostId(home)) return 'invalid-home'
  if (home !== localStationId) return 'foreign-home'
  if (!isValidTimerKey(timerKey)) return 'invalid-timer-key'
  if (!isEpochMs(nowEpochMs)) return 'invalid-clock'
  if (intervalMillisecondsOf(everyMinutes) === undefined) return 'invalid-interval'
  return undefined
}

export const isValidTimerKey = (key: string): boolean => key.length >= 1 && key.length <= 512

/** A new schedule: it fires after one whole interval. */
export function initializeIntervalTimer(
  { nowEpochMs, everyMinutes }: Pick<IntervalInput, 'nowEpochMs' | 'everyMinutes'>,
  scheduleId: string,
): IntervalDecision {
  const intervalMilliseconds = intervalMillisecondsOf(everyMinutes)!
  const nextDueAtEpochMs = nowEpochMs + intervalMilliseconds
  if (!Number.isSafeInteger(nextDueAtEpochMs)) return ineligible('schedule-overflow')
  const state = { scheduleId, intervalMilliseconds, nextDueAtEpochMs, nextDueSlot: '0' }
  return { _tag: 'Initialized', state }
}

/** However many slots were missed, the timer fires once for all of them, and keeps its beat. */
export function evaluateIntervalTimer(state: IntervalTimerState, nowEpochMs: number): IntervalDecision {
  const { scheduleId, intervalMilliseconds, nextDueAtEpochMs, nextDueSlot } = state
  if (nowEpochMs < nextDueAtEpochMs) return { _tag: 'NotDue', state }
  const missed = Math.floor((nowEpochMs - nextDueAtEpochMs) / intervalMilliseconds)
  const scheduledForEpochMs = nextDueAtEpochMs + missed * intervalMilliseconds
  const followingEpochMs = scheduledForEpochMs + intervalMilliseconds
  if (!Number.isSafeInteger(followingEpochMs)) return ineligible('schedule-overflow')
  const dueSlot = BigInt(nextDueSlot) + BigInt(missed)
  return {
    _tag: 'Firing',
    scheduleId,
    claimSlot: nextDueSlot,
    dueSlot: String(dueSlot),
    scheduledForEpochMs,
    coalescedMissedSlots: String(missed),
    nextState: {
      scheduleId,
      intervalMilliseconds,
      nextDueAtEpochMs: followingEpochMs,
      nextDueSlot: String(dueSlot + 1n),
      lastFiredSlot: String(dueSlot),
    },
  }
}

const isEpochMs = (value: number): boolean => Number.isSafeInteger(value) && value >= 0
