/*
 * Brings the dock's registry in line with the open terminals of the store, once at the start and
 * then after each opening or closing. A sync lets go of closed terminals, places the ones that
 * were just opened, writes the registry once and then clears the zones it has used.
 */
import { dock$, forgetClosed, terminalSurfaceId } from '../../app/dock.ts'
import { openSurface, pinSurface, surfaceById } from '../../app/workbench.ts'
import { terminal$, terminalNodeIds } from './terminals.ts'

/** The dock follows `terminal$`; answers how to stop. */
export function followTerminals(): () => void {
  syncTerminals()
  return terminal$.subscribe((now, before) => {
    // The counter catches an opening that leaves the set of nodes as it was. Clearing the zones
    // changes neither value, so a sync does not start another one.
    if (now.openByNodeId !== before.openByNodeId || now.openSeq !== before.openSeq) syncTerminals()
  })
}

function syncTerminals(): void {
  const { openByNodeId, preferredZoneByNodeId } = terminal$.getState()
  const open = terminalNodeIds()
  forgetClosed('terminal', open)
  // Read only after forgetClosed, which may have changed the registry in the dock.
  let { registry } = dock$.getState()
  for (const nodeId of open) {
    const id = terminalSurfaceId(nodeId)
    // Only a node that was just opened has a zone: the others keep their place.
    const zone = preferredZoneByNodeId[nodeId]
    if (!zone && surfaceById(registry, id)) continue
    registry = openSurface(registry, { id, kind: 'terminal' }, zone).state
    if (zone === 'pinned') registry = pinSurface(registry, id).state
  }
  dock$.setState({ registry })
  if (open.some((nodeId) => nodeId in preferredZoneByNodeId)) {
    terminal$.setState({
      preferredZoneByNodeId: Object.fromEntries(
        Object.entries(preferredZoneByNodeId).filter(([nodeId]) => !(nodeId in openByNodeId)),
      ),
    })
  }
}
