import type { Terminal } from '@xterm/xterm'

/** Many screens full: no program draws that much to show one picture. */
const RUSH_CHARS = 128 * 1024
const PAUSE_MS = 80

interface WidgetInside {
  readonly _core?: {
    readonly _renderService?: {
      readonly _renderer?: { readonly value?: { renderRows: (start: number, end: number) => void } }
    }
  }
}

/**
 * Text that rushes by cannot be read, and the widget spends as much time on painting it as on reading it in. After
 * a frame that brought that much its painting pauses, and the page keeps its frames for everything else. The widget
 * has no public way for this: without the inner one it paints as before.
 */
export class PaintPacing {
  #sinceLastPaint = 0
  #pause: ReturnType<typeof setTimeout> | undefined

  constructor(widget: Terminal) {
    const renderer = (widget as WidgetInside)._core?._renderService?._renderer?.value
    if (!renderer) return
    const paint = renderer.renderRows.bind(renderer)
    renderer.renderRows = (start, end) => {
      if (this.#pause) return
      paint(start, end)
      if (this.#sinceLastPaint > RUSH_CHARS) {
        this.#pause = setTimeout(() => {
          this.#pause = undefined
          widget.refresh(0, widget.rows - 1)
        }, PAUSE_MS)
      }
      this.#sinceLastPaint = 0
    }
  }

  /** So much new output is on the screen now. */
  add(chars: number): void {
    this.#sinceLastPaint += chars
  }

  stop(): void {
    clearTimeout(this.#pause)
  }
}
