import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { isTextEntry } from '../../app/page-keys.ts'
import { dock$, parseTerminalSurfaceId } from '../../app/dock.ts'
import type { SurfaceBodyProps } from '../../app/subsystem.ts'
import { terminal$ } from './terminals.ts'
import { visiblePanes } from '../../app/workbench.ts'
import { classNames } from '../../ui/class-names.ts'
import css from '../workbench.module.css'
import { TerminalSurface } from './terminal-surface.tsx'

export function TerminalSlot({ surface, zone, onActivate }: SurfaceBodyProps) {
  const slot = useRef<HTMLDivElement>(null)
  const [node] = useState(() => terminal$.getState().openByNodeId[parseTerminalSurfaceId(surface.id) ?? ''])
  const { pane0, pane1 } = visiblePanes(
    useStore(dock$, ({ registry }) => registry),
    zone,
  )
  const isInFront = pane0 === surface.id
  useEffect(() => {
    // The terminal in front takes the keyboard when the panes change, and from nobody who has it.
    const active = document.activeElement
    if (!isInFront || (isTextEntry(active) && !active?.closest('[inert]'))) return
    slot.current?.querySelector('textarea')?.focus({ preventScroll: true })
  }, [isInFront, pane1])
  return (
    <div ref={slot} className={classNames('dock-slot', css.slot)} onMouseDown={onActivate}>
      {node ? <TerminalSurface node={node} /> : <p className={css.unbound}>terminal · unbound</p>}
    </div>
  )
}
