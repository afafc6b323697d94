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
