import type { BrowserOverview, BrowserSurfaceConfig } from '../../../shared/ipc/records/browser.ts'
import type {
  BrowserHostCapabilityAuthority,
  BrowserProfileGate,
  BrowserProfileService,
} from '../profiles/types.ts'
import type { BrowserSessionInfo, BrowserViewAdapter } from '../types.ts'

/** What the sessions stand on. */
export interface Collaborators {
  readonly adapter: BrowserViewAdapter
  readonly hostAuthority: BrowserHostCapabilityAuthority
  readonly profiles: BrowserProfileService
  readonly profileGate: BrowserProfileGate
  readonly isAllowedUrl: (url: string) => boolean
  readonly generateSessionId: () => string
  readonly now: () => number
  /** How many pages may show, and how many may be open. */
  readonly poolLimits: () => Promise<BrowserSurfaceConfig>
  /** Hears of every change to the operator's own pages. */
  readonly push: (info: BrowserSessionInfo) => void
  readonly pushOverview: (overview: BrowserOverview) => void
}
