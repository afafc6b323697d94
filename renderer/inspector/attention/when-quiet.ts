import { fieldDragging$, viewportBusy$ } from '../../canvas/field/viewport-busy.ts'

interface QuietTask {
  /** The task runs once, this long after the last request. */
  readonly ask: () => void
  readonly stop: () => void
}

/** For work that follows the canvas but must not hold it up: it waits while the operator moves something. */
export function whenQuiet(delayMs: number, run: () => void): QuietTask {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isWaiting = false
  const ask = () => {
    clearTimeout(timer)
    timer = setTimeout(() => {
      isWaiting = viewportBusy$.getState() || fieldDragging$.getState()
      if (!isWaiting) run()
    }, delayMs)
  }
  const goOn = () => isWaiting && ask()
  const stops = [viewportBusy$.subscribe(goOn), fieldDragging$.subscribe(goOn)]
  return {
    ask,
    stop() {
      clearTimeout(timer)
      for (const stop of stops) stop()
    },
  }
}
