import { useLayoutEffect, useRef } from 'react'
import type { ComponentProps, KeyboardEvent } from 'react'

const STEPS: { readonly [key: string]: number | undefined } = {
  ArrowRight: 1,
  ArrowDown: 1,
  ArrowLeft: -1,
  ArrowUp: -1,
}

/** Buttons that belong together. Tab stops at one of them, and the arrow keys go on from there. */
export function KeyRow(props: ComponentProps<'div'>) {
  const row = useRef<HTMLDivElement>(null)
  // The buttons come and go with the selection.
  useLayoutEffect(() => keepOneStop(row.current!))
  const onKeyDown = (event: KeyboardEvent) => {
    const step = STEPS[event.key]
    const buttons = buttonsIn(row.current!)
    const index = buttons.indexOf(event.target as HTMLButtonElement)
    if (!step || index < 0) return
    event.preventDefault()
    const next = buttons[(index + step + buttons.length) % buttons.length]!
    keepOneStop(row.current!, next)
    next.focus()
  }
  return <div ref={row} role="toolbar" onKeyDown={onKeyDown} {...props} />
}

function keepOneStop(row: HTMLElement, wanted?: HTMLElement): void {
  const buttons = buttonsIn(row)
  const stop = wanted ?? buttons.find(({ tabIndex }) => tabIndex === 0) ?? buttons[0]
  for (const button of buttons) {
    const tabIndex = button === stop ? 0 : -1
    if (button.tabIndex !== tabIndex) button.tabIndex = tabIndex
  }
}

/** Not those of a form that a key has opened. */
const KEYS = 'button:not([role=dialog] button)'
const buttonsIn = (row: HTMLElement): readonly HTMLButtonElement[] => [
  ...row.querySelectorAll<HTMLButtonElement>(KEYS),
]
