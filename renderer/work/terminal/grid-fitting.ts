import type { Terminal } from '@xterm/xterm'
import { isRealBox, measureHost } from './grid-size.ts'
import type { Grid } from './grid-size.ts'

const RESIZE_DEBOUNCE_MS = 48
/** A layout that changes at once still moves for a while: fonts load, panels slide. */
const SETTLE_FITS_MS = [0, 50, 160, 320, 600]
const PTY_NUDGE_AFTER_SETTLE_MS = 650
const SIZE_JUMP_PX = 24
const FEWEST_ROWS = 5

interface FittingOptions {
  readonly host: HTMLElement
  readonly widget: Terminal
  readonly onGrid: (grid: Grid) => void
  /** Tells the session, if there is one. */
  readonly send: (grid: Grid) => void
}

/** Keeps the grid of the widget, and of the session behind it, as large as the host. */
export class GridFitting {
  readonly #options: FittingOptions
  readonly #observer: ResizeObserver
  readonly #onWindowResize = () => this.#applySoon(false)
  #pending: ReturnType<typeof setTimeout> | undefined
  #burst: ReturnType<typeof setTimeout>[] = []
  #redraw: ReturnType<typeof setTimeout> | undefined
  #frame = 0
  #pushed: Grid = { cols: 0, rows: 0 }

  constructor(options: FittingOptions) {
    this.#options = options
    this.#observer = new ResizeObserver(this.#whenResized())
    this.#observer.observe(options.host)
    window.addEventListener('resize', this.#onWindowResize)
    this.#frame = requestAnimationFrame(() => {
      this.apply()
      this.settle()
    })
  }

  stop(): void {
    this.#observer.disconnect()
    window.removeEventListener('resize', this.#onWindowResize)
    cancelAnimationFrame(this.#frame)
    clearTimeout(this.#pending)
    clearTimeout(this.#redraw)
    this.#burst.forEach(clearTimeout)
  }

  /** With `force` the session is told even a size that it should know. */
  apply(force = false): void {
    const { host, widget } = this.#options
    const size = measureHost(host, widget)
    if (!size) return
    const isNew = size.cols !== this.#pushed.cols || size.rows !== this.#pushed.rows
    if (this.#resize(size) && (force || isNew)) this.#push(size)
  }

  /** Applies the size several times, until the layout has come to rest. */
  settle(force = false): void {
    this.#burst.forEach(clearTimeout)
    this.#burst = SETTLE_FITS_MS.map((delay) => setTimeout(() => this.apply(force), delay))
  }

  /** For a session that was just attached: its program draws its whole screen again when the size changes. */
  settleAndRedraw(): void {
    this.apply(true)
    this.settle(true)
    clearTimeout(this.#redraw)
    this.#redraw = setTimeout(() => this.#nudge(), PTY_NUDGE_AFTER_SETTLE_MS)
  }

  #nudge(): void {
    const { host, widget, send } = this.#options
    const size = measureHost(host, widget)
    if (!size) return
    // The widget stays as it is: it would drop what stands below the cursor, and a busy program may see no change and draw
    // nothing anew.
    send({ cols: size.cols, rows: Math.max(FEWEST_ROWS, size.rows - 1) })
    this.#frame = requestAnimationFrame(() => {
      if (this.#resize(size)) this.#push(size)
    })
  }

  #resize({ cols, rows }: Grid): boolean {
    const { widget, onGrid } = this.#options
    try {
      if (widget.cols !== cols || widget.rows !== rows) widget.resize(cols, rows)
    } catch {
      return false
    }
    widget.refresh(0, widget.rows - 1)
    onGrid({ cols, rows })
    return true
  }

  #push({ cols, rows }: Grid): void {
    this.#pushed = { cols, rows }
    this.#options.send(this.#pushed)
  }

  #applySoon(force: boolean): void {
    clearTimeout(this.#pending)
    this.#pending = setTimeout(() => this.apply(force), RESIZE_DEBOUNCE_MS)
  }

  #whenResized(): ResizeObserverCallback {
    let last: DOMRectReadOnly | undefined
    let wasReal = false
    return ([entry]) => {
      const box = entry!.contentRect
      const isReal = isRealBox(box.width, box.height)
      const jumped =
        last !== undefined &&
        Math.max(Math.abs(box.width - last.width), Math.abs(box.height - last.height)) > SIZE_JUMP_PX
      const force = isReal && (!wasReal || jumped)
      if (force) this.settle(true)
      this.#applySoon(force)
      wasReal = isReal
      if (isReal) last = box
    }
  }
}
