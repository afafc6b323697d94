/*
 * Lays out the page and connects it to the application. `App` starts the connections when it
 * mounts and puts the placed parts around the stage, while `Field` reads the page state to fill
 * the stage with the open canvas, a waiting sign or a notice.
 */
import { useEffect } from 'react'
import { Eyebrow, StatusDot } from '../ui/captions.tsx'
import { keepFocusOfDisabled } from '../ui/focus-return.ts'
import { TooltipLayer } from '../ui/tooltip-layer.tsx'
import css from './app.module.css'
import { startPage } from './boot.ts'
import { getOrlendApi } from './bridge.ts'
import { ErrorBanner } from './error-banner.tsx'
import { listSubsystems } from './subsystem-parts.ts'
import { listenForPageKeys } from './page-keys.ts'
import { Placed } from './placed.tsx'
import { usePageState } from './state.ts'
import { StationRoleGate } from './station-role-gate.tsx'
import { subsystems } from './subsystems.ts'

// Must run before `App` mounts, because `startPage` asks for the listed subsystems and starts them
// then.
listSubsystems(subsystems)

export function App() {
  useEffect(startPage, [])
  useEffect(listenForPageKeys, [])
  useEffect(keepFocusOfDisabled, [])
  // Effects run in the order written, so the page has its listeners in place before this call.
  useEffect(() => getOrlendApi()?.rendererSurfaceReady?.(), [])

  return (
    <div className={css.page}>
      <Placed at="top" />
      <div className={css.row} data-stage>
        <main className={css.stage}>
          <ErrorBanner />
          <Field />
          <Placed at="stage" />
          <StationRoleGate />
        </main>
        <Placed at="dock" />
      </div>
      <TooltipLayer />
    </div>
  )
}

/**
 * The order of the checks decides: an open canvas stays on show while `canvasLoading` is set, and
 * a Remote with an empty list and an error shows the failure, not its waiting notice.
 */
function Field() {
  const isOpen = usePageState((state) => state.canvasName !== '')
  const booting = usePageState((state) => state.booting || state.canvasLoading)
  // An error beside a filled list is no failure here, since one of those canvases can still be
  // picked.
  const failed = usePageState(({ canvases, error }) => canvases.length === 0 && error !== '')
  const isRemote = usePageState(({ settings }) => settings.station.role === 'remote')
  if (isOpen) return <Placed at="field" fallback={<Opening />} />
  if (booting) return <Opening />
  if (failed) {
    return (
      <div className={css.notice}>
        <p>No canvas could be opened.</p>
        <small>The message above says why. Nothing was changed.</small>
      </div>
    )
  }
  if (isRemote) {
    return (
      <div className={css.notice} role="status">
        <p>This machine is a Remote.</p>
        <small>The canvases of its Ruvoded Center show here as soon as they arrive.</small>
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
