import { useLayoutEffect, useRef } from 'react'
import css from './rows.module.css'

/** The browser takes in a longer piece as a whole whenever its end changes. */
const PIECE_LENGTH = 1500

/**
 * A text that grows at its end. What already stands there is never written again: the operator may be marking or
 * copying it.
 */
export function GrowingText({ text }: { text: string }) {
  const box = useRef<HTMLDivElement>(null)
  const shown = useRef('')
  useLayoutEffect(() => {
    const element = box.current!
    if (!text.startsWith(shown.current) || !element.hasChildNodes()) {
      element.replaceChildren()
      shown.current = ''
    }
    append(element, text.slice(shown.current.length))
    shown.current = text
  }, [text])
  return <div ref={box} className={css.text} />
}

/** A long block ends with a line: that shows, and is copied, as if the next one were part of it. */
function append(element: HTMLElement, text: string): void {
  for (const line of text.split(/(?<=\n)/)) {
    let piece = element.lastChild?.lastChild as Text | null | undefined
    if (!piece || piece.length >= PIECE_LENGTH) {
      const block = piece && !piece.data.endsWith('\n') ? piece.parentElement! : addBlock(element)
      piece = block.appendChild(document.createTextNode(''))
    }
    piece.appendData(line)
  }
}

const addBlock = (element: HTMLElement) => element.appendChild(document.createElement('div'))
