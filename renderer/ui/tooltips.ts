/**
 * Runs one tooltip for the whole document through delegated listeners. Pointer and focus events
 * look up the nearest trigger, show commits at once or after a short delay, and each change is
 * reported through a callback. The receiver renders the text, measures it and asks placeTooltip
 * for the position. Meanwhile an observer moves native titles into an attribute of our own and
 * rechecks the active tooltip when the page changes. The state lives in the closure of
 * startTooltips, until its stop function is called.
 */
export const TOOLTIP_ID = 'orlend-tooltip'
const SHOW_DELAY_MS = 20
/**
 * Counts from the moment a tooltip appeared, not from when it was hidden. If one appeared at 1000
 * ms, a neighbour entered at 1200 shows at once, and one entered at 1300 waits for SHOW_DELAY_MS.
 */
const TRANSIT_GRACE_MS = 280
const VIEWPORT_GUTTER = 8

const TRIGGERS = [
  '[data-tooltip]',
  '[data-orlend-tooltip]',
  '[title]',
  'button[aria-label]',
  'a[aria-label]',
  "[role='button'][aria-label]",
  "[role='tab'][aria-label]",
  "[role='option'][aria-label]",
].join(',')

export interface ActiveTooltip {
  readonly target: Element
  readonly text: string
}

/** Watches the whole document and reports which tooltip shows; answers the stop function. */
export function startTooltips(onChange: (active: ActiveTooltip | undefined) => void): () => void {
  let active: ActiveTooltip | undefined
  // The element whose delay is running; commit gives up when this has changed in the meantime.
  let pending: Element | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  // Minus infinity makes the first tooltip wait, as no grace period can be running yet.
  let appearedAt = -Infinity
  let lastByPointer = false
  // Remembered because the press hides the tooltip. If the element has `data-armed` at a later
  // page change, its text is shown again, once.
  let pressed: Element | undefined

  const cancelPending = () => {
    clearTimeout(timer)
    pending = undefined
  }

  const hide = () => {
    cancelPending()
    // With only a delay running nothing was reported, so there is nothing to take back.
    if (!active) return
    undescribe(active.target)
    active = undefined
    onChange(undefined)
  }

  const show = (target: Element | undefined, immediate: boolean) => {
    const text = target && tooltipText(target)
    // The pointer enters each child of a trigger anew; the same target with the same text must not
    // be reported again.
    if (!target || !text || (active?.target === target && active.text === text)) return
    cancelPending()
    pending = target
    const commit = () => {
      // The element may have left the page during the delay.
      if (pending !== target || !target.isConnected) return
      if (active && active.target !== target) undescribe(active.target)
      describe(target)
      pending = undefined
      appearedAt = performance.now()
      active = { target, text }
      onChange(active)
    }
    if (immediate || performance.now() - appearedAt < TRANSIT_GRACE_MS) commit()
    else timer = setTimeout(commit, SHOW_DELAY_MS)
  }

  const leave = (event: PointerEvent | FocusEvent) => {
    const target = active?.target ?? pending
    // Moving between children of the trigger is not leaving it. When the pointer leaves the window
    // there is no related target, `contains(null)` is false, and the tooltip hides.
    if (target && !target.contains(event.relatedTarget as Node | null)) hide()
  }

  // An element that leaves the page under a resting pointer, or says something else, sends no event of its own.
  const stopTitles = takeOverTitles(() => {
    // show does nothing if the text is unchanged, so calling it at each page change is cheap.
    if (active?.target.isConnected && tooltipText(active.target)) show(active.target, true)
    else if (active) hide()
    else if (pressed?.hasAttribute('data-armed')) {
      // The tooltip is the only place that asks for the second press.
      show(pressed, true)
      pressed = undefined
    }
  })
  // One signal removes all the document and window listeners together.
  const listeners = new AbortController()
  const { signal } = listeners
  const capture = { capture: true, signal }
  document.addEventListener(
    'pointerover',
    (event) => {
      // No tooltips while something is dragged.
      if (event.pointerType !== 'touch' && event.buttons === 0) show(triggerOf(event.target), false)
    },
    { signal },
  )
  document.addEventListener('pointerout', leave, { signal })
  // What was pressed is known: its text would only lie over what the press has opened.
  document.addEventListener('focusin', (event) => lastByPointer || show(triggerOf(event.target), true), {
    signal,
  })
  document.addEventListener('focusout', leave, { signal })
  const onPointerDown = ({ target }: PointerEvent) => {
    // The press comes before the focus it causes, so the focusin listener already finds this set.
    lastByPointer = true
    hide()
    pressed = triggerOf(target)
  }
  const onKeyDown = ({ key }: KeyboardEvent) => {
    // Any key resets it, so the focus that Tab moves next shows a tooltip.
    lastByPointer = false
    if (key === 'Escape') hide()
  }
  // Typing hides it.
  document.addEventListener('input', hide, { signal })
  window.addEventListener('pointerdown', onPointerDown, capture)
  // Scrolling inside an element does not bubble; only capturing brings it to the window.
  window.addEventListener('scroll', hide, capture)
  window.addEventListener('resize', hide, { signal })
  window.addEventListener('keydown', onKeyDown, capture)

  // The final hide stops a running delay and takes the description off the target. Titles that
  // were moved are not put back.
  return () => {
    stopTitles()
    listeners.abort()
    hide()
  }
}

const triggerOf = (target: EventTarget | null): Element | undefined =>
  (target instanceof Element && target.closest(TRIGGERS)) || undefined

/** The text may be of any length. */
const MAX_CHARS = 600

/** The first attribute that is there decides, even when it is empty. */
function tooltipText(target: Element): string {
  // The order is the precedence: an empty `data-tooltip` silences an element that also has a title
  // or a label.
  const names = ['data-tooltip', 'data-orlend-tooltip', 'title', 'aria-label']
  const name = names.find((one) => target.hasAttribute(one))
  const text = (name && target.getAttribute(name)!.trim()) ?? ''
  // A name that can be read on the element itself would only cover what stands beside it.
  if (name === 'aria-label' && text === target.textContent.trim()) return ''
  return text.length > MAX_CHARS ? `${text.slice(0, MAX_CHARS)}…` : text
}

/** Moves every `title` out of the platform's reach, so that its own pop-up never competes with ours. */
function takeOverTitles(onPageChange: () => void): () => void {
  const takeOver = (element: Element) => {
    const title = element.getAttribute('title')
    if (!title?.trim()) return
    if (!element.hasAttribute('data-tooltip')) element.setAttribute('data-orlend-tooltip', title)
    element.removeAttribute('title')
  }
  const sweep = (root: Element) => {
    // querySelectorAll leaves out the root itself.
    takeOver(root)
    root.querySelectorAll('[title]').forEach(takeOver)
  }
  // The observer reports only later changes, so what is already there is swept first.
  sweep(document.body)
  const observer = new MutationObserver((changes) => {
    // For an added subtree only its topmost node is listed, hence the sweep below it.
    for (const { type, target, addedNodes } of changes) {
      if (type === 'attributes') takeOver(target as Element)
      else for (const node of addedNodes) if (node instanceof Element) sweep(node)
    }
    // Once per batch and after the titles have moved, so that the texts read now are the new ones.
    onPageChange()
  })
  // `aria-describedby` is not watched, since showing and hiding write it and would set this off
  // themselves. Removing a title does come back here, but then finds none and ends.
  observer.observe(document.body, {
    subtree: true,
    childList: true,
    attributes: true,
    attributeFilter: ['title', 'data-tooltip', 'aria-label'],
  })
  return () => observer.disconnect()
}

function describe(target: Element): void {
  // Keeps descriptions the element already has, and the set prevents ours from being listed twice.
  const ids = new Set(descriptionIds(target)).add(TOOLTIP_ID)
  target.setAttribute('aria-describedby', [...ids].join(' '))
}

function undescribe(target: Element): void {
  const ids = descriptionIds(target).filter((id) => id !== TOOLTIP_ID)
  if (ids.length > 0) target.setAttribute('aria-describedby', ids.join(' '))
  else target.removeAttribute('aria-describedby')
}

const descriptionIds = (target: Element): string[] =>
  (target.getAttribute('aria-describedby') ?? '').split(/\s+/).filter(Boolean)

export interface TooltipPlace {
  readonly placement: 'top' | 'bottom'
  readonly left: number
  readonly top: number
}

/**
 * Works in window coordinates. An anchor at left 100, width 40, top 50 with a tooltip of 120 by 30
 * in a window of 800 gives left 60 and top 12. With its top at 40 only 32 of the needed 38 pixels
 * are left, so the tooltip goes 8 below the anchor's bottom.
 */
export function placeTooltip(
  anchor: { readonly left: number; readonly width: number; readonly top: number; readonly bottom: number },
  tooltip: { readonly width: number; readonly height: number },
  windowWidth: number,
): TooltipPlace {
  const fitsAbove = anchor.top - VIEWPORT_GUTTER >= tooltip.height + VIEWPORT_GUTTER
  const centred = anchor.left + anchor.width / 2 - tooltip.width / 2
  const rightmost = windowWidth - tooltip.width - VIEWPORT_GUTTER
  return {
    placement: fitsAbove ? 'top' : 'bottom',
    left: Math.round(Math.min(rightmost, Math.max(VIEWPORT_GUTTER, centred))),
    top: Math.round(
      fitsAbove ? anchor.top - tooltip.height - VIEWPORT_GUTTER : anchor.bottom + VIEWPORT_GUTTER,
    ),
  }
}
