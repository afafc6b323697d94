import { Position } from '@xyflow/react'
import type { NodeHandle } from '@xyflow/react'
import type { Point, Size } from '../../app/canvas/placement.ts'
import { HANDLE_SIDES } from '../card-contract.ts'

const HANDLE_SIZE = 9
/** How far from the card's border a handle can be pressed. */
export const HANDLE_REACH = 13.5

/**
 * Where the handles of a card of this size stand, just as the editor measures them once it draws the card.
 * Told in advance, it can draw edges to cards that are out of sight.
 */
export function handlesOf({ width, height }: Size): NodeHandle[] {
  const middles = {
    top: { x: width / 2, y: 0 },
    right: { x: width, y: height / 2 },
    bottom: { x: width / 2, y: height },
    left: { x: 0, y: height / 2 },
  }
  return (['source', 'target'] as const).flatMap((type) =>
    HANDLE_SIDES.map((side) => ({
      id: `${type[0]}-${side}`,
      type,
      position: POSITIONS[side],
      x: middles[side].x - HANDLE_SIZE / 2,
      y: middles[side].y - HANDLE_SIZE / 2,
      width: HANDLE_SIZE,
      height: HANDLE_SIZE,
    })),
  )
}

/** The editor ends edges at the outer rim of a handle. Answers the point so far out from the card's border. */
export function fromBorder({ x, y }: Point, side: Position, distance: number): Point {
  const outward = distance - HANDLE_SIZE / 2
  switch (side) {
    case Position.Top:
      return { x, y: y - outward }
    case Position.Right:
      return { x: x + outward, y }
    case Position.Bottom:
      return { x, y: y + outward }
    case Position.Left:
      return { x: x - outward, y }
  }
}

export const POSITIONS = {
  top: Position.Top,
  right: Position.Right,
  bottom: Position.Bottom,
  left: Position.Left,
} as const
