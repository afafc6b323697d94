/** A session name; null is herdr's default session. */
export type HerdrSession = string | null

/**
 * A caller narrows by `ok` first. On failure `code` is a closed set to branch on, while `message`
 * is free text.
 */
export type HerdrOpResult<Data> =
  | { readonly ok: true; readonly data: Data }
  | {
      readonly ok: false
      readonly code: 'invalid' | 'not_found' | 'missing' | 'timeout' | 'unreachable' | 'failed'
      readonly message: string
    }

export interface HerdrHost {
  readonly id: string
  readonly label: string
}

export interface HerdrSessionRow {
  readonly name: string
  readonly default?: boolean
  readonly running?: boolean
}

export interface HerdrWorkspaceRow {
  readonly workspaceId: string
  readonly label?: string
  readonly tabCount?: number
  readonly paneCount?: number
  readonly agentStatus?: string
}

export interface HerdrTabRow {
  readonly tabId: string
  readonly workspaceId?: string
  readonly label?: string
  readonly paneCount?: number
  readonly agentStatus?: string
}

/**
 * Only `paneId` is certain. Everything else may be missing, and a missing value is not the same as
 * false or zero: a pane without `focused` has not been reported as unfocused.
 */
export interface HerdrPaneRow {
  readonly paneId: string
  readonly workspaceId?: string
  readonly tabId?: string
  readonly terminalId?: string
  readonly cwd?: string
  readonly foregroundCwd?: string
  readonly agent?: string
  readonly agentStatus?: string
  readonly agentSession?: {
    readonly agent?: string
    readonly kind?: string
    readonly source?: string
    readonly value?: string
  }
  readonly label?: string
  readonly focused?: boolean
  readonly revision?: number
  /**
   * Each number may be missing even when `scroll` itself is there, so a position has to be checked
   * field by field.
   */
  readonly scroll?: {
    readonly offsetFromBottom?: number
    readonly maxOffsetFromBottom?: number
    readonly viewportRows?: number
  }
}

export interface HerdrForegroundProcess {
  readonly name?: string
  readonly cmdline?: string
  readonly pid?: number
}

/**
 * Adds to a pane's row what is gathered around it. All additions are optional, so a bare
 * `HerdrPaneRow` fits this type as well.
 */
export interface HerdrPaneMeta extends HerdrPaneRow {
  readonly workspaceLabel?: string
  readonly tabLabel?: string
  /** The pane's last line that is not blank. */
  readonly preview?: string
  readonly processes?: readonly HerdrForegroundProcess[]
  readonly service?: HerdrServiceProjection
}

/** The development server, if any, that runs in a pane. */
export interface HerdrServiceProjection {
  readonly hostId: string
  /**
   * Has three cases: a name, null for the default session, or left out altogether. A plain truth
   * test runs the last two together.
   */
  readonly session?: HerdrSession
  readonly paneId: string
  readonly health: 'skipped' | 'pending' | 'unknown' | 'live' | 'stale' | 'dead'
  readonly processes?: readonly HerdrForegroundProcess[]
  readonly interesting: boolean
  readonly ports?: readonly { readonly port: number; readonly protocol: 'tcp' }[]
  readonly url?: string
  readonly hostBase?: string
  /**
   * Either true or left out, never false, so a test against false never matches.
   */
  readonly serveJoined?: true
  readonly serveLabel?: string
  readonly checkedAt?: number
  readonly error?: string
  readonly priority?: 'intent' | 'change' | 'ambient'
}

/**
 * `error` is optional beside two required lists, so a catalog with an error still has lists, which
 * may be empty. Check `error` before taking an empty list to mean that there is nothing.
 */
export interface HerdrServeCatalog {
  readonly hostId: string
  readonly entries: readonly HerdrServeEntry[]
  readonly services: readonly HerdrServeEntry[]
  readonly fetchedAt?: number
  readonly error?: string
}

/**
 * `kind` does not narrow the optional fields: even for `web` the type does not promise a
 * `publicUrl`.
 */
export interface HerdrServeEntry {
  readonly kind: 'svc' | 'web' | 'tcp-forward'
  readonly id: string
  readonly label: string
  readonly publicUrl?: string
  readonly publicHost?: string
  readonly publicPort?: number
  readonly path?: string
  readonly localPort?: number
  readonly localProxy?: string
  readonly https: boolean
}

/** The ids of what a create operation made, as far as herdr told them. */
export interface HerdrCreated {
  readonly workspaceId?: string
  readonly tabId?: string
  readonly paneId?: string
  readonly terminalId?: string
}

/**
 * Names a terminal by host, session and terminal id, not by pane id. `cols` and `rows` can be left
 * out one without the other.
 */
export interface HerdrTerminalInput {
  readonly hostId: string
  readonly session?: HerdrSession
  readonly terminalId: string
  readonly cols?: number
  readonly rows?: number
}

export interface HerdrStreamInput extends HerdrTerminalInput {
  readonly takeover?: boolean
}

export interface HerdrRetainedFrames {
  readonly frames: readonly string[]
  readonly cols?: number
  readonly rows?: number
}

/**
 * A refusal has its text in `message`, whereas `HerdrStreamResult` and `HerdrPasteResult` have
 * theirs in `error`.
 */
export type HerdrStreamOpenResult =
  | { readonly ok: true; readonly streamId: string; readonly retained: HerdrRetainedFrames }
  | { readonly ok: false; readonly message: string }

export type HerdrStreamResult = { readonly ok: true } | { readonly ok: false; readonly error: string }

export type HerdrPasteResult =
  | { readonly ok: true; readonly path: string }
  | { readonly ok: false; readonly error: string }

export interface HerdrScrollPoint {
  readonly column?: number
  readonly row?: number
  readonly modifiers?: number
}

/**
 * The intersection puts `streamId` on every event, whatever its `type`, so events can be matched
 * to their stream before they are narrowed. A `closed` event always has a `code`, but its `reason`
 * may be missing.
 */
export type HerdrStreamEvent = { readonly streamId: string } & (
  | {
      readonly type: 'frame'
      /**
       * Text, despite the name: it has to be read together with `encoding`, which every frame
       * carries.
       */
      readonly bytes: string
      readonly encoding: string
      readonly full?: boolean
      readonly width?: number
      readonly height?: number
      readonly seq?: number
    }
  | { readonly type: 'error'; readonly message: string }
  | { readonly type: 'closed'; readonly reason?: string; readonly code: string }
)

export interface HerdrMirrorState {
  readonly hostId: string
  readonly fresh: boolean
  readonly lastSyncAt?: number
}

/**
 * Says whether the host's mirror is fresh, but not when it was last synced; that stands only in
 * `HerdrMirrorState`. `fresh` is there for both kinds.
 */
export interface HerdrMirrorEvent {
  readonly hostId: string
  readonly kind: 'state' | 'change'
  readonly fresh: boolean
}
