/*
 * Maps the states of a task to what the operator sees: a lane on the board, a label, a tone and a
 * dot colour, and the moves on offer. Two tables hold the data, one by lane and one by state, and
 * the functions look things up in them. The way back from lane to state is not always open: four
 * states share the closed lane, so it names none. Which moves are allowed is decided by the shared
 * transition rules, not here.
 */
import { CircleCheck, CircleDot, KeyRound, LoaderCircle, MessageSquareWarning } from 'lucide-react'
import type { LucideIcon } from 'lucide-react'
import { canTransitionTaskState, isTerminalTaskState } from '../../../shared/work/task-states.ts'
import type { ActorSeatId, TaskState } from '../../../shared/work/types.ts'
import { DIM, GREEN, HUE } from '../../ui/palette.ts'

export type LaneId = 'queue' | 'working' | 'input' | 'authorization' | 'closed'

export interface Lane {
  readonly id: LaneId
  readonly label: string
  /** What a card that is dropped here is to become. */
  readonly state?: TaskState
  readonly tone: 'amber' | 'cyan' | 'green'
  readonly Icon: LucideIcon
  readonly hint: string
}

/**
 * The order counts: movesFrom offers the lanes in this sequence.
 */
export const LANES: readonly Lane[] = [
  {
    id: 'queue',
    label: 'Queue',
    state: 'submitted',
    tone: 'amber',
    Icon: CircleDot,
    hint: 'Ready to be claimed',
  },
  {
    id: 'working',
    label: 'Working',
    state: 'working',
    tone: 'cyan',
    Icon: LoaderCircle,
    hint: 'Claimed work in motion',
  },
  {
    id: 'input',
    label: 'Needs input',
    state: 'input-required',
    tone: 'amber',
    Icon: MessageSquareWarning,
    hint: 'Waiting for operator context',
  },
  {
    id: 'authorization',
    label: 'Needs authorization',
    state: 'auth-required',
    tone: 'amber',
    Icon: KeyRound,
    hint: 'Waiting for operator authority',
  },
  { id: 'closed', label: 'Closed', tone: 'green', Icon: CircleCheck, hint: 'Completed and stopped work' },
]

export type StateTone = 'amber' | 'cyan' | 'green' | 'crimson' | 'dim'

/**
 * Tone and hue are kept apart because they do not run in step: submitted and input-required share
 * the amber tone, yet their dots are gold and amber.
 */
interface StateLook {
  readonly lane: LaneId
  readonly label: string
  readonly tone: StateTone
  /** Of its dot on the canvas. */
  readonly hue: string
}

/**
 * The type asks for an entry for each TaskState, so a new state does not compile until it has a
 * look.
 */
const STATES: { readonly [State in TaskState]: StateLook } = {
  submitted: { lane: 'queue', label: 'Queued', tone: 'amber', hue: HUE.gold },
  working: { lane: 'working', label: 'Working', tone: 'cyan', hue: HUE.cyan },
  'input-required': { lane: 'input', label: 'Input needed', tone: 'amber', hue: HUE.amber },
  'auth-required': { lane: 'authorization', label: 'Authorization needed', tone: 'amber', hue: HUE.amber },
  completed: { lane: 'closed', label: 'Completed', tone: 'green', hue: GREEN },
  canceled: { lane: 'closed', label: 'Canceled', tone: 'dim', hue: DIM },
  failed: { lane: 'closed', label: 'Failed', tone: 'crimson', hue: HUE.crimson },
  rejected: { lane: 'closed', label: 'Rejected', tone: 'crimson', hue: HUE.crimson },
}

export const laneForState = (state: TaskState): LaneId => STATES[state].lane
export const stateLabel = (state: TaskState): string => STATES[state].label
export const toneForState = (state: TaskState): StateTone => STATES[state].tone
export const stateHue = (state: TaskState): string => STATES[state].hue

/** Chips have no dim tone. */
export function chipToneForState(state: TaskState) {
  const tone = toneForState(state)
  return tone === 'dim' ? 'steel' : tone
}

/**
 * The assertion holds as long as each LaneId has its entry in LANES. The compiler does not check
 * that, so a new id must be added in both places.
 */
export const laneById = (id: LaneId): Lane => LANES.find((lane) => lane.id === id)!

/**
 * Undefined for the closed lane: a drop there does not say which of the four endings is meant, so
 * the caller has to find out.
 */
export const destinationState = (id: LaneId): TaskState | undefined => laneById(id).state

export interface TaskMove {
  readonly state: TaskState
  readonly label: string
}

/**
 * These stand in for the closed lane, which has no state of its own and so yields no move.
 */
const ENDINGS: readonly TaskMove[] = [
  { state: 'completed', label: 'Complete task' },
  { state: 'failed', label: 'Mark as failed' },
  { state: 'rejected', label: 'Reject task' },
  { state: 'canceled', label: 'Cancel task' },
]

/** What the operator may make of a task, in the order in which it is offered. */
export function movesFrom(from: TaskState): readonly TaskMove[] {
  // Leaves out the lane without a state and the one the task is in. From 'working' this gives
  // "Move to Queue", "Move to Needs input" and "Move to Needs authorization".
  const toLanes = LANES.flatMap(({ state, label }) =>
    state && state !== from ? { state, label: `Move to ${label}` } : [],
  )
  // The endings follow the lanes, and whatever the task cannot change to from its present state is
  // dropped; the list may thus be empty.
  return [...toLanes, ...ENDINGS].filter(({ state }) => canTransitionTaskState(from, state))
}

/** The agent that holds the task is gone. */
export const isTaskClaimantRetired = (
  state: TaskState,
  claimedBy: ActorSeatId | undefined,
  activeActorSeatIds: ReadonlySet<ActorSeatId>,
): boolean => claimedBy !== undefined && !isTerminalTaskState(state) && !activeActorSeatIds.has(claimedBy)
