import { useConnection } from '@xyflow/react'
import { useEffect, useMemo, useState } from 'react'
import { useStore } from 'zustand'
import { usePageState } from '../../app/state.ts'
import { pause$ } from '../../cards/pause.ts'
import { demo$ } from '../../demo/index.ts'
import { Eyebrow } from '../../ui/captions.tsx'
import { nextStep, NOBODY_COMES } from './next-step.ts'
import css from './next-step-hint.module.css'

/** Agents take their tasks within seconds. */
const PATIENCE_MS = 10_000

/** Leads to the first task, and says why nothing happens on a canvas with tasks. */
export function NextStepHint() {
  const doc = usePageState((state) => state.doc)
  const canvasName = usePageState((state) => state.canvasName)
  const known = useStore(pause$, (pause) => pause.hydrated && pause.canvasName === canvasName)
  const pause = useStore(pause$, ({ state }) => state)
  const isFiltered = usePageState(({ edgeFilter, flagFilter }) => edgeFilter !== '' || flagFilter !== '')
  // What the edge would allow is said in the same place.
  const isConnecting = useConnection(({ inProgress }) => inProgress)
  const isFilm = useStore(demo$, ({ running }) => running)
  const step = useMemo(() => nextStep(doc, pause), [doc, pause])
  const isOld = useIsOld(step)
  if (!step || !known || isFiltered || isConnecting || isFilm) return null
  if (step.endsWith(NOBODY_COMES) && !isOld) return null
  return (
    <div role="status" className={css.hint}>
      <Eyebrow tone="amber">next</Eyebrow>
      <span>{step}</span>
    </div>
  )
}

function useIsOld(step: string | undefined): boolean {
  const [old, setOld] = useState<string>()
  useEffect(() => {
    const timer = setTimeout(() => setOld(step), PATIENCE_MS)
    return () => clearTimeout(timer)
  }, [step])
  return old === step
}
