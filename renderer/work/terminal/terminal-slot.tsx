import { useEffect, useRef, useState } from 'react'
import { isTextEntry } from '../../app/page-keys.ts'
import { parseTerminalSurfaceId } from '../../app/dock.ts'
import { terminal$ } from '../../app/terminals.ts'
import { classNames } from '../../ui/class-names.ts'
import { activateAfterPress } from '../activate-after-press.ts'
import type { SurfaceBodyProps } from '../surface-body.tsx'
import css from '../workbench.module.css'
import { TerminalSurface } from './terminal-surface.tsx'

export function TerminalSlot({ surface, visible, onActivate }: SurfaceBodyProps) {
  const slot = useRef<HTMLDivElement>(null)
  const [node] = useState(() => terminal$.getState().openByNodeId[parseTerminalSurfaceId(surface.id) ?? ''])
  useEffect(() => {
    // The terminal that comes into sight takes the keyboard from the one that went, and from nothing else.
    const active = document.activeElement
    if (!visible || (isTextEntry(active) && !active?.closest('[inert]'))) return
    slot.current?.querySelector('textarea')?.focus({ preventScroll: true })
  }, [visible])
  return (
    <div
      ref={slot}
      className={classNames('dock-slot', css.slot)}
      onMouseDown={() => activateAfterPress(onActivate)}
    >
      {node ? <TerminalSurface node={node} /> : <p className={css.unbound}>terminal · unbound</p>}
    </div>
  )
}
