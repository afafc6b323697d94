/*
 * Compares the agents on a canvas before and after a change and, without holding up the caller,
 * closes the chats of those with no card left on any canvas; a failure is only logged.
 */
import { nodeKind } from '../../shared/canvas/kinds.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type { CanvasChangeListener, LiveDocument } from '../canvas/index.ts'
import type { ChatService } from './chat-service.ts'

/**
 * A conversation ends with the last card of its agent, however that went: nothing on the screen could stop it any more.
 */
export function endChatsWithCards(
  chats: Pick<ChatService, 'closeOn'>,
  canvases: () => Promise<readonly LiveDocument[]>,
): CanvasChangeListener {
  const end = async (gone: ReadonlySet<string>) => {
    // Read after the change and across all canvases: an agent whose card vanished here but who has
    // another elsewhere keeps its chat.
    const left = new Set((await canvases()).flatMap(({ doc }) => [...agentsOf(doc)]))
    chats.closeOn((_host, agentKey) => gone.has(agentKey) && !left.has(agentKey), 'its card was deleted')
  }
  return (canvasName, { previous, next } = {}) => {
    const gone = agentsOf(previous).difference(agentsOf(next))
    if (gone.size === 0) return
    end(gone).catch((error: unknown) =>
      console.error(`[chat] conversations did not end with their cards on ${canvasName}:`, error),
    )
  }
}

const agentsOf = (doc: CanvasDoc | undefined): Set<string> =>
  new Set(
    (doc?.nodes ?? []).flatMap((node) =>
      nodeKind(node) === 'agent' ? (node.devev?.entity?.name ?? []) : [],
    ),
  )
