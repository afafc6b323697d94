import type { DevevTerminalLaunch } from '../../shared/canvas/types.ts'

/** A destructive toolbar action takes two presses within this time. */
export const ARM_MS = 3000

/** How often a card may ask for the observe stream of one terminal to be warmed up. */
export const PREWARM_THROTTLE_MS = 30_000

export const MONO_CELL = { fontSizePx: 13, widthRatio: 0.6 } as const

/** No caller yet: for cards that are as wide as a number of characters. */
export const monoCellWidthPx = (fontSizePx: number = MONO_CELL.fontSizePx): number =>
  fontSizePx * MONO_CELL.widthRatio

/** The last component of a folder path. */
export function cwdBaseOf(cwd?: string): string | undefined {
  if (!cwd) return undefined
  return cwd.replace(/\/+$/, '').split('/').at(-1)
}

export function launchSummary(launch?: DevevTerminalLaunch): string {
  if (!launch) return 'shell'
  return (launch.kind === 'command' && launch.argv?.join(' ')) || launch.kind
}
