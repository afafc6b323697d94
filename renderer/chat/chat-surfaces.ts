import { chatSurfaceId, dock$, openWorkbenchSurface } from '../app/dock.ts'
import type { ChatSurfacePayload } from '../app/dock.ts'
import type { Zone } from '../app/workbench.ts'

export function openDockChat(payload: ChatSurfacePayload, zone: Zone = 'focus'): void {
  const id = chatSurfaceId(payload.nodeId)
  dock$.setState(({ chatById }) => ({ chatById: { ...chatById, [id]: payload } }))
  openWorkbenchSurface({ id, kind: 'chat' }, zone)
}
