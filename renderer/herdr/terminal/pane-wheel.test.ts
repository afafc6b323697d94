/*
 * Feeds wheel events to `scrollsPane` with a faked terminal and clock, and checks the lines, cell
 * and modifiers it sends. The screen is 800×480 for 80×24 cells, so a cell measures 10×20 and the
 * default point lies in cell 0, 0.
 */
import type { Terminal } from '@xterm/xterm'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { scrollsPane } from './pane-wheel.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function wheel({ isOpen = true } = {}) {
  const sent: unknown[] = []
  const screen = { left: 100, top: 50, width: 800, height: 480 }
  const element = { querySelector: () => ({ getBoundingClientRect: () => screen }) }
  const onWheel = scrollsPane({ element, cols: 80, rows: 24 } as unknown as Terminal, {
    isOpen: () => isOpen,
    scroll: (lines, { column, row, modifiers }) => sent.push([lines, column, row, modifiers]),
    signal: new AbortController().signal,
  })
  /** Answers whether the page is kept from scrolling. */
  const turn = (deltaY: number, more: Partial<WheelEvent> = {}) => {
    const preventDefault = vi.fn()
    const event = { deltaY, clientX: 105, clientY: 55, preventDefault, stopPropagation: vi.fn(), ...more }
    onWheel(event as unknown as WheelEvent)
    return preventDefault.mock.calls.length > 0
  }
  return { sent, turn }
}

test('scrolls at once, then gathers what follows', () => {
  const { sent, turn } = wheel()
  turn(400)
  turn(40)
  // Column (899 − 100) / 10 and row (529 − 50) / 20 round down to 79 and 23, the last cell. Both
  // turns of 40 arrive as one scroll of 2 lines, with the place and modifiers of the later turn.
  turn(40, { clientX: 899, clientY: 529, shiftKey: true, altKey: true })
  expect(sent).toEqual([[10, 0, 0, 0]])
  vi.advanceTimersByTime(50)
  expect(sent.splice(0)).toEqual([
    [10, 0, 0, 0],
    [2, 79, 23, 5],
  ])

  turn(-1)
  // At 40 to a line this would be 125 lines, but 20 are sent. The turn back is sent separately,
  // not subtracted.
  turn(-5000)
  turn(80)
  vi.advanceTimersByTime(50)
  expect(sent.map((one) => (one as number[])[0])).toEqual([-1, -20, 2])
})

test('leaves the wheel to the page without a pane', () => {
  const { sent, turn } = wheel({ isOpen: false })
  expect(turn(400)).toBe(false)
  expect(sent).toEqual([])
})
