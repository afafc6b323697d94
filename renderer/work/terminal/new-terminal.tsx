/*
 * Opens the terminal wizard at a point from anywhere on the page: a window event carries the point
 * to the mounted component, which holds it as state until the wizard closes.
 */
import { useEffect, useState } from 'react'
import type { Point } from '../../app/document/placement.ts'
import { TerminalWizard } from './terminal-wizard.tsx'

/** Its detail is the field position of the new terminal's top left corner. */
const NEW_TERMINAL_EVENT = 'orlend:new-terminal'

export function openTerminalWizard(at: Point): void {
  window.dispatchEvent(new CustomEvent(NEW_TERMINAL_EVENT, { detail: at }))
}

export function NewTerminal() {
  const [anchor, setAnchor] = useState<Point>()
  useEffect(() => {
    const onNew = (event: Event) => setAnchor((event as CustomEvent<Point>).detail)
    window.addEventListener(NEW_TERMINAL_EVENT, onNew)
    return () => window.removeEventListener(NEW_TERMINAL_EVENT, onNew)
  }, [])
  // The anchor is an object, so a point at 0, 0 opens the wizard too.
  return anchor && <TerminalWizard anchor={anchor} onClose={() => setAnchor(undefined)} />
}
