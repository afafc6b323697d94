import { dock$, forgetClosed, herdrSurfaceId, openWorkbenchSurface } from '../app/dock.ts'
import { surfaceById } from '../app/workbench.ts'
import { herdr$ } from './herdr-store.ts'

/** Gives every open view a surface in the dock, with the focused one in front. */
export function syncHerdrWorkbenchSlot(): void {
  const { terminals, focusedNodeId } = herdr$.getState()
  const open = Object.keys(terminals)
  forgetClosed('herdr', open)
  for (const nodeId of open) {
    const id = herdrSurfaceId(nodeId)
    if (nodeId === focusedNodeId || !surfaceById(dock$.getState().registry, id)) {
      openWorkbenchSurface({ id, kind: 'herdr' })
    }
  }
}
