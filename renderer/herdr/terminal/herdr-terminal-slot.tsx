import { parseHerdrSurfaceId } from '../../app/dock.ts'
import type { SurfaceBodyProps } from '../../app/subsystem.ts'

/** The view of one pane in the dock. */
export function HerdrTerminalSlot({ surface }: SurfaceBodyProps) {
  return <p>{parseHerdrSurfaceId(surface.id)}</p>
}
