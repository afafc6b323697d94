import { useEffect, useState } from 'react'
import type { RefObject } from 'react'
import { flushSync } from 'react-dom'

/** Fills a usual card several times over. */
const FIRST_CHARS = 1000
/** The next step may take some times as long. */
const SLOW_MS = 20

interface Shown {
  readonly text: string
  readonly length: number
  readonly isSlow: boolean
}

/**
 * How much of a text is drawn: as much as its box has room for. One text takes a thousand times as long as another of
 * the same length, and no rule tells which. So each step draws twice as much as the last, and the clock ends it.
 */
export function useShownLength(text: string, box: RefObject<HTMLElement | null>): number {
  const [shown, setShown] = useState<Shown>()
  const { length, isSlow } = shown?.text === text ? shown : { length: FIRST_CHARS, isSlow: false }
  const isDone = isSlow || length >= text.length

  useEffect(() => {
    if (isDone) return
    const element = box.current!
    let last = 0
    const grow = () => {
      const { clientHeight, scrollHeight } = element
      if (clientHeight === 0 || scrollHeight > clientHeight) return
      const start = performance.now()
      const draw = (isSlow: boolean) => flushSync(() => setShown({ text, length: length * 2, isSlow }))
      draw(false)
      void element.scrollHeight
      if (performance.now() - start > SLOW_MS) draw(true)
    }
    // Also when the card is made larger, or comes near enough to be read.
    const observer = new ResizeObserver(async () => {
      const mine = ++last
      // The font that comes later may take much longer than the one that stands in for it.
      await document.fonts.ready
      if (mine === last) grow()
    })
    observer.observe(element)
    return () => {
      observer.disconnect()
      last++
    }
  }, [text, length, isDone, box])
  return length
}
