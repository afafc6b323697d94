import type { CanvasNode } from '../../shared/canvas/types.ts'
import { nodeTitle } from '../app/document/node-text.ts'
import { chatSurfaceId, dock$, openWorkbenchSurface } from '../app/dock.ts'
import type { ChatSurfacePayload } from '../app/dock.ts'
import type { Zone } from '../app/workbench.ts'
import { agentKeyOf } from './chat-coarse.ts'

/** Agents in a terminal of this station are talked to there. */
export const chatAgentKeyOf = (node: CanvasNode): string | undefined =>
  node.devev?.terminal?.harness ? undefined : agentKeyOf(node)

/** Does nothing for a node that stands for no agent to talk to. */
export function openChatSurface(node: CanvasNode): void {
  const agentKey = chatAgentKeyOf(node)
  if (agentKey) openDockChat({ agentKey, title: nodeTitle(node), nodeId: node.id })
}

export function openDockChat(payload: ChatSurfacePayload, zone: Zone = 'focus'): void {
  const id = chatSurfaceId(payload.nodeId)
  dock$.setState(({ chatById }) => ({ chatById: { ...chatById, [id]: payload } }))
  openWorkbenchSurface({ id, kind: 'chat' }, zone)
}
