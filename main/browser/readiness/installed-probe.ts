import type { BrowserReadinessReceipt } from './readiness-probe.ts'

/** How this station can be asked whether its agents could use web pages, once there is a place for pages. */
export const installedBrowserProbe: {
  probe?: (signal?: AbortSignal) => Promise<BrowserReadinessReceipt>
} = {}
