export type BrowserResult<Data> =
  | { readonly ok: true; readonly data: Data }
  | { readonly ok: false; readonly code: BrowserErrorCode; readonly message: string }

export type BrowserErrorCode =
  | 'invalid'
  | 'not_found'
  | 'forbidden'
  | 'cancelled'
  | 'timeout'
  | 'failed'
  | 'resource_exhausted'
  | 'unsupported_capability'
  | 'unsupported_result'
  | 'result_too_large'

export interface BrowserSessionInfo {
  /** Changes whenever the page's top-level document does. */
  readonly sessionId: string
  readonly ref: string
  readonly nodeId: string
  readonly hostId: string
  readonly url: string
  readonly profile: string
  readonly state: 'idle' | 'loading' | 'ready' | 'failed' | 'detached' | 'destroyed'
  readonly attached: boolean
  readonly title?: string
  readonly lastError?: string
  /** What the page would have opened in a window of its own, which no page gets. */
  readonly wantsToOpen?: string
  /** Where a link of the page leads that no page can follow: to another program, or into a private network. */
  readonly notOpened?: string
}

/** What the cards of web pages have to say beside their own session. Pages stand here by their references. */
export interface BrowserOverview {
  /** Agents have these open, in a browser of their own. */
  readonly usedByAgents: readonly string[]
  /** These end when the operator opens one more. */
  readonly endNext: readonly string[]
}

export interface BrowserProfileRow {
  readonly id: string
  readonly label?: string
  readonly default?: true
}

export interface BrowserSurfaceConfig {
  readonly maxVisibleSurfaces: number
  readonly maxWarmSessions: number
}

export interface BrowserStopReceipt {
  readonly sessionId: string
  readonly ref: string
  readonly profile: string
  readonly stopped: true
  readonly alreadyStopped: boolean
}

export type BrowserWipeReceipt =
  | { readonly profileId: string; readonly status: 'complete'; readonly recovery: 'complete' }
  | {
      readonly profileId: string
      readonly status: 'restart_required'
      readonly recovery: 'pending_restart'
    }

export interface BrowserBounds {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}
