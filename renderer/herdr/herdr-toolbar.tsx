/*
 * Offers the actions for a node that is bound to a pane: open its view, kill the pane or its tab,
 * and recreate a pane that is lost or failed. The binding comes from the node itself and the
 * connection state from the facts store, while the work is done by the pane actions and views.
 */
import { PanelTopClose, RotateCw, SquareX } from 'lucide-react'
import { useStore } from 'zustand'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import { nodeName } from '../cards/card-body.tsx'
import { herdrFacts$ } from './herdr-facts.ts'
import css from '../cards/node-actions.module.css'
import { PressButton } from '../cards/press-button.tsx'
import { TwoStepButton } from '../cards/two-step-button.tsx'
import { useTwoStep } from '../cards/two-step.ts'
import { killHerdrPane, killHerdrTab, recreateHerdrPane } from './pane-actions.ts'
import { openHerdrTerminal } from './pane-views.ts'

export function HerdrToolbarActions({ node }: { node: CanvasNode }) {
  const connection = useStore(herdrFacts$, ({ byNodeId }) => byNodeId[node.id]?.connection)
  // The kill and recreate buttons share this one state, keyed by string, instead of holding a
  // state each.
  const steps = useTwoStep<string>()
  const binding = node.devev?.herdr
  // Has to come after the hooks above, since React needs them to run in the same order on each
  // render, bound or not.
  if (!binding) return null
  return (
    <>
      <PressButton
        label="Open work surface"
        tooltip="open work surface"
        className={css.cyan}
        onPress={() => openHerdrTerminal(node.id, binding, nodeName(node) || 'herdr')}
      >
        <OpenHerdrMark size={15} />
      </PressButton>
      <TwoStepButton label="kill pane" steps={steps} onConfirm={() => killHerdrPane(node.id, binding)}>
        <SquareX />
      </TwoStepButton>
      {binding.tabId && (
        <TwoStepButton label="kill tab" steps={steps} onConfirm={() => killHerdrTab(node.id, binding)}>
          <PanelTopClose />
        </TwoStepButton>
      )}
      {(connection === 'lost' || connection === 'failed') && (
        <TwoStepButton
          label="recreate pane"
          steps={steps}
          onConfirm={() => recreateHerdrPane(node.id, binding)}
        >
          <RotateCw />
        </TwoStepButton>
      )}
    </>
  )
}

/** The glyph of everything that opens the view of a pane. */
export function OpenHerdrMark({ size = 14 }: { size?: number }) {
  // Hidden from screen readers, so the control around it must carry the label. The stroke takes
  // the text colour of that control.
  return (
    <svg
      aria-hidden="true"
      width={size}
      height={size}
      viewBox="0 0 16 16"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.35}
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      <rect x={1.75} y={2.5} width={12.5} height={11} rx={2.25} />
      <path d="M4.75 6.25 7.25 8 4.75 9.75M8 9.75h3.25" />
    </svg>
  )
}
