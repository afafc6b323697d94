import { useEffect, useState } from 'react'

/** When what calls this is gone, the focus is back where it was, unless it went on to something new. */
export function useFocusReturn(): void {
  const [before] = useState(() => document.activeElement)
  useEffect(
    () => () => {
      const isFree = document.activeElement === document.body
      if (isFree && before instanceof HTMLElement) before.focus({ preventScroll: true })
    },
    [before],
  )
}
