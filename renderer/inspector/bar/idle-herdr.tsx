/*
 * Counts the herdr panes whose agents are done and moves the focus from one to the next, by button
 * or by key. The queue is derived afresh from the document and herdrFacts$ at each use, so no
 * position is stored: the focused node, or else the selected one, tells where to go on.
 */
import { Hammer } from 'lucide-react'
import { useStore } from 'zustand'
import { playAlert } from '../../app/alert-sounds.ts'
import { focusNode } from '../../app/selection.ts'
import { state$, usePageState } from '../../app/state.ts'
import { isHerdrCanvasNode } from '../../cards/node-look.ts'
import { herdrFacts$ } from '../../herdr/index.ts'
import css from './idle-herdr.module.css'

/** The panes whose agents are done and wait to be looked at, in the order of the document. */
function deriveIdleHerdrQueue(): readonly string[] {
  const { byNodeId } = herdrFacts$.getState()
  return state$
    .getState()
    .doc.nodes.filter((node) => isHerdrCanvasNode(node) && byNodeId[node.id]?.agentStatus === 'done')
    .map(({ id }) => id)
}

/** False when nobody waits. */
function cycleIdleHerdr(): boolean {
  const { focusNodeId, selectedNodeId } = state$.getState()
  const next = nextIdleHerdrNodeId(deriveIdleHerdrQueue(), focusNodeId || selectedNodeId)
  if (!next) return false
  focusNode(next)
  playAlert('cycle')
  return true
}

/**
 * After the last comes the first. A current node outside the queue has index -1, which leads to
 * entry 0. For an empty queue the remainder is NaN and the result undefined.
 */
const nextIdleHerdrNodeId = (queue: readonly string[], current: string): string | undefined =>
  queue[(queue.indexOf(current) + 1) % queue.length]

/**
 * True only if the key matched and the focus moved, so the key counts as unused when nobody waits.
 */
export function onIdleHerdrKey({ key, metaKey, ctrlKey, altKey }: KeyboardEvent): boolean {
  return (key === 'F1' || key === '.') && !metaKey && !ctrlKey && !altKey && cycleIdleHerdr()
}

export function IdleHerdrButton() {
  // The count depends on both: draw again when one changes.
  usePageState((state) => state.doc.nodes)
  useStore(herdrFacts$, (facts) => facts.byNodeId)
  const count = deriveIdleHerdrQueue().length
  if (count === 0) return null
  return (
    <button
      type="button"
      className={css.idle}
      aria-label={`Idle herdr: ${count} need you. Cycle focus. Hotkey F1 or period.`}
      data-tooltip={`Idle herdr · ${count} need you · F1 or .`}
      onClick={cycleIdleHerdr}
    >
      <Hammer aria-hidden="true" />
      {count}
    </button>
  )
}
