import { isInPanel } from '../../app/page-keys.ts'
import { tabStops } from '../../ui/tab-stops.ts'

const CARDS = '.react-flow__node'
const EDGE_BUTTONS = '.react-flow__viewport-portal [role=button]'

/**
 * Tab reaches only the cards and edges in sight: any other would take the view along. From the selected card it goes
 * to what can be done with it. Answers how to stop.
 */
export function keepTabInSight(field: Element): () => void {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Tab') return
    const sight = field.getBoundingClientRect()
    markStops(field.querySelectorAll(CARDS), (card) => overlaps(card, sight))
    markStops(field.querySelectorAll(EDGE_BUTTONS), (button) => contains(sight, button))
    goThroughActions(field, event)
  }
  window.addEventListener('keydown', onKeyDown, { capture: true })
  return () => window.removeEventListener('keydown', onKeyDown, { capture: true })
}

/** The toolbar stands behind all cards in the page, or they would cover it; so does what the bar has on the card. */
function goThroughActions(field: Element, event: KeyboardEvent): void {
  const card = field.querySelector(`${CARDS}.selected`)
  const toolbar = field.querySelector('.react-flow__node-toolbar')
  if (!card || !toolbar || isInPanel(document.activeElement)) return
  const stops = tabStops(document)
  const others = stops.filter((stop) => !toolbar.contains(stop))
  const inBar = others.filter((stop) => stop.closest('[data-about-selection]'))
  const end = others.findLastIndex((stop) => card.contains(stop)) + 1
  const order =
    end === 0
      ? others
      : others.filter((stop) => !inBar.includes(stop)).toSpliced(end, 0, ...tabStops(toolbar), ...inBar)
  const next = (all: readonly HTMLElement[]) =>
    all[all.indexOf(document.activeElement as HTMLElement) + (event.shiftKey ? -1 : 1)]
  const goal = next(order)
  if (!goal || goal === next(stops)) return
  event.preventDefault()
  goal.focus()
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
