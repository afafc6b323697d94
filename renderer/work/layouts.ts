import type { ZoneLayout } from '../app/workbench.ts'

/** In the order in which the layout button goes through them. */
export const LAYOUTS: readonly {
  readonly mode: ZoneLayout
  readonly glyph: string
  readonly title: string
}[] = [
  { mode: 'solo', glyph: '□', title: 'Solo' },
  { mode: 'split-v', glyph: '┃', title: 'Split vertical' },
  { mode: 'split-h', glyph: '━', title: 'Split horizontal' },
]

export function nextLayout(mode: ZoneLayout): ZoneLayout {
  const index = LAYOUTS.findIndex((layout) => layout.mode === mode)
  return LAYOUTS[(index + 1) % LAYOUTS.length]!.mode
}
