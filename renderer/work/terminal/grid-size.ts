import type { Terminal } from '@xterm/xterm'
import { ORLEND_TERMINAL_FONT_SIZE, ORLEND_TERMINAL_LINE_HEIGHT } from './terminal-theme.ts'

/** The padding of the widget inside its host. */
export const TERM_PAD_X = 16
export const TERM_PAD_Y = 12

const SMALLEST_BOX = 40
const FALLBACK_CELL = {
  cellW: ORLEND_TERMINAL_FONT_SIZE * 0.6,
  cellH: ORLEND_TERMINAL_FONT_SIZE * ORLEND_TERMINAL_LINE_HEIGHT,
}

export interface Grid {
  readonly cols: number
  readonly rows: number
}

/** A box that is folded away or not laid out yet has no size to go by. */
export const isRealBox = (width: number, height: number): boolean =>
  width >= SMALLEST_BOX && height >= SMALLEST_BOX

/** The grid that fits into the host. */
export function measureHost(
  host: HTMLElement,
  widget: Terminal,
): (Grid & { readonly w: number; readonly h: number }) | undefined {
  const { width: w, height: h } = host.getBoundingClientRect()
  if (!isRealBox(w, h)) return undefined
  const { cellW, cellH } = readCellSize(widget)
  return {
    cols: clamp(Math.floor(Math.max(0, w - TERM_PAD_X) / cellW), 20, 300),
    rows: clamp(Math.floor(Math.max(0, h - TERM_PAD_Y) / cellH), 5, 120),
    w,
    h,
  }
}

const clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value))

interface Measured {
  readonly _core?: {
    readonly _renderService?: {
      readonly dimensions?: {
        readonly css: { readonly cell: { readonly width: number; readonly height: number } }
      }
    }
  }
}

/** The widget keeps the size of its cells to itself; nothing public tells it. */
export function readCellSize(widget: unknown): { readonly cellW: number; readonly cellH: number } {
  const cell = (widget as Measured)._core?._renderService?.dimensions?.css.cell
  return {
    cellW: cell && cell.width > 1 ? cell.width : FALLBACK_CELL.cellW,
    cellH: cell && cell.height > 1 ? cell.height : FALLBACK_CELL.cellH,
  }
}
