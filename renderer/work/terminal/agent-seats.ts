/*
 * Keeps the latest state of each agent seat under its binding id and turns it into what the canvas
 * shows. Raw events from the bridge are decoded first, then applied to the shared store, where a
 * newer event replaces the held one. The functions at the end only read: they take an event or the
 * map of seats and derive an occupancy clue or a status per node.
 */
import { createStore } from 'zustand/vanilla'
import type { WorkSurfaceStatus } from '../../../shared/canvas/region-rollups.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { SeatState, SeatStateEvent } from '../../../shared/ipc/records/terminal.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { resolveTerminalBinding } from '../../app/document/terminal-binding.ts'
import { forgetTerminalSession } from './terminals.ts'

export type AgentSeatStateEvent = Omit<SeatStateEvent, 'harness'> & { readonly harness?: string }

export interface AgentSeatState {
  readonly byBindingId: { readonly [bindingId: string]: AgentSeatStateEvent | undefined }
}

export const agentSeat$ = createStore<AgentSeatState>()(() => ({ byBindingId: {} }))

export type SeatHarness = 'attention' | 'working' | 'idle' | 'unknown'

/**
 * As a set of unknown it can be asked about any value, which the type guard below needs for raw
 * input.
 */
const SEAT_STATES: ReadonlySet<unknown> = new Set<SeatState>([
  'idle',
  'working',
  'attention',
  'unknown',
  'gone',
])

export const isAgentSeatState = (value: unknown): value is SeatState => SEAT_STATES.has(value)

let stop: (() => void) | undefined

/** One subscription for the page: later calls answer its stop function. */
export function subscribeAgentSeatState(): () => void {
  // Callers are not counted: whoever calls the stop function ends the subscription for all, and
  // the next call here starts a new one.
  if (stop) return stop
  const unsubscribe = getOrlendApi()?.onAgentSeatStateChanged?.((raw) => {
    const event = decodeAgentSeatStateEvent(raw)
    if (event) applyAgentSeatStateEvent(event)
  })
  // Without a bridge `stop` remains unset, so a later call tries again.
  if (!unsubscribe) return () => undefined
  stop = () => {
    unsubscribe()
    stop = undefined
  }
  return stop
}

export function decodeAgentSeatStateEvent(raw: unknown): AgentSeatStateEvent | undefined {
  if (typeof raw !== 'object' || raw === null) return undefined
  const { bindingId, epoch, state, reason, confidence, at, harness } = raw as Record<string, unknown>
  if (typeof bindingId !== 'string' || bindingId === '' || !isAgentSeatState(state)) return undefined
  if (typeof epoch !== 'string' || typeof reason !== 'string') return undefined
  if (confidence !== 'high' && confidence !== 'low') return undefined
  // Events are ordered by this number. A held Infinity would make every later finite time look
  // old, and NaN would never compare as older.
  if (typeof at !== 'number' || !Number.isFinite(at)) return undefined
  const event = { bindingId, epoch, state, reason, confidence, at } as const
  // A missing or empty harness does not spoil the event; the field is just left out.
  return typeof harness === 'string' && harness !== '' ? { ...event, harness } : event
}

/** Of two events with the same time the later one to arrive counts. */
export function applyAgentSeatStateEvent(event: AgentSeatStateEvent): void {
  const { bindingId } = event
  const { byBindingId } = agentSeat$.getState()
  const held = byBindingId[bindingId]
  // An older event is dropped whole: a 'gone' from 150 that arrives after a state from 200 neither
  // replaces it nor forgets the session.
  if (held && event.at < held.at) return
  agentSeat$.setState({ byBindingId: { ...byBindingId, [bindingId]: event } })
  // The entry itself stays in the store, so the seat reads as left but still has a last time.
  if (event.state === 'gone') forgetTerminalSession(bindingId, event.epoch)
}

export function harnessFromSeatState(state: SeatState): SeatHarness {
  return state === 'gone' ? 'unknown' : state
}

/** Who sits there, as the node's occupancy mark reads it. */
export function clueFromAgentSeat(event: AgentSeatStateEvent | undefined) {
  if (!event) return undefined
  return {
    hasOccupant: event.state !== 'gone',
    activity: { harness: harnessFromSeatState(event.state) },
    lastSeenAtMs: event.at,
  }
}

export function workSurfaceFromSeat(event: AgentSeatStateEvent | undefined): WorkSurfaceStatus | undefined {
  if (!event) return undefined
  return {
    session: event.state === 'gone' ? 'exited' : 'running',
    harness: harnessFromSeatState(event.state),
    source: 'native',
  }
}

export function terminalStatusByNodeIdFromSeats(
  nodes: readonly CanvasNode[],
  seats: AgentSeatState['byBindingId'],
): Record<string, WorkSurfaceStatus> {
  const result: Record<string, WorkSurfaceStatus> = {}
  for (const node of nodes) {
    const binding = resolveTerminalBinding(node)
    // Nodes without a native binding, or whose seat has sent nothing yet, get no key at all.
    const status = binding?.kind === 'native' && workSurfaceFromSeat(seats[binding.bindingId])
    if (status) result[node.id] = status
  }
  return result
}
