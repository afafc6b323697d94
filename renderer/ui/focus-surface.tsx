import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ReactNode, Ref, SyntheticEvent } from 'react'
import { createPortal } from 'react-dom'
import { classNames } from './class-names.ts'
import { giveFocus } from './focus-return.ts'
import css from './focus-surface.module.css'
import { keepFocusInside } from './tab-stops.ts'

interface FocusSurfaceProps {
  /** The accessible name. */
  label: string
  measure?: 'terminal' | 'workspace' | 'form' | 'document'
  height?: 'immersive' | 'fit' | 'resizable'
  layer?: 'work' | 'detail'
  /** "parent" covers only the nearest positioned ancestor and leaves the rest of the page in reach. */
  contain?: 'window' | 'parent'
  onClose: () => void
  closeOnEscape?: boolean
  closeOnBackdrop?: boolean
  panelClassName?: string
  panelRef?: Ref<HTMLDivElement>
  children?: ReactNode
}

/** Open panels, the topmost last: only that one answers Escape. */
const openPanels: Element[] = []

/** Where the focus was before each panel opened. */
const focusBefore = new WeakMap<Element, Element | null>()

/** An overlay panel over the page. It takes the focus when it opens and gives it back when it closes. */
export function FocusSurface({
  label,
  measure = 'workspace',
  height = 'immersive',
  layer = 'work',
  contain = 'window',
  onClose,
  closeOnEscape = true,
  closeOnBackdrop = true,
  panelClassName,
  panelRef,
  children,
}: FocusSurfaceProps) {
  const backdrop = useRef<HTMLDivElement>(null)
  const modal = contain === 'window'
  // Taken while rendering: a field inside may take the focus as soon as it stands.
  const [before] = useState(focusNow)

  const onKeyDown = useEffectEvent((event: KeyboardEvent, panel: Element) => {
    if (event.defaultPrevented || openPanels.at(-1) !== panel) return
    if (event.key === 'Escape' && closeOnEscape) {
      event.preventDefault()
      onClose()
    } else if (event.key === 'Tab' && modal) {
      keepFocusInside(backdrop.current!, event)
    }
  })

  useEffect(() => {
    const panel = backdrop.current!.firstElementChild as HTMLElement
    openPanels.push(panel)
    focusBefore.set(panel, before)
    if (!panel.contains(document.activeElement)) panel.focus({ preventScroll: true })
    // On the document, so that it runs before the page's own window-wide keys and they see the key as taken.
    const listener = (event: KeyboardEvent) => onKeyDown(event, panel)
    document.addEventListener('keydown', listener)
    return () => {
      document.removeEventListener('keydown', listener)
      openPanels.splice(openPanels.indexOf(panel), 1)
      const active = document.activeElement
      const focusIsFree = !active || active === document.body || panel.contains(active)
      if (focusIsFree) giveFocusBack(before)
    }
  }, [before])

  const surface = (
    <div
      ref={backdrop}
      className={classNames(css.backdrop, css[contain], css[layer])}
      onPointerDown={stop}
      onMouseDown={(event) => {
        event.stopPropagation()
        if (event.target !== event.currentTarget) return
        // The focus stays inside, or goes back to where it was.
        event.preventDefault()
        // The second press of a double click was meant for the button that opened this.
        if (closeOnBackdrop && event.detail === 1) onClose()
      }}
      // A card that opens a surface is its parent for React: its own mouse actions must not run.
      onClick={stop}
      onDoubleClick={stop}
      onContextMenu={stop}
    >
      <div
        ref={panelRef}
        role="dialog"
        aria-label={label}
        aria-modal={modal || undefined}
        tabIndex={-1}
        data-measure={measure}
        data-height={height}
        className={classNames(css.panel, 'nodrag nopan nowheel nokey', panelClassName)}
      >
        {children}
      </div>
    </div>
  )
  return modal ? createPortal(surface, document.body) : surface
}

/** A button that waits for an answer has lost the focus: its panel stands for it. */
function focusNow(): Element | null {
  const { activeElement, body } = document
  return activeElement === body ? (openPanels.at(-1) ?? body) : activeElement
}

/** A panel that opened another one may be gone by now: then to where the focus was before that. */
function giveFocusBack(before: Element | null): void {
  if (before && !before.isConnected) {
    const panel = before.closest('[role="dialog"]')
    return giveFocusBack((panel && focusBefore.get(panel)) ?? null)
  }
  giveFocus(before)
}

const stop = (event: SyntheticEvent) => event.stopPropagation()
