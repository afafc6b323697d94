/*
 * Offers the terminal actions of a node as buttons: open, open pinned and kill, the last in two
 * steps. The buttons start the work and do not wait for it, so no result is shown here.
 */
import { Pin, SquareTerminal, SquareX } from 'lucide-react'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { killTerminal, openTerminal } from './terminals.ts'
import css from '../../cards/node-actions.module.css'
import { PressButton } from '../../cards/press-button.tsx'
import { TwoStepButton } from '../../cards/two-step-button.tsx'
import { useTwoStep } from '../../cards/two-step.ts'

export function TerminalToolbarActions({ node }: { node: CanvasNode }) {
  // Lives in this component, so an armed kill button belongs to one node's toolbar and is
  // forgotten when that goes.
  const steps = useTwoStep<string>()
  return (
    <>
      <PressButton
        label="Open terminal"
        tooltip="open terminal"
        className={css.cyan}
        onPress={() => void openTerminal(node)}
      >
        <SquareTerminal />
      </PressButton>
      <PressButton
        label="Open terminal pinned"
        tooltip="open terminal pinned"
        className={css.cyan}
        onPress={() => void openTerminal(node, 'pinned')}
      >
        <Pin />
      </PressButton>
      <TwoStepButton label="kill session" steps={steps} onConfirm={() => void killTerminal(node)}>
        <SquareX />
      </TwoStepButton>
    </>
  )
}
