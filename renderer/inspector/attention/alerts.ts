import { createStore } from 'zustand/vanilla'
import { isCovered, isInPanel, isTextEditing } from '../../app/page-keys.ts'
import { kernel$ } from '../../app/kernel.ts'
import { focusNode } from '../../app/selection.ts'
import { state$ } from '../../app/state.ts'
import { herdrFacts$ } from '../../herdr/index.ts'
import { cycleNext, observeSignals } from './alert-queue.ts'
import type { AlertKind, AlertQueue, AlertSignal } from './alert-queue.ts'
import { collectAlertSignals } from './alert-signals.ts'
import { heldUp$ } from './held-up.ts'
import { playAlert } from '../../app/alert-sounds.ts'
import { regionRollups$ } from './region-rollups.ts'
import { whenQuiet } from './when-quiet.ts'

/** Changes that belong together are heard as one. */
const GATHER_MS = 50
/** However many agents are held up one after the other: nobody needs to be called more often. */
const SOUND_GAP_MS = 1500

/** Nothing until somebody follows them. */
export const alertQueue$ = createStore<AlertQueue | undefined>()(() => undefined)

const lastPlayed = new Map<AlertKind, number>()

/** Keeps the queue up to date and listens for its keys; answers how to stop. */
export function followAlerts(): () => void {
  const observe = () => observeAlertSignals(currentSignals())
  const observation = whenQuiet(GATHER_MS, observe)
  const stops = [
    regionRollups$.subscribe(observation.ask),
    herdrFacts$.subscribe(observation.ask),
    heldUp$.subscribe((_, before) => {
      // What the kernel finds at its first look is old news.
      if (!before) resetAlertQueue()
      observation.ask()
    }),
    kernel$.subscribe((now, before) => {
      if (now.orphaned !== before.orphaned || now.execution !== before.execution) observation.ask()
    }),
    state$.subscribe((now, before) => now.docVersion !== before.docVersion && observation.ask()),
    observation.stop,
  ]
  window.addEventListener('keydown', onCycleKey, true)
  observe()
  return () => {
    for (const stop of stops) stop()
    window.removeEventListener('keydown', onCycleKey, true)
    resetAlertQueue()
  }
}

const currentSignals = (): readonly AlertSignal[] =>
  collectAlertSignals({
    doc: state$.getState().doc,
    rollups: regionRollups$.getState(),
    execution: kernel$.getState().execution,
    heldUp: heldUp$.getState() ?? [],
    canvasName: state$.getState().canvasName,
    panes: herdrFacts$.getState().byNodeId,
    orphaned: kernel$.getState().orphaned,
  })

export function observeAlertSignals(signals: readonly AlertSignal[], now = Date.now()): void {
  const observed = observeSignals(alertQueue$.getState(), signals, now)
  alertQueue$.setState(observed.queue, true)
  for (const kind of new Set(observed.risen.map((item) => item.kind))) {
    if (now - (lastPlayed.get(kind) ?? -Infinity) < SOUND_GAP_MS) continue
    lastPlayed.set(kind, now)
    playAlert(kind)
  }
}

export function resetAlertQueue(): void {
  alertQueue$.setState(undefined, true)
  lastPlayed.clear()
}

/** Goes to whoever needs the operator next. False when there is nobody to go to. */
export function cycleAlertFocus(): boolean {
  const queue = alertQueue$.getState()
  const next = queue && cycleNext(queue)
  if (!next?.item) return false
  alertQueue$.setState(next.queue, true)
  playAlert('cycle')
  const { nodeId } = next.item
  if (state$.getState().doc.nodes.some(({ id }) => id === nodeId)) focusNode(nodeId!)
  return true
}

/** Before all others: Space would press the button, or the card, that has the focus. */
function onCycleKey(event: KeyboardEvent): void {
  const isCycleKey = event.code === 'Space' || event.code === 'Backquote' || [' ', '`'].includes(event.key)
  if (!isCycleKey || event.repeat || event.metaKey || event.ctrlKey || event.altKey) return
  const isElsewhere = isTextEditing(event.target) || isInPanel(event.target) || isCovered()
  if (isElsewhere || !alertQueue$.getState()?.items.length) return
  event.preventDefault()
  event.stopPropagation()
  cycleAlertFocus()
}
