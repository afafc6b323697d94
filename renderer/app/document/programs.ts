import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { nodeOwner } from './node-owners.ts'

/** What runs in cards that are to be deleted: how many programs end with them, and how many go on without. */
export interface RunningPrograms {
  readonly ending: number
  readonly staying: number
}

const NONE: RunningPrograms = { ending: 0, staying: 0 }

export function runningPrograms(cards: readonly CanvasNode[]): Promise<RunningPrograms> {
  return nodeOwner('programs')?.runningPrograms(cards) ?? Promise.resolve(NONE)
}

/** The cards are deleted: nothing shows their programs any more. */
export function leavePrograms(cards: readonly CanvasNode[]): void {
  nodeOwner('programs')?.leavePrograms(cards)
}
