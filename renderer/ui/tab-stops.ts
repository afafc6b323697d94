const STOPS = 'a[href], button, input, textarea, select, [tabindex]'

/** What the Tab key reaches, in its order. */
export function tabStops(inside: ParentNode): HTMLElement[] {
  return [...inside.querySelectorAll<HTMLElement>(STOPS)].filter(
    (element) =>
      element.tabIndex >= 0 &&
      !element.matches(':disabled') &&
      !element.closest('[inert]') &&
      element.checkVisibility({ visibilityProperty: true }),
  )
}

/** For a press of the Tab key: behind the last stop comes the first again. */
export function keepFocusInside(
  container: HTMLElement,
  event: Pick<KeyboardEvent, 'shiftKey' | 'preventDefault'>,
): void {
  const stops = tabStops(container)
  const [first, last] = [stops[0], stops.at(-1)]
  const active = document.activeElement
  const leaves = event.shiftKey ? active === first || !stops.includes(active as HTMLElement) : active === last
  if (!leaves && container.contains(active)) return
  event.preventDefault()
  const next = event.shiftKey ? last : first
  next?.focus()
}
