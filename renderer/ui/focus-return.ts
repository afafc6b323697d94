import { useEffect, useState } from 'react'

/** What has the focus, or had it until it was disabled. */
let holder: EventTarget | null = null

/** A control that waits for an answer gets the focus with that answer. */
export function giveFocus(element: Element | null): void {
  if (!(element instanceof HTMLElement)) return
  element.focus({ preventScroll: true })
  holder = element
}

/** When what calls this is gone, the focus is back where it was, unless it went on to something new. */
export function useFocusReturn(): void {
  const [before] = useState(() => document.activeElement)
  useEffect(
    () => () => {
      if (document.activeElement === document.body) giveFocus(before)
    },
    [before],
  )
}

/** The browser takes the focus from a control that is disabled for a while, and never gives it back. */
export function keepFocusOfDisabled(): () => void {
  const onFocus = ({ target }: FocusEvent) => void (holder = target)
  const onPress = () => void (holder = null)
  const enabled = new MutationObserver((changes) => {
    const isFree = document.activeElement === document.body
    if (isFree && changes.some(({ target }) => target === holder)) giveFocus(holder as Element)
  })
  document.addEventListener('focusin', onFocus)
  document.addEventListener('pointerdown', onPress, true)
  enabled.observe(document, { subtree: true, attributeFilter: ['disabled'] })
  return () => {
    document.removeEventListener('focusin', onFocus)
    document.removeEventListener('pointerdown', onPress, true)
    enabled.disconnect()
  }
}
