/*
 * Draws the surfaces of one zone from the registry in dock$. WorkbenchPanes walks the zone's order
 * of use and gives each surface a Pane at place 0, at place 1 or out of sight. A parked Pane stays
 * mounted but inert and hidden from screen readers, so its body keeps its state. Activating and
 * closing go back to the dock, and the changed registry draws the zone anew.
 */
import { Suspense, useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import { activateWorkbenchSurface, closeWorkbenchSurface, dock$ } from '../app/dock.ts'
import { surfaceById, visiblePanes } from '../app/workbench.ts'
import type { Surface, Zone } from '../app/workbench.ts'
import { classNames } from '../ui/class-names.ts'
import { FailureBoundary } from '../ui/failure-boundary.tsx'
import { activateAfterPress } from './activate-after-press.ts'
import { SurfaceBody } from './surface-body.tsx'
import css from './workbench.module.css'

/** All surfaces of a zone: one or two in sight, the others parked so that they lose nothing. */
export function WorkbenchPanes({ zone }: { zone: Zone }) {
  const registry = useStore(dock$, (dock) => dock.registry)
  const [mru, layout] =
    zone === 'focus' ? [registry.focusMru, registry.focusLayout] : [registry.pinnedMru, registry.pinnedLayout]
  const { pane0, pane1 } = visiblePanes(registry, zone)
  if (mru.length === 0) return null
  return (
    <div className={classNames('workbench-panes', css.panes)} data-layout={pane1 ? layout : 'solo'}>
      {mru.map((id) => {
        // An id in the order of use that has no surface in the registry draws nothing. The id is
        // also the key of its Pane, so a change of order moves the mounted pane instead of making
        // a new one.
        const surface = surfaceById(registry, id)
        if (!surface) return null
        const pane = id === pane0 ? '0' : id === pane1 ? '1' : undefined
        return <Pane key={id} surface={surface} zone={zone} pane={pane} />
      })}
    </div>
  )
}

interface PaneProps {
  surface: Surface
  zone: Zone
  /** Its place in sight. */
  pane: '0' | '1' | undefined
}

function Pane({ surface, zone, pane }: PaneProps) {
  const { id, kind } = surface
  const box = useRef<HTMLDivElement>(null)
  // Runs when the place changes, not at each drawing. The body is the active element only while
  // nothing else has the focus, so a field in use keeps the keyboard.
  useEffect(() => {
    // The button that moved the surface here, or closed the one before it, is gone with the keyboard.
    if (pane === '0' && document.activeElement === document.body) box.current!.focus({ preventScroll: true })
  }, [pane])
  return (
    <div
      ref={box}
      className={classNames('workbench-pane', css.pane, !pane && css.parked)}
      data-pane={pane}
      tabIndex={-1}
      aria-hidden={!pane || undefined}
      inert={!pane}
    >
      <FailureBoundary name={kind} onClose={() => closeWorkbenchSurface(id)}>
        <Suspense>
          <SurfaceBody
            surface={surface}
            zone={zone}
            visible={pane !== undefined}
            onActivate={() => activateAfterPress(() => activateWorkbenchSurface(id))}
          />
        </Suspense>
      </FailureBoundary>
    </div>
  )
}
