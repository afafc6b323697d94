import type { KeyboardEvent, MouseEvent, PointerEvent } from 'react'

/** What the pointer went down on and has not left since. */
let pressed: EventTarget | undefined

/** For a control that acts when the primary button is released on it, or when a key presses it. */
export function activateOnPointerUp(action: () => void) {
  return {
    onPointerDown: ({ currentTarget }: PointerEvent) => {
      pressed = currentTarget
    },
    onPointerLeave: () => {
      pressed = undefined
    },
    onPointerUp: ({ button, currentTarget }: PointerEvent) => {
      // Somebody who selects text and releases the mouse over "New Box" does not want a new machine.
      const isMeant = button === 0 && pressed === currentTarget
      pressed = undefined
      if (isMeant) action()
    },
    // Held down it would press again as soon as the control is free: "Resume" stands where "Stop" was.
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key === 'Enter' && event.repeat) event.preventDefault()
    },
    // A click that a mouse made has acted by now.
    onClick: ({ detail }: MouseEvent) => {
      if (detail === 0) action()
    },
  }
}
