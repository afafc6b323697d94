import { useConnection } from '@xyflow/react'
import { useMemo } from 'react'
import { useStore } from 'zustand'
import { damagedCanvas } from '../../app/document/admission.ts'
import { kernel$ } from '../../app/kernel.ts'
import { usePageState } from '../../app/state.ts'
import { pause$ } from '../../cards/pause.ts'
import { demo$ } from '../../demo/index.ts'
import { Eyebrow } from '../../ui/captions.tsx'
import { nextStep } from './next-step.ts'
import css from './next-step-hint.module.css'

/** Leads to the first task, and says why nothing happens on a canvas with tasks. */
export function NextStepHint() {
  const doc = usePageState((state) => state.doc)
  const canvasName = usePageState((state) => state.canvasName)
  const known = useStore(pause$, (pause) => pause.hydrated && pause.canvasName === canvasName)
  const pause = useStore(pause$, ({ state }) => state)
  const isFiltered = usePageState(({ edgeFilter, flagFilter }) => edgeFilter !== '' || flagFilter !== '')
  // What the edge would allow is said in the same place.
  const isConnecting = useConnection(({ inProgress }) => inProgress)
  // On a Remote nobody can take these steps: its canvases are drawn on the Ruvoded Center.
  const isRemote = usePageState(({ settings }) => settings.station.role === 'remote')
  const isDamaged = usePageState((state) => damagedCanvas(state) !== undefined)
  // The film shows tasks that no agent is to do, also after its end.
  const isFilm = useStore(demo$, ({ running, total }) => running || total > 0)
  const heldUp = useStore(kernel$, (kernel) => kernel.heldUp)
  const step = useMemo(() => {
    const here = heldUp?.filter((one) => one.canvasName === canvasName)
    return nextStep(doc, pause, here)
  }, [doc, pause, heldUp, canvasName])
  if (!step || !known || isFiltered || isConnecting || isRemote || isDamaged || isFilm) return null
  return (
    <div role="status" data-field-notice="" className={css.hint}>
      <Eyebrow tone="amber">next</Eyebrow>
      <span>{step}</span>
    </div>
  )
}
