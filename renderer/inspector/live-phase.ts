import { useStore } from 'zustand'
import { ownValue } from '../../shared/canvas/own-value.ts'
import type { EdgePhase } from '../../shared/canvas/types.ts'
import { kernel$ } from '../app/kernel.ts'

export interface LivePhase {
  readonly phase: EdgePhase
  /** Empty when there is no more to say than the phase. */
  readonly detail: string
}

/** What the kernel makes of an edge; nothing while it has not looked at the canvas. */
export function useLivePhase(edgeId: string): LivePhase | undefined {
  const execution = useStore(kernel$, (kernel) => kernel.execution)
  if (!execution) return undefined
  const phase = ownValue(execution.phaseByEdgeId, edgeId) ?? 'relates'
  const detail = ownValue(execution.detailByEdgeId, edgeId) ?? ''
  return { phase, detail: detail === phase ? '' : detail }
}
