import { createStore } from 'zustand/vanilla'

const END_HOLD_MS = 160
const MAX_BUSY_MS = 2000

/** Whether the field pans or zooms. Work that can wait, waits until it does not. */
export const viewportBusy$ = createStore<boolean>()(() => false)

/** Whether cards are being dragged. */
export const fieldDragging$ = createStore<boolean>()(() => false)

let endHold: ReturnType<typeof setTimeout> | undefined
let maximum: ReturnType<typeof setTimeout> | undefined

let isFilmed = false

/** In a film things happen while the view moves, and nobody else is at the controls: nothing waits. */
export function filmViewport(filmed: boolean): void {
  isFilmed = filmed
}

export function markViewportBusy(): void {
  clearTimeout(endHold)
  if (isFilmed || viewportBusy$.getState()) return
  maximum = setTimeout(end, MAX_BUSY_MS)
  viewportBusy$.setState(true)
}

export function releaseViewportBusy(): void {
  clearTimeout(endHold)
  endHold = setTimeout(end, END_HOLD_MS)
}

function end(): void {
  clearTimeout(endHold)
  clearTimeout(maximum)
  viewportBusy$.setState(false)
}
