import { useEffect, useLayoutEffect, useRef, useState } from 'react'

export const MOST_LINES = 12
/** What stands around a question, and a little of what comes before it. */
const AROUND_PX = 72

/**
 * How many lines of each text of a question may show, so that its beginning is in the view together with the answers. What
 * the operator has opened stays as it is.
 */
export function useFittingLines() {
  const box = useRef<HTMLDivElement>(null)
  const [shown, setShown] = useState({ lines: MOST_LINES })
  useLayoutEffect(() => {
    const room = viewOf(box.current!).clientHeight - AROUND_PX
    if (shown.lines > 1 && box.current!.offsetHeight > room) setShown({ lines: shown.lines - 1 })
  }, [shown])
  useEffect(() => {
    const question = box.current!
    const sizes = new ResizeObserver(() => {
      if (!question.querySelector('details[open]')) setShown({ lines: MOST_LINES })
    })
    sizes.observe(viewOf(question))
    return () => sizes.disconnect()
  }, [])
  return { box, lines: shown.lines }
}

const viewOf = (element: HTMLElement): Element => element.closest('[role=log]')!
