import { Suspense, useEffect } from 'react'
import { TopBar } from '../chrome/top-bar.tsx'
import { Eyebrow, StatusDot } from '../ui/captions.tsx'
import { FailureBoundary } from '../ui/failure-boundary.tsx'
import { TooltipLayer } from '../ui/tooltip-layer.tsx'
import css from './app.module.css'
import { startPage } from './boot.ts'
import { getOrlendApi } from './bridge.ts'
import { ErrorBanner } from './error-banner.tsx'
import { createCanvas, deleteCanvas, openCanvas } from './navigation.ts'
import { listenForPageKeys } from './page-keys.ts'
import { places } from './places.ts'
import type { Place } from './places.ts'
import { usePageState } from './state.ts'
import { StationRoleGate } from './station-role-gate.tsx'

/** Tells the start-up benchmark when the page stood. */
const SURFACE_READY = 'surface-ready'

export function App() {
  useEffect(startPage, [])
  useEffect(listenForPageKeys, [])
  useEffect(() => {
    performance.mark(SURFACE_READY)
    getOrlendApi()?.rendererSurfaceReady?.()
  }, [])

  return (
    <div className={css.page}>
      <TopBar onOpen={openCanvas} onCreate={createCanvas} onDelete={deleteCanvas} />
      <div className={css.row} data-stage>
        <main className={css.stage}>
          <ErrorBanner />
          <Field />
          <Places of={places.stage} />
          <StationRoleGate />
        </main>
        <Places of={places.dock} />
      </div>
      <TooltipLayer />
    </div>
  )
}

function Field() {
  const isOpen = usePageState((state) => state.canvasName !== '')
  const booting = usePageState((state) => state.booting || state.canvasLoading)
  const failed = usePageState(({ canvases, error }) => canvases.length === 0 && error !== '')
  if (isOpen) {
    return (
      <FailureBoundary name="canvas">
        <Suspense fallback={<Opening />}>
          <places.field />
        </Suspense>
      </FailureBoundary>
    )
  }
  if (booting) return <Opening />
  if (failed) {
    return (
      <div className={css.notice}>
        <p>No canvas could be opened.</p>
        <small>The message above says why. Nothing was changed.</small>
      </div>
    )
  }
  return (
    <div className={css.notice}>
      <p>No canvas is open.</p>
      <small>Pick one in the bar above, or make a new one with the plus beside it.</small>
    </div>
  )
}

function Opening() {
  return (
    <div className={css.notice} role="status">
      <span className={css.opening}>
        <StatusDot tone="amber" pulse />
        <Eyebrow>opening station</Eyebrow>
      </span>
    </div>
  )
}

function Places({ of }: { of: readonly Place[] }) {
  return of.map(({ name, Part }) => (
    <FailureBoundary key={name} name={name}>
      <Suspense>
        <Part />
      </Suspense>
    </FailureBoundary>
  ))
}
