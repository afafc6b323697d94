import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import type { HeldUp } from '../../shared/ipc/records/factory.ts'
import { kernel$, withAdvice } from '../app/kernel.ts'
import { usePageState } from '../app/state.ts'
import { CardLine } from './card-body.tsx'
import { apart } from '../ui/apart.ts'
import { oneLine } from '../../shared/one-line.ts'

/** Why an agent of the open canvas, or the work on a card, stands still. */
export function useHeldUp(nodeId: string): HeldUp | undefined {
  const canvasName = usePageState((state) => state.canvasName)
  return useStore(kernel$, ({ heldUp }) => heldUp?.find((one) => isAbout(one, canvasName, nodeId)))
}

const isAbout = (heldUp: HeldUp, canvasName: string, cardId: string): boolean =>
  heldUp.canvasName === canvasName && (heldUp.agentId ?? heldUp.nodeId) === cardId

/** On the card itself its name goes without saying. */
export const sentenceOn = (cardId: string, { agentId, who, what }: HeldUp): string =>
  oneLine(agentId === cardId ? what : `${apart(who)} ${what}`)

/** The lower part of a card: what holds it up, or else what always stands there. */
export function StatusLine({ nodeId, children }: { nodeId: string; children: ReactNode }) {
  const heldUp = useHeldUp(nodeId)
  if (!heldUp || heldUp.kind === 'rests') return children
  const text = sentenceOn(nodeId, heldUp)
  return (
    <CardLine needsYou={heldUp.kind !== 'waits'} lines={2} tip={withAdvice(text, heldUp)}>
      {text}
    </CardLine>
  )
}
