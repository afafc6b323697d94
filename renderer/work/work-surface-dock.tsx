/*
 * Draws the pinned zone as a dock beside the canvas, with a separator that changes its width. The
 * width is a fraction kept in the dock$ registry: dragging and the arrow keys both write a new
 * fraction there, and the subscribed component draws it as a percentage.
 */
import type { KeyboardEvent, PointerEvent } from 'react'
import { useStore } from 'zustand'
import { dock$, setWorkbenchPinnedWidthFrac } from '../app/dock.ts'
import {
  MAX_PINNED_WIDTH_FRAC,
  MIN_PINNED_WIDTH_FRAC,
  visiblePanes,
  zoneHasSurfaces,
} from '../app/workbench.ts'
import { classNames } from '../ui/class-names.ts'
import { useFocusReturn } from '../ui/focus-return.ts'
import css from './work-surface-dock.module.css'
import { WorkbenchChrome } from './workbench-chrome.tsx'
import { WorkbenchPanes } from './workbench-panes.tsx'

const KEY_STEP = 0.02

/** The surfaces in the pinned zone, beside the canvas. */
export function WorkSurfaceDock() {
  return useStore(dock$, ({ registry }) => zoneHasSurfaces(registry, 'pinned')) && <Dock />
}

/**
 * Apart from its parent so that it is mounted only while the zone has surfaces, and its hooks
 * begin and end with that.
 */
function Dock() {
  const registry = useStore(dock$, (dock) => dock.registry)
  useFocusReturn()
  const { pane0, pane1, tabs } = visiblePanes(registry, 'pinned')
  // Keeps one decimal: a fraction of 0.3337 becomes 334 and then 33.4.
  const percent = Math.round(registry.pinnedWidthFrac * 1000) / 10
  return (
    <aside
      aria-label="Pinned work surface dock"
      className={classNames('work-surface-dock', css.dock)}
      style={{ width: `${percent}%` }}
    >
      <div
        role="separator"
        aria-orientation="vertical"
        aria-label="Resize pinned dock"
        aria-valuenow={percent}
        aria-valuemin={100 * MIN_PINNED_WIDTH_FRAC}
        aria-valuemax={100 * MAX_PINNED_WIDTH_FRAC}
        tabIndex={0}
        className={css.handle}
        onPointerDown={drag}
        onKeyDown={step}
      />
      <WorkbenchChrome zone="pinned" paneIds={[pane0, pane1]} tabs={tabs} activeId={pane0} />
      <WorkbenchPanes zone="pinned" />
    </aside>
  )
}

function drag(down: PointerEvent<HTMLElement>): void {
  down.preventDefault()
  down.stopPropagation()
  const handle: HTMLElement = down.currentTarget
  const stage = handle.closest<HTMLElement>('[data-stage]')
  // Fixed at the press. Each move is measured from here and not from the move before, so rounding
  // cannot add up.
  const from = dock$.getState().registry.pinnedWidthFrac
  const drag = new AbortController()
  const { signal } = drag
  // Moves keep arriving at the narrow handle after the pointer has left it.
  handle.setPointerCapture(down.pointerId)
  handle.addEventListener(
    'pointermove',
    (move) => {
      const width = stage?.clientWidth ?? window.innerWidth
      // Moving left widens the dock, hence the minus: from 0.4, 100 pixels to the left on a stage
      // of 1000 give 0.5. The check keeps a stage without width from dividing by zero.
      if (width >= 1) setWorkbenchPinnedWidthFrac(from - (move.clientX - down.clientX) / width)
    },
    { signal },
  )
  // Also comes after the button is up, and when something else takes the pointer.
  handle.addEventListener('lostpointercapture', () => drag.abort(), { signal })
}

function step(event: KeyboardEvent): void {
  // Other keys find no entry and keep their usual effect. ArrowLeft widens, as in dragging: 0.4
  // becomes 0.42.
  const wider = { ArrowLeft: KEY_STEP, ArrowRight: -KEY_STEP }[event.key]
  if (!wider) return
  event.preventDefault()
  setWorkbenchPinnedWidthFrac(dock$.getState().registry.pinnedWidthFrac + wider)
}
