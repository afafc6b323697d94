import { fieldDragging$, viewportBusy$ } from '../../canvas/index.ts'

/** The changes of twenty busy agents leave no pause: the task must not wait for one for ever. */
const LONGEST_WAIT_MS = 1000

interface QuietTask {
  /** The task runs once, this long after the last request. */
  readonly ask: () => void
  readonly stop: () => void
}

/** For work that follows the canvas but must not hold it up: it waits while the operator moves something. */
export function whenQuiet(delayMs: number, run: () => void): QuietTask {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isWaiting = false
  /** By then at the latest. */
  let due: number | undefined
  const ask = () => {
    const now = performance.now()
    due ??= now + LONGEST_WAIT_MS
    clearTimeout(timer)
    timer = setTimeout(
      () => {
        due = undefined
        isWaiting = viewportBusy$.getState() || fieldDragging$.getState()
        if (!isWaiting) run()
      },
      Math.min(delayMs, due - now),
    )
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
