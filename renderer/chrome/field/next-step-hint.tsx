import { useConnection } from '@xyflow/react'
import { useMemo } from 'react'
import { useStore } from 'zustand'
import { usePageState } from '../../app/state.ts'
import { pause$ } from '../../canvas/cards/pause.ts'
import { Eyebrow } from '../../ui/captions.tsx'
import { nextStep, NOBODY_COMES } from './next-step.ts'
import css from './next-step-hint.module.css'

/** Leads to the first task, and says why nothing happens on a paused canvas. */
export function NextStepHint() {
  const doc = usePageState((state) => state.doc)
  const canvasName = usePageState((state) => state.canvasName)
  const known = useStore(pause$, (pause) => pause.hydrated && pause.canvasName === canvasName)
  const playing = useStore(pause$, ({ state }) => state.playing)
  const isFiltered = usePageState(({ edgeFilter, flagFilter }) => edgeFilter !== '' || flagFilter !== '')
  // What the edge would allow is said in the same place.
  const isConnecting = useConnection(({ inProgress }) => inProgress)
  const step = useMemo(() => nextStep(doc, playing), [doc, playing])
  if (!step || !known || isFiltered || isConnecting) return null
  return (
    <div key={step} role="status" className={css.hint} data-late={step.endsWith(NOBODY_COMES) || undefined}>
      <Eyebrow tone="amber">next</Eyebrow>
      <span>{step}</span>
    </div>
  )
}
