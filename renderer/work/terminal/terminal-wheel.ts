import type { Terminal } from '@xterm/xterm'
import { readCellSize } from './grid-size.ts'

/**
 * The wheel goes through the scrolled lines. A program that fills the whole screen has none: it gets as many arrow
 * keys, where the widget by itself would press one. A program that tracks the mouse gets the wheel itself.
 */
export function scrollsLines(widget: Terminal): (event: WheelEvent) => void {
  let lines = 0
  return (event) => {
    const { mouseTrackingMode, applicationCursorKeysMode } = widget.modes
    if (mouseTrackingMode !== 'none' || event.ctrlKey || event.metaKey || event.deltaY === 0) return
    event.preventDefault()
    event.stopPropagation()
    // A touchpad sends many small steps: what is less than a line adds up.
    lines += event.deltaY / readCellSize(widget).cellH
    const whole = Math.trunc(lines)
    if (whole === 0) return
    lines -= whole
    if (widget.buffer.active.type === 'normal') return widget.scrollLines(whole)
    const arrow = `\x1b${applicationCursorKeysMode ? 'O' : '['}${whole > 0 ? 'B' : 'A'}`
    widget.input(arrow.repeat(Math.abs(whole)))
  }
}
