import type {
  BrowserHostCapabilityAuthority,
  BrowserProfileGate,
  BrowserProfileService,
} from '../profiles/types.ts'
import type { BrowserViewAdapter } from '../types.ts'

/** What the sessions stand on. */
export interface Collaborators {
  readonly adapter: BrowserViewAdapter
  readonly hostAuthority: BrowserHostCapabilityAuthority
  readonly profiles: BrowserProfileService
  readonly profileGate: BrowserProfileGate
  readonly isAllowedUrl: (url: string) => boolean
  readonly generateSessionId: () => string
  readonly now: () => number
}
