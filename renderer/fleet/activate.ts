import type { MouseEvent, PointerEvent } from 'react'

/** For a control that acts when the primary button is released on it, or when a key presses it. */
export function activateOnPointerUp(action: () => void) {
  return {
    onPointerUp: ({ button }: PointerEvent) => {
      if (button === 0) action()
    },
    // A click that a mouse made has acted by now.
    onClick: ({ detail }: MouseEvent) => {
      if (detail === 0) action()
    },
  }
}
