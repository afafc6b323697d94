import { useEffect, useRef } from 'react'
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { dock$ } from '../../../app/dock.ts'
import { isTyping } from '../../../app/page-keys.ts'
import type { SurfaceBodyProps } from '../../../app/subsystem.ts'
import { visiblePanes } from '../../../app/workbench.ts'
import { classNames } from '../../../ui/class-names.ts'
import css from '../../workbench.module.css'

/** Where a terminal stands in the workbench. */
export function TerminalPlace({
  surface,
  zone,
  onActivate,
  children,
}: SurfaceBodyProps & { children: ReactNode }) {
  const place = useRef<HTMLDivElement>(null)
  const { pane0, pane1 } = visiblePanes(
    useStore(dock$, ({ registry }) => registry),
    zone,
  )
  const isInFront = pane0 === surface.id
  useEffect(() => {
    // The terminal in front takes the keyboard when the panes change, and from nobody who has it.
    if (!isInFront || isTyping()) return
    place.current?.querySelector('textarea')?.focus({ preventScroll: true })
  }, [isInFront, pane1])
  return (
    <div ref={place} className={classNames('dock-slot', css.slot)} onMouseDown={onActivate}>
      {children}
    </div>
  )
}
