/*
 * Holds the surfaces of the focus zone in one panel over the canvas, and draws nothing when there
 * are none. What it shows comes from the dock$ registry, and closing the panel closes each of
 * those surfaces there. The panel's size goes its own way: it is read from the registry when a
 * panel appears, set as inline styles, and written back when the element changes size.
 */
import { useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import { closeWorkbenchSurface, dock$, setWorkbenchFocusSize } from '../app/dock.ts'
import { surfaceById, visiblePanes } from '../app/workbench.ts'
import type { SurfaceKind } from '../app/workbench.ts'
import { classNames } from '../ui/class-names.ts'
import { FocusSurface } from '../ui/focus-surface.tsx'
import css from './work-focus-shell.module.css'
import { WorkbenchChrome } from './workbench-chrome.tsx'
import { WorkbenchPanes } from './workbench-panes.tsx'

/** The surfaces in the focus zone, over the canvas. */
export function WorkFocusShell() {
  const registry = useStore(dock$, (dock) => dock.registry)
  const surfaces = registry.surfaces.filter((surface) => surface.zone === 'focus')
  const { pane0, pane1, tabs } = visiblePanes(registry, 'focus')
  const holdsOnly = (...kinds: readonly SurfaceKind[]) => surfaces.every(({ kind }) => kinds.includes(kind))
  const measure = holdsOnly('herdr', 'terminal') ? 'terminal' : 'workspace'
  // Stands before the early return because hooks must run on every render. An empty list also
  // passes holdsOnly, so the length check is what turns "no panel" into false.
  const panel = useRememberedSize(surfaces.length > 0 && measure)
  if (surfaces.length === 0) return null

  const front = surfaceById(registry, pane0 ?? '')
  return (
    <FocusSurface
      label={front ? `Workbench · ${front.kind}` : 'Workbench focus'}
      measure={measure}
      height="immersive"
      layer="work"
      contain="parent"
      closeOnEscape={false}
      onClose={() => surfaces.forEach(({ id }) => closeWorkbenchSurface(id))}
      panelRef={panel}
      panelClassName={classNames('focus-surface__panel', css.panel, holdsOnly('chat') && css.chats)}
    >
      <div className={classNames('work-focus-shell', css.shell)}>
        {surfaces.length > 1 && measure !== 'terminal' && (
          <WorkbenchChrome zone="focus" paneIds={[pane0, pane1]} tabs={tabs} activeId={pane0} />
        )}
        <WorkbenchPanes zone="focus" />
      </div>
    </FocusSurface>
  )
}

/** The operator's size of the panel lasts until the page goes. `shown` tells when a panel stands anew. */
function useRememberedSize(shown: string | false) {
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const element = panel.current
    if (!shown || !element) return
    // Read without subscribing: storing a size below must not run this effect again. It runs when
    // `shown` changes, also from one measure to the other.
    const { focusSize } = dock$.getState().registry
    if (focusSize) {
      element.style.width = `${focusSize.width}px`
      element.style.height = `${focusSize.height}px`
    }
    // Dragging the corner writes these styles. A panel that only gives way to a narrow stage keeps them.
    const observer = new ResizeObserver(() => {
      const [width, height] = [element.style.width, element.style.height].map(Number.parseFloat)
      // Without inline sizes parseFloat gives NaN and nothing is stored, so a size from the
      // stylesheet is not taken for the operator's. A style of '640px' gives 640.
      if (width && height) setWorkbenchFocusSize({ width, height })
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [shown])
  return panel
}
