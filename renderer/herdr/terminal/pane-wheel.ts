import type { Terminal } from '@xterm/xterm'
import type { HerdrScrollPoint } from '../../../shared/ipc/records/herdr.ts'

const FLUSH_MS = 50
const PIXELS_PER_LINE = 40
const MOST_LINES = 20

interface PaneWheel {
  /** Without a pane to scroll the wheel is left to the page. */
  readonly isOpen: () => boolean
  /** Up is negative: towards older output. */
  readonly scroll: (lines: number, at: HerdrScrollPoint) => void
  readonly signal: AbortSignal
}

/** The lines above the screen are kept by the pane's host: it scrolls them, or tells the program of the wheel. */
export function scrollsPane(
  widget: Terminal,
  { isOpen, scroll, signal }: PaneWheel,
): (event: WheelEvent) => void {
  let pixels = 0
  let last: WheelEvent | undefined
  let pause: ReturnType<typeof setTimeout> | undefined
  signal.addEventListener('abort', () => clearTimeout(pause))

  const flush = () => {
    if (last && pixels !== 0 && isOpen()) {
      const lines = Math.min(MOST_LINES, Math.max(1, Math.round(Math.abs(pixels) / PIXELS_PER_LINE)))
      scroll(Math.sign(pixels) * lines, { ...cellUnder(last, widget), modifiers: modifiersOf(last) })
    }
    pixels = 0
    last = undefined
  }

  return (event) => {
    if (!isOpen()) return
    event.preventDefault()
    event.stopPropagation()
    if (pixels * event.deltaY < 0) flush()
    pixels += event.deltaY
    last = event
    if (pause) return
    flush()
    pause = setTimeout(() => {
      pause = undefined
      flush()
    }, FLUSH_MS)
  }
}

/** The middle when the screen is not drawn. */
function cellUnder({ clientX, clientY }: WheelEvent, { element, cols, rows }: Terminal) {
  const screen = element?.querySelector('.xterm-screen')?.getBoundingClientRect()
  if (!screen || screen.width < 1 || screen.height < 1) return { column: cols >> 1, row: rows >> 1 }
  const cell = (share: number, count: number) => Math.min(count - 1, Math.max(0, Math.floor(share * count)))
  return {
    column: cell((clientX - screen.left) / screen.width, cols),
    row: cell((clientY - screen.top) / screen.height, rows),
  }
}

const modifiersOf = ({ shiftKey, ctrlKey, altKey }: WheelEvent): number =>
  (shiftKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (altKey ? 4 : 0)
