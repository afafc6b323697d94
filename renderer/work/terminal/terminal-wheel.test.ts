/*
 * Feeds wheel events to the handler with a fake widget and compares what comes out: scrolled lines
 * as numbers, pressed keys as text. No browser is needed, as the fake has just the modes, the
 * buffer type and the two methods that the handler uses.
 */
import type { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'
import { scrollsLines } from './terminal-wheel.ts'

interface Program {
  type?: 'normal' | 'alternate'
  mouseTrackingMode?: 'none' | 'any'
  applicationCursorKeysMode?: boolean
}

/** Turns the wheel by these pixels, with lines of 15.6, and answers what came of it. */
function turn(program: Program, steps: readonly number[], keys: Partial<WheelEvent> = {}): unknown[] {
  const { type = 'normal', mouseTrackingMode = 'none', applicationCursorKeysMode = false } = program
  const done: unknown[] = []
  // One handler serves all steps of a turn, so the part of a line left over from one step counts
  // in the next.
  const onWheel = scrollsLines({
    buffer: { active: { type } },
    modes: { mouseTrackingMode, applicationCursorKeysMode },
    scrollLines: (lines: number) => done.push(lines),
    input: (text: string) => done.push(text),
  } as unknown as Terminal)
  for (const deltaY of steps) {
    const event = { deltaY, preventDefault: () => undefined, stopPropagation: () => undefined, ...keys }
    onWheel(event as WheelEvent)
  }
  return done
}

// At 15.6 pixels a line, 100 gives 6.41: six lines, and 0.41 is kept. Then -40 brings the sum to
// -2.15, hence -2.
test.each<[string, unknown[], unknown[]]>([
  ['scrolls by lines', turn({}, [100, -40]), [6, -2]],
  ['adds up the small steps of a touchpad', turn({}, [10, 10, -5, 20, -19]), [1, 1]],
  ['presses arrow keys in a full-screen program', turn({ type: 'alternate' }, [50]), ['\x1b[B\x1b[B\x1b[B']],
  [
    'presses them as the program wants them',
    turn({ type: 'alternate', applicationCursorKeysMode: true }, [-32]),
    ['\x1bOA\x1bOA'],
  ],
  ['leaves the wheel to a program that tracks the mouse', turn({ mouseTrackingMode: 'any' }, [100]), []],
  ['leaves it to the page with Ctrl', turn({}, [100], { ctrlKey: true }), []],
])('%s', (_, done, expected) => expect(done).toEqual(expected))
