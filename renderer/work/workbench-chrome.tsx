/*
 * Draws the bar above a zone's panes: a tab for each of its surfaces, a button that cycles the
 * layout, and one that moves the whole zone to the other. It keeps no state of its own. The caller
 * passes the ids, the surfaces behind them are looked up in the dock$ registry, and each press
 * calls a dock action whose result comes back through the subscription.
 */
import type { KeyboardEvent } from 'react'
import { useStore } from 'zustand'
import {
  activateWorkbenchSurface,
  dock$,
  pinWorkbenchSurface,
  setWorkbenchLayout,
  unpinWorkbenchSurface,
} from '../app/dock.ts'
import { surfaceById } from '../app/workbench.ts'
import type { Surface, Zone } from '../app/workbench.ts'
import { Button } from '../ui/button.tsx'
import { Eyebrow } from '../ui/captions.tsx'
import { classNames } from '../ui/class-names.ts'
import { LAYOUTS, nextLayout } from './layouts.ts'
import { useSurfaceLabel } from './surface-label.ts'
import css from './workbench-chrome.module.css'

interface WorkbenchChromeProps {
  zone: Zone
  /** The surfaces of the first and the second pane. */
  paneIds: readonly (string | undefined)[]
  tabs: readonly string[]
  activeId?: string
}

export function WorkbenchChrome({ zone, paneIds, tabs, activeId }: WorkbenchChromeProps) {
  const registry = useStore(dock$, (dock) => dock.registry)
  const layout = zone === 'focus' ? registry.focusLayout : registry.pinnedLayout
  // Surfaces in a pane come first, then the remaining tabs. The Set drops repeats and keeps the
  // first position: pane b with tabs a and b gives b, a. Ids without a surface in the registry,
  // such as that of an empty second pane, are filtered out.
  const surfaces = [...new Set([...paneIds, ...tabs])]
    .map((id) => surfaceById(registry, id ?? ''))
    .filter((surface) => surface !== undefined)

  return (
    <div className={css.chrome}>
      <div
        role="tablist"
        aria-label={`${zone} surfaces`}
        className={css.tabs}
        onKeyDown={moveAlongTabs}
        onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy(deltaY, 0)}
      >
        {surfaces.length === 0 && <Eyebrow>{zone}</Eyebrow>}
        {surfaces.map((surface, index) => (
          <SurfaceTab
            key={surface.id}
            surface={surface}
            isFirst={index === 0}
            isActive={surface.id === activeId}
            isVisible={paneIds.includes(surface.id)}
          />
        ))}
      </div>
      <div className={css.actions}>
        <button
          type="button"
          className={css.layouts}
          title={`Layout: ${layout} (click to cycle)`}
          aria-label={`Layout ${layout}`}
          onClick={() => setWorkbenchLayout(zone, nextLayout(layout))}
        >
          {LAYOUTS.map(({ mode, glyph, title }) => (
            <span key={mode} title={title} data-current={mode === layout || undefined}>
              {glyph}
            </span>
          ))}
        </button>
        {surfaces.length > 0 && <MoveAll zone={zone} surfaces={registry.surfaces} />}
      </div>
    </div>
  )
}

interface SurfaceTabProps {
  surface: Surface
  isFirst: boolean
  isActive: boolean
  isVisible: boolean
}

/**
 * Only the first tab is a stop for the Tab key; the others have -1, which still lets moveAlongTabs
 * focus them. Visible and active differ: with two panes both tabs are marked visible, but only the
 * one matching activeId is selected.
 */
function SurfaceTab({ surface, isFirst, isActive, isVisible }: SurfaceTabProps) {
  const label = useSurfaceLabel(surface)
  return (
    <button
      type="button"
      role="tab"
      aria-selected={isActive}
      tabIndex={isFirst ? 0 : -1}
      className={classNames(css.tab, isVisible && css.visible)}
      title={label}
      onClick={() => activateWorkbenchSurface(surface.id)}
    >
      <Eyebrow size="xs">{surface.kind}</Eyebrow>
      <span className={css.label}>{label}</span>
    </button>
  )
}

function MoveAll({ zone, surfaces }: { zone: Zone; surfaces: readonly Surface[] }) {
  const isFocus = zone === 'focus'
  const move = isFocus ? pinWorkbenchSurface : unpinWorkbenchSurface
  return (
    <Button
      variant="subtle"
      size="xs"
      title={isFocus ? 'Pin all focus surfaces to side dock' : 'Move all pinned surfaces back to focus'}
      onClick={() => {
        // The list is the whole registry, both zones together, so the zone has to be checked for
        // each surface.
        for (const surface of surfaces) if (surface.zone === zone) move(surface.id)
      }}
    >
      {isFocus ? 'Pin all' : 'Unpin all'}
    </Button>
  )
}

/** The arrow keys go from tab to tab; Enter opens one. */
function moveAlongTabs(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
  const tabs = Array.from(event.currentTarget.querySelectorAll<HTMLElement>('[role=tab]'))
  const index = tabs.indexOf(document.activeElement as HTMLElement)
  // The index is -1 when the focus is on no tab. Leaving here also means that the list below has
  // at least one entry.
  if (!step || index < 0) return
  event.preventDefault()
  // Adding the length keeps the remainder from going negative. With three tabs, left from the
  // first gives (0 - 1 + 3) % 3 = 2, the last; right from the last gives (2 + 1 + 3) % 3 = 0.
  tabs[(index + step + tabs.length) % tabs.length]!.focus()
}
