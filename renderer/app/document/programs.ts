/*
 * Forwards to the owner registered as 'programs'. With no such owner, no programs count as running
 * and leaving them does nothing.
 */
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { nodeOwner } from '../subsystem-parts.ts'
import type { RunningPrograms } from './node-owners.ts'

const NONE: RunningPrograms = { ending: 0, staying: 0 }

export function runningPrograms(cards: readonly CanvasNode[]): Promise<RunningPrograms> {
  // The fallback is a promise too, so callers await either answer alike.
  return nodeOwner('programs')?.runningPrograms(cards) ?? Promise.resolve(NONE)
}

/** The cards are deleted: nothing shows their programs any more. */
export function leavePrograms(cards: readonly CanvasNode[]): void {
  nodeOwner('programs')?.leavePrograms(cards)
}
