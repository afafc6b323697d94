/*
 * Turns the trimmed title and progress text of a snapshot into a state with a reason and a time,
 * by rules picked by the harness name in any case; undefined when no rule fits.
 */
import type { SeatHookState } from '../rules/evaluate.ts'
import type { ScreenSnapshot } from '../../terminal/index.ts'

/** What the window title and the progress reports say for themselves. Nothing for a tool that has neither. */
export function hookStateFromSnapshot(
  { signals }: Pick<ScreenSnapshot, 'signals'>,
  harness: string,
  at = Date.now(),
): SeatHookState | undefined {
  const title = signals.title.trim()
  const progress = signals.osc9.trim()
  const says = (state: SeatHookState['state'], reason: string) => ({ state, reason, at })
  switch (harness.toLowerCase()) {
    case 'claude':
      if (/^[\u2800-\u28ff]/.test(title)) return says('working', 'osc_title_braille')
      if (/^4;[13]/.test(progress)) return says('working', 'osc9_progress')
      // 4;1 and 4;3 have already returned as working, so here 4;0 gives idle, while 4;2 or an
      // empty report gives nothing.
      return progress.startsWith('4;0') ? says('idle', 'osc9_idle') : undefined
    case 'grok':
      return progress && !progress.startsWith('4;0') ? says('working', 'osc9_activity') : undefined
    case 'hermes':
      return /⚠|warning|attention/i.test(title) ? says('attention', 'osc_title_warn') : undefined
    default:
      return undefined
  }
}
