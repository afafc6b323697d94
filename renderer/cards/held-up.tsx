import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import type { HeldUp } from '../../shared/ipc/records/factory.ts'
import { kernel$ } from '../app/kernel.ts'
import { usePageState } from '../app/state.ts'
import { CardLine, oneLine } from './card-body.tsx'

/** Why an agent of the open canvas, or the work on a card, stands still. */
export function useHeldUp(nodeId: string): HeldUp | undefined {
  const canvasName = usePageState((state) => state.canvasName)
  return useStore(kernel$, ({ heldUp }) => heldUp?.find((one) => isAbout(one, canvasName, nodeId)))
}

const isAbout = (heldUp: HeldUp, canvasName: string, cardId: string): boolean =>
  heldUp.canvasName === canvasName && (heldUp.agentId ?? heldUp.nodeId) === cardId

/** The last line of a card: what holds it up, or else what it always says. */
export function StatusLine({ nodeId, children }: { nodeId: string; children: ReactNode }) {
  const heldUp = useHeldUp(nodeId)
  if (!heldUp || heldUp.kind === 'rests') return children
  const { agentId, who, what, todo } = heldUp
  const text = oneLine(agentId === nodeId ? what : `${who} ${what}`)
  return (
    <CardLine needsYou lines={2} tip={`${text}. ${todo}`}>
      {text}
    </CardLine>
  )
}
