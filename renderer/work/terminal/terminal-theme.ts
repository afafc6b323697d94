/*
 * Gives the terminal widget its colours, taken from the application's palette, and its font.
 */
import type { ITheme } from '@xterm/xterm'
import { GROUND, HUE, INK, withAlpha } from '../../ui/palette.ts'

/**
 * The sixteen ANSI colours are not set, so programs get the widget's own.
 */
export const ORLEND_TERMINAL_THEME: ITheme = {
  background: GROUND,
  foreground: INK,
  cursor: HUE.amber,
  cursorAccent: GROUND,
  selectionBackground: withAlpha(HUE.amber, 0.28),
  selectionInactiveBackground: withAlpha(HUE.amber, 0.16),
}

export const ORLEND_TERMINAL_FONT_FAMILY = 'ui-monospace, SFMono-Regular, Menlo, Monaco, monospace'
export const ORLEND_TERMINAL_FONT_SIZE = 13
export const ORLEND_TERMINAL_LINE_HEIGHT = 1.2
