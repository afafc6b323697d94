import { Position } from '@xyflow/react'
import type { NodeHandle } from '@xyflow/react'
import type { Point, Size } from '../../app/canvas/placement.ts'
import { HANDLE_SIDES } from '../card-contract.ts'

const HANDLE_SIZE = 9
/** How far beyond its rim a handle can be pressed. */
const HANDLE_REACH = 9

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

/** The editor ends edges at the outer rim of a handle; they belong on the card's border. */
export const toBorder = (end: Point, side: Position): Point => outward(end, side, -HANDLE_SIZE / 2)

/** From here on a press is for the edge; any nearer it is for the handle, where the next edge may begin. */
export const pastHandle = (end: Point, side: Position): Point => outward(end, side, HANDLE_REACH)

function outward({ x, y }: Point, side: Position, distance: number): Point {
  switch (side) {
    case Position.Top:
      return { x, y: y - distance }
    case Position.Right:
      return { x: x + distance, y }
    case Position.Bottom:
      return { x, y: y + distance }
    case Position.Left:
      return { x: x - distance, y }
  }
}

export const POSITIONS = {
  top: Position.Top,
  right: Position.Right,
  bottom: Position.Bottom,
  left: Position.Left,
} as const
