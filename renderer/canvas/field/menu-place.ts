/*
 * Works out where a menu goes in the window and ends an open one on Escape or an outside press.
 * The two placing functions are plain arithmetic on the sizes and top limit passed in, while
 * stationBarBottom and pageSize read such values from the page. Both keep the menu off the
 * window's edges by the same margin.
 */
import { useEffect, useEffectEvent } from 'react'
import type { Point, Size } from '../../app/document/placement.ts'
import { PALETTE_SURFACE } from '../../cards/card-contract.ts'

export const NODE_PALETTE_WIDTH = 268
export const NODE_PALETTE_MARGIN = 8
const MIN_MENU_HEIGHT = 140

const SURFACE_SELECTOR = `[${Object.keys(PALETTE_SURFACE)[0]}]`

/** Ends a menu on Escape and on a press beside every palette surface. */
export function useMenuDismiss(active: boolean, dismiss: () => void): void {
  // Calls the latest dismiss without being a dependency, so a new callback on each render does not
  // rebind the listeners.
  const onDismiss = useEffectEvent(dismiss)
  useEffect(() => {
    if (!active) return
    const listeners = new AbortController()
    // In the capture phase the window hears Escape before the elements below it, and stopping it
    // there keeps one press from also reaching them.
    const options = { capture: true, signal: listeners.signal }
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      event.stopPropagation()
      onDismiss()
    }
    const onPress = ({ target }: PointerEvent) => {
      if (!(target instanceof Element && target.closest(SURFACE_SELECTOR))) onDismiss()
    }
    window.addEventListener('keydown', onKeyDown, options)
    document.addEventListener('pointerdown', onPress, options)
    return () => listeners.abort()
  }, [active])
}

/** Menus reach no higher than this. */
export function stationBarBottom(): number {
  const bar = document.querySelector('header')
  return bar ? bar.getBoundingClientRect().bottom + NODE_PALETTE_MARGIN : 72
}

export interface MenuPlace {
  readonly left: number
  readonly top?: number
  readonly bottom?: number
  readonly maxHeight: number
}

/** Above the button that opened it. */
export function placeAbove(trigger: DOMRect, page: Size, topLimit: number): MenuPlace {
  // The left edge that still fits: 1000 − 268 − 8 = 724. Anchoring by the bottom lets the menu
  // grow upwards from its button, and its height limit stays at 140 or more even when less room is
  // left.
  const rightmost = page.width - NODE_PALETTE_WIDTH - NODE_PALETTE_MARGIN
  return {
    left: Math.max(NODE_PALETTE_MARGIN, Math.min(trigger.left, rightmost)),
    bottom: Math.max(NODE_PALETTE_MARGIN, page.height - trigger.top + 6),
    maxHeight: Math.max(MIN_MENU_HEIGHT, trigger.top - topLimit),
  }
}

/** Beside the pointer, on the side where it fits. */
export function placeAtPointer(at: Point, menu: Size, page: Size, topLimit: number): MenuPlace {
  // Tries 5 pixels past the pointer, else 5 before it. In a page 1000 wide a menu of 268 at x 100
  // ends at 373 and starts at 105; at x 990 it would pass 992, so it starts at 717.
  const beside = (point: number, size: number, room: number) =>
    point + size + 5 <= room - NODE_PALETTE_MARGIN ? point + 5 : point - size - 5
  const rightmost = page.width - menu.width - NODE_PALETTE_MARGIN
  const lowest = page.height - menu.height - NODE_PALETTE_MARGIN
  // The outer maximum wins when a menu is larger than the room, so its top left corner stays in
  // view.
  return {
    left: Math.max(NODE_PALETTE_MARGIN, Math.min(beside(at.x, menu.width, page.width), rightmost)),
    top: Math.max(topLimit, Math.min(beside(at.y, menu.height, page.height), lowest)),
    maxHeight: Math.max(MIN_MENU_HEIGHT, page.height - topLimit - 16),
  }
}

export const pageSize = (): Size => ({ width: window.innerWidth, height: window.innerHeight })
