import type { BrowserBounds, BrowserResult, BrowserSessionInfo } from '../../shared/ipc/records/browser.ts'

export type {
  BrowserBounds,
  BrowserErrorCode,
  BrowserResult,
  BrowserSessionInfo,
} from '../../shared/ipc/records/browser.ts'

export type BrowserFailure = Extract<BrowserResult<never>, { ok: false }>

/** The operator's own sessions. An agent's sessions are owned by the audit id of its capability. */
export const BROWSER_UI_SESSION_OWNER = 'orlend-ui'

/** The page node that a session shows. */
export interface BrowserPageTarget {
  readonly ref: string
  readonly nodeId: string
  readonly hostId: string
  readonly url: string
  readonly profile: string
}

export interface BrowserSessionRecord {
  readonly state: BrowserSessionInfo['state']
  readonly title?: string
  readonly lastError?: string
}

/** What an agent's operation is checked against, before and after it. */
export interface BrowserAuthorizationSnapshot {
  readonly owner: string
  readonly sessionId: string
  readonly generation: string
  readonly ref: string
  readonly hostId: string
  readonly profile: string
  readonly origin?: string
  readonly navigationInFlight: boolean
}

export type BrowserViewAdapter = (
  partition: string,
  events: BrowserViewEvents,
  options?: BrowserViewOptions,
) => BrowserViewHandle

export interface BrowserViewOptions {
  /** The one origin that the page's own navigation may lead to. Without it the page may go anywhere on the web. */
  readonly exactTopLevelOrigin?: string
  readonly exactOriginGrant?: BrowserExactOriginGrant
}

/** One origin of this machine that a page may reach all the same. Only `makeBrowserExactOriginGrant` makes one. */
export interface BrowserExactOriginGrant {
  readonly origin: string
}

/** One live page. Its calls may be made at once: they wait in order until the page exists. */
export interface BrowserViewHandle {
  /** Settles when the load has ended, well or not. What became of it is told by the events. */
  loadUrl(url: string, expectedSessionId: string): Promise<void>
  setTopLevelOriginGuard(origin: string): void
  attach(bounds: BrowserBounds): void
  setBounds(bounds: BrowserBounds): void
  detach(): void
  /** False before the first document, and while the browser shows why there is none. */
  hasPage(): boolean
  /** Whether anything has come of the document that it last went to. */
  hasArrived(): boolean
  /** What has come so far is the page, which says so as after any load. */
  stopLoading(): void
  destroy(): void
  whenDestroyed(): Promise<void>
  /** Rejects when the code throws. */
  executeScript(code: string): Promise<BrowserEvalEnvelope>
  capturePagePng(): Promise<Uint8Array>
}

export interface BrowserViewEvents {
  /**
   * Answers the session id that the navigation belongs to, or nothing to disown it. A page may start one before the
   * last has ended: the new one takes its place, and nothing more is told of the old one.
   */
  onNavigationStart(start: BrowserNavigationStart): string | undefined
  onNavigationUrl(sessionId: string, url: string): void
  onLoadOk(sessionId: string, title?: string): void
  onLoadFail(sessionId: string, message: string): void
  /** By a press of the page's user. */
  onWindowWanted?(url: string): void
  /** The page wants to go to another program, or where no page may go. It stays as it is. */
  onNotOpened?(url: string): void
  onUnexpectedTermination(): void
}

export interface BrowserNavigationStart {
  readonly url: string
  readonly isSameDocument: boolean
  /** The id given to `loadUrl`, when this is the navigation that it asked for. */
  readonly expectedSessionId?: string
}

/** What an evaluation brings back from the page. The page had a hand in it: check it before use. */
export type BrowserEvalEnvelope =
  | { readonly __orlendEval: 1; readonly status: 'ok'; readonly json: string }
  | {
      readonly __orlendEval: 1
      readonly status: 'result_too_large' | 'unsupported_result'
      readonly message: string
    }

/** What the end of the subsystem found still at work, and how it settled. */
interface BrowserDrainReceipt {
  readonly epoch: number
  readonly clean: boolean
  readonly operations: readonly string[]
  readonly settled: number
  readonly fulfilled: number
  readonly rejected: number
  readonly rounds: number
  readonly timedOut: boolean
  readonly activeOperations: readonly string[]
}

export interface BrowserUiDrainReceipt extends BrowserDrainReceipt {
  readonly sessionsDestroyed: number
  readonly teardownWitnessFailures: number
}

export interface BrowserStorageDrainReceipt extends BrowserDrainReceipt {
  readonly activeRawClearOperations: readonly string[]
}

export interface BrowserUiShutdownPrecommit {
  readonly epoch: number
  readonly closedAt: number
  readonly activeOperations: readonly string[]
}

export interface BrowserStorageShutdownPrecommit {
  readonly epoch: number
  readonly activeOperations: readonly string[]
  readonly activeRawClearOperations: readonly string[]
}
