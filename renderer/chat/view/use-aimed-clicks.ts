import { useRef } from 'react'
import type { PointerEvent, MouseEvent } from 'react'

/** Whoever clicks sooner has not seen what lies there now. */
const NOTICED_MS = 500

/**
 * For the box around buttons that come by themselves: one that has just come under the resting pointer, perhaps in place
 * of another one, does not take the click that was meant for that.
 */
export function useAimedClicks() {
  const cameAt = useRef(-Infinity)
  return {
    onPointerOver: ({ timeStamp }: PointerEvent) => void (cameAt.current = timeStamp),
    onPointerMove: ({ timeStamp }: PointerEvent) => {
      // The pointer has come to the button, not the button to the pointer.
      if (timeStamp === cameAt.current) cameAt.current = -Infinity
    },
    onClickCapture: (event: MouseEvent) => {
      if (event.timeStamp - cameAt.current < NOTICED_MS) event.stopPropagation()
    },
  }
}
