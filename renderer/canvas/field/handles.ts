import { Position } from '@xyflow/react'
import type { InternalNode, NodeHandle } from '@xyflow/react'
import type { NodeSide } from '../../../shared/canvas/types.ts'
import type { Point, Rectangle, Size } from '../../app/document/placement.ts'
import { SIDES } from '../../app/document/edges.ts'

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
    SIDES.map((side) => {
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

export function edgeEnd(card: Rectangle, side: NodeSide): EdgeEnd {
  const { x, y } = middleOf(side, card)
  return { x: card.x + x, y: card.y + y, position: POSITIONS[side] }
}

export function boxOf({ internals, measured }: InternalNode): Rectangle {
  const { width = 0, height = 0 } = measured
  return { ...internals.positionAbsolute, width, height }
}

/** How far apart two ends are that face each other; no limit when they do not. */
export function roomBetween(a: EdgeEnd, b: EdgeEnd): number {
  const rooms: { readonly [positions: string]: number | undefined } = {
    'right left': b.x - a.x,
    'left right': a.x - b.x,
    'bottom top': b.y - a.y,
    'top bottom': a.y - b.y,
  }
  const room = rooms[`${a.position} ${b.position}`] ?? 0
  return room > 0 ? room : Infinity
}

/** The side of a card that looks at the other one: the side with more room between them. */
export function facingSide(card: Rectangle, other: Rectangle): NodeSide {
  const rooms = {
    right: other.x - (card.x + card.width),
    left: card.x - (other.x + other.width),
    bottom: other.y - (card.y + card.height),
    top: card.y - (other.y + other.height),
  }
  const sides = ['right', 'left', 'bottom', 'top'] as const
  return sides.reduce((best, side) => (rooms[side] > rooms[best] ? side : best))
}

function middleOf(side: NodeSide, { width, height }: Size): Point {
  return {
    top: { x: width / 2, y: 0 },
    right: { x: width, y: height / 2 },
    bottom: { x: width / 2, y: height },
    left: { x: 0, y: height / 2 },
  }[side]
}
