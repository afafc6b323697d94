import { listedSubsystems } from './subsystem-parts.ts'

/** Keys typed there belong to the text. */
export function isTextEditing(target: EventTarget | null): boolean {
  return (
    target instanceof HTMLElement &&
    (target.isContentEditable || ['INPUT', 'TEXTAREA'].includes(target.tagName))
  )
}

/** Whether what opens just now has to leave the keyboard to a text. One in a parked surface has lost it. */
export function isTyping(): boolean {
  const { activeElement } = document
  return isTextEditing(activeElement) && !activeElement!.closest('[inert]')
}

/** In a panel or an open menu, where plain keys press what has the focus. */
export function isInPanel(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('[role=dialog], [role=listbox], [role=menu]') !== null
}

/** While a dialog lies over the page, no key reaches what is under it. */
export const isCovered = (): boolean => document.querySelector('[aria-modal="true"]') !== null

/** The keys that work everywhere on the page; answers how to stop listening. */
export function listenForPageKeys(): () => void {
  window.addEventListener('keydown', onKeyDown)
  return () => window.removeEventListener('keydown', onKeyDown)
}

function onKeyDown(event: KeyboardEvent): void {
  if (event.defaultPrevented || isTextEditing(event.target) || isCovered()) return
  const isUsed = listedSubsystems()
    .toReversed()
    .some(({ onKey }) => onKey?.(event))
  if (isUsed) event.preventDefault()
}
