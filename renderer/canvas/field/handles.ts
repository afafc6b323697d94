import { Position } from '@xyflow/react'
import type { NodeHandle } from '@xyflow/react'
import type { Size } from '../../app/canvas/placement.ts'
import { HANDLE_SIDES } from '../card-contract.ts'

/**
 * Where edges meet a card of this size. Told in advance, the field can draw edges to cards that it never had
 * to draw and measure.
 */
export function handlesOf({ width, height }: Size): NodeHandle[] {
  const places = {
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
      ...places[side],
      width: 0,
      height: 0,
    })),
  )
}

export const POSITIONS = {
  top: Position.Top,
  right: Position.Right,
  bottom: Position.Bottom,
  left: Position.Left,
} as const
