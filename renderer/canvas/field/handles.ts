import { Position } from '@xyflow/react'
import type { InternalNode, NodeHandle } from '@xyflow/react'
import type { NodeSide } from '../../../shared/canvas/types.ts'
import type { Point, Size } from '../../app/canvas/placement.ts'
import { HANDLE_SIDES } from '../card-contract.ts'

const HANDLE_SIZE = 9

export const POSITIONS = {
  top: Position.Top,
  right: Position.Right,
  bottom: Position.Bottom,
  left: Position.Left,
} as const

/** Where the handles of a card of this size stand, for the editor, which learns it only from cards in sight. */
export function handlesOf(size: Size): NodeHandle[] {
  return (['source', 'target'] as const).flatMap((type) =>
    HANDLE_SIDES.map((side) => {
      const { x, y } = middleOf(side, size)
      return {
        id: `${type[0]}-${side}`,
        type,
        position: POSITIONS[side],
        x: x - HANDLE_SIZE / 2,
        y: y - HANDLE_SIZE / 2,
        width: HANDLE_SIZE,
        height: HANDLE_SIZE,
      }
    }),
  )
}

/** Where an edge meets the border of a card. */
export interface EdgeEnd extends Point {
  readonly position: Position
}

export function edgeEnd({ internals, measured }: InternalNode, side: NodeSide): EdgeEnd {
  const { width = 0, height = 0 } = measured
  const { x, y } = middleOf(side, { width, height })
  const card = internals.positionAbsolute
  return { x: card.x + x, y: card.y + y, position: POSITIONS[side] }
}

function middleOf(side: NodeSide, { width, height }: Size): Point {
  return {
    top: { x: width / 2, y: 0 },
    right: { x: width, y: height / 2 },
    bottom: { x: width / 2, y: height },
    left: { x: 0, y: height / 2 },
  }[side]
}
