import type { DesktopWindow, Platform } from '../../../platform/index.ts'

export const BACKGROUND = '#0c0b0a'

/** The window that the operator works in, before it has a page. */
export const openBlankWindow = (
  platform: Pick<Platform, 'openWindow'>,
  bridgeScript: string,
  show: boolean,
): DesktopWindow =>
  platform.openWindow({
    width: 1320,
    height: 900,
    minWidth: 960,
    minHeight: 680,
    title: 'Orlend Ruvoded',
    backgroundColor: BACKGROUND,
    show,
    bridgeScript,
  })
