import { useLayoutEffect, useRef } from 'react'
import css from './rows.module.css'

/** The browser lays out a whole block anew whenever its end changes. */
const BLOCK_LENGTH = 1500
/** Nobody reads a longer one, and it would hold up the page for seconds. */
const LONGEST_LINE = 20_000

/**
 * A text that grows at its end. What already stands there is never written again: the operator may be marking or
 * copying it.
 */
export function GrowingText({ text }: { text: string }) {
  const box = useRef<HTMLDivElement>(null)
  const shown = useRef<Shown>({ text: '', blockStart: 0 })
  useLayoutEffect(() => {
    const element = box.current!
    if (!element.hasChildNodes() || !text.startsWith(shown.current.text)) {
      element.replaceChildren()
      shown.current = { text: '', blockStart: 0 }
    }
    shown.current = append(element, shown.current, text)
  }, [text])
  return <div ref={box} className={css.text} />
}

interface Shown {
  readonly text: string
  /** Where its last block begins. */
  readonly blockStart: number
}

/** A block ends with a line: that shows, and is copied, as if the next one were part of it. */
function append(element: HTMLElement, shown: Shown, text: string): Shown {
  let { blockStart } = shown
  let at = shown.text.length
  while (at < text.length) {
    const lineEnd = text.indexOf('\n', Math.max(at, blockStart + BLOCK_LENGTH)) + 1
    const end = Math.min(lineEnd || text.length, blockStart + LONGEST_LINE)
    const block = at === blockStart ? document.createElement('div') : element.lastElementChild!
    // A piece of its own: to write on in the one before takes the browser much longer.
    block.append(text.slice(at, end))
    if (at === blockStart) element.append(block)
    if (end === lineEnd || end === blockStart + LONGEST_LINE) blockStart = end
    at = end
  }
  return { text, blockStart }
}
