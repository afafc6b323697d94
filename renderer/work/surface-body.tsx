/*
 * Draws a work surface with the body registered for its kind, or a notice with a Close button when
 * there is none, so that the surface can still be dismissed.
 */
import { closeWorkbenchSurface } from '../app/dock.ts'
import { surfacePart } from '../app/subsystem-parts.ts'
import type { SurfaceBodyProps } from '../app/subsystem.ts'
import { Button } from '../ui/button.tsx'
import css from './workbench.module.css'

export function SurfaceBody(props: SurfaceBodyProps) {
  const { id, kind } = props.surface
  const Body = surfacePart(kind)?.Body
  if (Body) return <Body {...props} />
  return (
    <div className={css.unbound}>
      <p>{kind} · unavailable</p>
      <Button onClick={() => closeWorkbenchSurface(id)}>Close</Button>
    </div>
  )
}
