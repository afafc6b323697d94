import { lazy, useState } from 'react'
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

type Body = ComponentType<SurfaceBodyProps>

/** What shows a surface of each kind. A new kind adds its row here. */
const bodies: { readonly [Kind in SurfaceKind]?: () => Body } = {
  terminal: fetched(async () => (await import('./terminal/terminal-slot.tsx')).TerminalSlot),
}

/**
 * Comes when the page has nothing else to do. React shows what it has to wait for 0.3 s late, and what somebody types
 * into a new surface until then is lost.
 */
function fetched(load: () => Promise<Body>): () => Body {
  let body: Body | undefined
  const fetch = async () => ({ default: (body = await load()) })
  const late = lazy(fetch)
  requestIdleCallback(() => void fetch().catch(() => undefined))
  return () => body ?? late
}

export function SurfaceBody(props: SurfaceBodyProps) {
  const [Body] = useState(() => bodies[props.surface.kind]?.())
  if (Body) return <Body {...props} />
  return (
    <div className={css.unbound}>
      <p>{props.surface.kind} · unavailable</p>
      <Button onClick={() => closeWorkbenchSurface(props.surface.id)}>Close</Button>
    </div>
  )
}
