import { createStore } from 'zustand/vanilla'

const END_HOLD_MS = 160
const MAX_BUSY_MS = 2000

/** Whether the field pans or zooms. Work that can wait, waits until it does not. */
export const viewportBusy$ = createStore<boolean>()(() => false)

/** Whether cards are being dragged. */
export const fieldDragging$ = createStore<boolean>()(() => false)

let endHold: ReturnType<typeof setTimeout> | undefined
let maximum: ReturnType<typeof setTimeout> | undefined

export function markViewportBusy(): void {
  clearTimeout(endHold)
  if (viewportBusy$.getState()) return
  maximum = setTimeout(end, MAX_BUSY_MS)
  viewportBusy$.setState(true)
}

export function releaseViewportBusy(): void {
  clearTimeout(endHold)
  endHold = setTimeout(end, END_HOLD_MS)
}

/** For a film: what has waited for the view to rest is seen now, and the view moves on. */
export function showWhatWaits(): void {
  if (!viewportBusy$.getState()) return
  viewportBusy$.setState(false)
  viewportBusy$.setState(true)
}

function end(): void {
  clearTimeout(endHold)
  clearTimeout(maximum)
  viewportBusy$.setState(false)
}
