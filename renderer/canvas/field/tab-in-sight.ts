const CARDS = '.react-flow__node'
const EDGE_BUTTONS = '.react-flow__viewport-portal [role=button]'

/** Tab reaches only the cards and edges in sight: any other would take the view along. Answers how to stop. */
export function keepTabInSight(field: Element): () => void {
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key !== 'Tab') return
    const sight = field.getBoundingClientRect()
    markStops(field.querySelectorAll(CARDS), (card) => overlaps(card, sight))
    markStops(field.querySelectorAll(EDGE_BUTTONS), (button) => contains(sight, button))
  }
  window.addEventListener('keydown', onKeyDown, { capture: true })
  return () => window.removeEventListener('keydown', onKeyDown, { capture: true })
}

function markStops(elements: Iterable<Element>, isInSight: (box: DOMRect) => boolean): void {
  for (const element of elements) {
    element.setAttribute('tabindex', isInSight(element.getBoundingClientRect()) ? '0' : '-1')
  }
}

const overlaps = (a: DOMRect, b: DOMRect): boolean =>
  a.left < b.right && a.right > b.left && a.top < b.bottom && a.bottom > b.top

const contains = (outer: DOMRect, inner: DOMRect): boolean =>
  inner.left >= outer.left &&
  inner.right <= outer.right &&
  inner.top >= outer.top &&
  inner.bottom <= outer.bottom
