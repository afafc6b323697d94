import { isOwnMenuKey } from '../ui/key-hint.ts'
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
  if (isSelectAll(event) && isOnCanvas(event.target as Element)) return event.preventDefault()
  if (isOwnMenuKey(event)) return openMenuAt(event.target as Element)
  const isUsed = listedSubsystems()
    .toReversed()
    .some(({ onKey }) => onKey?.(event))
  if (isUsed) event.preventDefault()
}

/** As the browser does it for a key: no button is pressed, and the place is that of the element. */
function openMenuAt(target: Element): void {
  const { x, y, width, height } = target.getBoundingClientRect()
  const place = { clientX: x + width / 2, clientY: y + height / 2 }
  target.dispatchEvent(
    new PointerEvent('contextmenu', { bubbles: true, cancelable: true, button: -1, ...place }),
  )
}

const isSelectAll = ({ key, ctrlKey, metaKey }: KeyboardEvent): boolean =>
  (ctrlKey || metaKey) && key.toLowerCase() === 'a'

/** There it would mark what nobody sees, and whatever opens next. Text that was clicked has no focus, but the caret. */
function isOnCanvas(target: Element): boolean {
  const clicked = target === document.body ? getSelection()?.anchorNode?.parentElement : undefined
  const place = clicked ?? target
  const field = document.querySelector('.react-flow')
  return !isInPanel(place) && (place.contains(field) || field?.contains(place) === true)
}
