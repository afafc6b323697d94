import { nodeKind } from '../../../shared/canvas/kinds.ts'
import { nodeRefOf } from '../../../shared/canvas/node-ref.ts'
import { resolveBrowserOnDelete } from '../../../shared/canvas/on-delete.ts'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import type { CanvasChangeListener } from '../../canvas/index.ts'
import { BROWSER_UI_SESSION_OWNER } from '../types.ts'
import type { BrowserSessionService } from './browser-session-service.ts'

/**
 * The operator's page ends with its card, however that went: nothing on the screen could stop it any more. The agents
 * lose theirs with the edge.
 */
export function endPagesWithCards(
  sessions: Pick<BrowserSessionService, 'destroyOwnerTargetSessions'>,
): CanvasChangeListener {
  return (canvasName, { previous, next } = {}) => {
    const left = new Set(pagesOf(next).map(({ id }) => id))
    for (const { id, devev } of pagesOf(previous)) {
      const ref = nodeRefOf(canvasName, id)
      if (!ref || left.has(id) || resolveBrowserOnDelete(devev?.browser) === 'detach') continue
      try {
        sessions.destroyOwnerTargetSessions(BROWSER_UI_SESSION_OWNER, ref, 'the card of the page is gone')
      } catch (error) {
        console.error(`[browser] a page did not end with its card ${ref}:`, error)
      }
    }
  }
}

const pagesOf = (doc: CanvasDoc | undefined) => (doc?.nodes ?? []).filter((node) => nodeKind(node) === 'page')
