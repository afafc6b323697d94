import { outlivesItsCard } from '../../shared/canvas/on-delete.ts'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import type { CanvasChangeListener } from '../canvas/index.ts'
import type { TerminalRouter } from './router.ts'

type Router = Pick<TerminalRouter, 'get' | 'kill' | 'bindCanvas' | 'forget'>

/** So long a deleted card that comes back still shows what its program has printed. */
export const KEPT_MS = 10 * 60_000

/**
 * A program ends with its card, since nothing on the screen could stop it any more. It does so when the canvas is
 * stored without the card: until then the card may come back, whatever happens to the page.
 */
export function endProgramsWithCards(router: Router): CanvasChangeListener {
  const forgetting = new Map<string, NodeJS.Timeout>()
  return (canvasName, { previous, next } = {}) => {
    const before = cardsByBinding(previous)
    const after = cardsByBinding(next)
    const tell = (follow: typeof leave, bindingId: string, card: CanvasNode) =>
      follow(router, bindingId, card, canvasName).catch((error: unknown) =>
        console.error(`[term] the program of ${canvasName}/${card.id} did not follow its card:`, error),
      )
    for (const [bindingId, card] of before) {
      if (after.has(bindingId)) continue
      void tell(leave, bindingId, card)
      // One that outlives its card is asked for again until it has ended.
      const timer = setInterval(() => {
        if (!router.forget(bindingId, { canvasName, nodeId: card.id })) return
        clearInterval(timer)
        forgetting.delete(bindingId)
      }, KEPT_MS).unref()
      forgetting.set(bindingId, timer)
    }
    for (const [bindingId, card] of after) {
      if (before.has(bindingId)) continue
      clearInterval(forgetting.get(bindingId))
      void tell(comeBack, bindingId, card)
    }
  }
}

function cardsByBinding(doc: CanvasDoc | undefined): Map<string, CanvasNode> {
  const cards = (doc?.nodes ?? []).map(
    (node) => [node.devev?.terminal?.bindingId.trim() ?? '', node] as const,
  )
  return new Map(cards.filter(([bindingId]) => bindingId))
}

async function leave(router: Router, bindingId: string, card: CanvasNode, canvasName: string) {
  const session = await sessionOf(router, bindingId, card)
  if (!session) return
  // A copy of the card on another canvas does not own the program.
  const isOwn = session.detached || (session.canvasName === canvasName && session.nodeId === card.id)
  if (!isOwn) return
  if (outlivesItsCard(card.devev?.terminal)) await router.bindCanvas(bindingId, null, session.hostId)
  else await router.kill(bindingId, session.hostId)
}

async function comeBack(router: Router, bindingId: string, card: CanvasNode, canvasName: string) {
  const session = await sessionOf(router, bindingId, card)
  if (session?.detached) await router.bindCanvas(bindingId, { canvasName, nodeId: card.id }, session.hostId)
}

/**
 * What runs here comes first, since a card names a host also on the machine that runs its program. Nothing when another
 * machine does not answer: it ends the program itself as soon as it hears that the card is gone.
 */
async function sessionOf(router: Router, bindingId: string, { devev }: CanvasNode) {
  const session = await router.get(bindingId)
  if (session) return { ...session, hostId: DEFAULT_STATION_HOST_ID }
  return router.get(bindingId, devev?.host).catch(() => undefined)
}
