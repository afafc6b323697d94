/*
 * Boils down what is known of an occupant and the operator's flags to one occupancy. Flags are
 * first merged into the clue; the derivation then tests the claims from strongest to weakest and
 * returns at the first that holds.
 */
import type { DevevFlag } from '../../shared/canvas/types.ts'

/** Whether somebody sits behind a node, and what they do. */
export type Occupancy =
  | 'empty'
  | 'idle'
  | 'working'
  | 'attention'
  | 'activity_blocked'
  | 'stalled'
  | 'parked'
  | 'gone'

export type OccupancyHarnessState = 'idle' | 'working' | 'blocked' | 'attention' | 'unknown'

/** What one source knows of an occupant. */
export interface OccupancyClue {
  readonly hasOccupant: boolean
  readonly activity?: { readonly harness?: OccupancyHarnessState }
  readonly lastSeenAtMs?: number
  readonly flags?: { readonly parked: boolean; readonly attention: boolean }
}

export const DEFAULT_STALL_AFTER_MS = 24 * 60 * 60 * 1000

export function deriveOccupancy({
  hasOccupant,
  activity,
  lastSeenAtMs,
  nowMs,
  stallAfterMs = DEFAULT_STALL_AFTER_MS,
  flags,
}: OccupancyClue & { readonly nowMs: number; readonly stallAfterMs?: number }): Occupancy {
  const harness = activity?.harness
  // Without an occupant, flags and activity no longer count. A last sighting alone tells gone from
  // empty, and a sighting at 0 counts too.
  if (!hasOccupant) return lastSeenAtMs === undefined ? 'empty' : 'gone'
  if (flags?.parked) return 'parked'
  if (harness === 'blocked') return 'activity_blocked'
  if (flags?.attention || harness === 'attention') return 'attention'
  // Reached only when nobody is parked, blocked or waiting. It applies to idle seats as well as
  // working ones.
  if (lastSeenAtMs !== undefined && nowMs - lastSeenAtMs > stallAfterMs) return 'stalled'
  return harness === 'working' ? 'working' : 'idle'
}

export function flagsFromDevev(flags: readonly DevevFlag[] | undefined): OccupancyClue['flags'] {
  if (!flags?.length) return undefined
  return { parked: flags.includes('parked'), attention: flags.includes('attention') }
}

export function withFlags(
  base: OccupancyClue | undefined,
  flags: readonly DevevFlag[] | undefined,
): OccupancyClue | undefined {
  const marked = flagsFromDevev(flags)
  if (!base && !marked) return undefined
  // The order matters: the base overrides the default of no occupant, and the operator's flags
  // replace those of the base. Without any, the base keeps its own.
  return { hasOccupant: false, ...base, ...(marked && { flags: marked }) }
}
