import { listedSubsystems } from './listed.ts'
import { closeSettings } from './settings.ts'
import { state$ } from './state.ts'

/** Keys typed there belong to the text. */
export function isTextEntry(target: EventTarget | null): boolean {
  return (
    target instanceof HTMLElement &&
    (target.isContentEditable || ['INPUT', 'TEXTAREA'].includes(target.tagName))
  )
}

/** The keys that work everywhere on the page; answers how to stop listening. */
export function listenForPageKeys(): () => void {
  window.addEventListener('keydown', onKeyDown)
  return () => window.removeEventListener('keydown', onKeyDown)
}

function onKeyDown(event: KeyboardEvent): void {
  if (event.defaultPrevented || isTextEntry(event.target)) return
  const isUsed =
    leaveSettings(event) ||
    listedSubsystems()
      .toReversed()
      .some(({ onKey }) => onKey?.(event))
  if (isUsed) event.preventDefault()
}

function leaveSettings({ key }: KeyboardEvent): boolean {
  const isOpen = key === 'Escape' && state$.getState().settingsOpen
  if (isOpen) closeSettings()
  return isOpen
}
