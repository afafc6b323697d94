import type { BrowserReadinessReceipt } from './readiness-probe.ts'

/** How this station can be asked whether its agents could use web pages, once there is a place for pages. */
export const installedBrowserProbe: {
  probe?: (signal?: AbortSignal) => Promise<BrowserReadinessReceipt>
  /** Whether the review of the runtime is in force. Without it no agent gets a page. */
  isReviewed?: () => boolean
} = {}
