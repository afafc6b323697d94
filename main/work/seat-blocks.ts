import type { CanvasDoc, NodeRef } from '../../shared/canvas/types.ts'
import type { SeatBlock } from './control-operations.ts'
import { requestStillBlocking } from './policies.ts'

/**
 * The agents that have asked the operator and stop until they are answered. A seat has one question at a time. After a
 * restart all may go on, and ask again if they have to.
 */
export function createSeatBlocks() {
  const blocks = new Map<string, SeatBlock>()
  const keyOf = ({ canvasName, nodeId }: NodeRef) => `${canvasName}\0${nodeId}`
  return {
    markSeatBlocked: (block: SeatBlock): SeatBlock => {
      blocks.set(keyOf(block), block)
      return block
    },
    /** The canvas says whether the question is still open, whoever has answered it. */
    liveSeatBlock: (canvasName: string, nodeId: string, doc: CanvasDoc): SeatBlock | undefined => {
      const key = keyOf({ canvasName, nodeId })
      const block = blocks.get(key)
      if (block === undefined || requestStillBlocking(doc, block)) return block
      blocks.delete(key)
      return undefined
    },
  }
}

/** What a blocked agent is told. */
export const stopDirectiveFromBlock = ({ requestId, target, brief }: SeatBlock) => ({
  action: 'stop',
  reason: 'awaiting_operator',
  requestId,
  target,
  brief,
  message: `Seat is blocked waiting on request ${requestId}. Stop work until the operator answers — do not thrash tools.`,
  next_step:
    'Wait for the operator to answer the request on the canvas, then retry work ops (or call orlend onboard).',
})
