import { Position } from '@xyflow/react'
import type { NodeHandle } from '@xyflow/react'
import type { NodeSide } from '../../../shared/canvas/types.ts'
import type { Size } from '../../app/canvas/placement.ts'
import { HANDLE_SIZE, HANDLE_SIDES } from '../card-contract.ts'

/**
 * Where the handles of a card of this size stand. Told in advance, the field can place edges to cards that
 * it never had to draw and measure.
 */
export function handlesOf({ width, height }: Size): NodeHandle[] {
  const middle = { x: width / 2 - HANDLE_SIZE / 2, y: height / 2 - HANDLE_SIZE / 2 }
  const places: { readonly [Side in NodeSide]: { readonly x: number; readonly y: number } } = {
    top: { x: middle.x, y: -HANDLE_SIZE / 2 },
    right: { x: width - HANDLE_SIZE / 2, y: middle.y },
    bottom: { x: middle.x, y: height - HANDLE_SIZE / 2 },
    left: { x: -HANDLE_SIZE / 2, y: middle.y },
  }
  return (['source', 'target'] as const).flatMap((type) =>
    HANDLE_SIDES.map((side) => ({
      id: `${type[0]}-${side}`,
      type,
      position: POSITIONS[side],
      ...places[side],
      width: HANDLE_SIZE,
      height: HANDLE_SIZE,
    })),
  )
}

export const POSITIONS = {
  top: Position.Top,
  right: Position.Right,
  bottom: Position.Bottom,
  left: Position.Left,
} as const
