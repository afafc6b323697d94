import { lazy } from 'react'
import type { ComponentType } from 'react'
import { closeWorkbenchSurface } from '../app/dock.ts'
import type { Surface, SurfaceKind, Zone } from '../app/workbench.ts'
import { Button } from '../ui/button.tsx'
import css from './workbench.module.css'

export interface SurfaceBodyProps {
  readonly surface: Surface
  readonly zone: Zone
  /** Whether it stands in a pane. A parked surface goes on, out of sight. */
  readonly visible: boolean
  /** Brings the surface to the front of its zone. */
  readonly onActivate: () => void
}

/** What shows a surface of each kind. A new kind adds its row here. */
const bodies: { readonly [Kind in SurfaceKind]?: ComponentType<SurfaceBodyProps> } = {
  terminal: lazy(async () => ({ default: (await import('./terminal/terminal-slot.tsx')).TerminalSlot })),
}

export function SurfaceBody(props: SurfaceBodyProps) {
  const Body = bodies[props.surface.kind]
  if (Body) return <Body {...props} />
  return (
    <div className={css.unbound}>
      <p>{props.surface.kind} · unavailable</p>
      <Button onClick={() => closeWorkbenchSurface(props.surface.id)}>Close</Button>
    </div>
  )
}
