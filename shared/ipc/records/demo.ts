/** The other machine of the film. There is none behind it. */
export const DEMO_HOST = 'studio'

export interface DemoState {
  readonly active: boolean
  readonly autoroll: boolean
}

/**
 * `kind` decides where the target stands: `ensure-pane` holds `host` and `paneId` inside `pane`,
 * `set-status` holds both at the top, and `reset-host` has a host and no pane. A handler has to
 * narrow by `kind` before it reads them.
 */
export type DemoCommand =
  | {
      readonly kind: 'ensure-pane'
      readonly pane: {
        readonly host: string
        readonly paneId: string
        readonly agent: string
        readonly label: string
      }
      readonly status: string
    }
  | {
      readonly kind: 'set-status'
      readonly host: string
      readonly paneId: string
      readonly status: string
    }
  | { readonly kind: 'reset-host'; readonly host: string }

export type DemoCommandResult = { readonly ok: true } | { readonly ok: false; readonly error: string }

/** What a take did, and when. */
export interface DemoEdl {
  readonly scenarioId: string
  readonly bpm: number
  readonly startedAtEpochMs: number
  readonly entries: readonly DemoEdlEntry[]
}

export interface DemoEdlEntry {
  readonly beat: number
  readonly plannedMs: number
  readonly actualMs: number
  readonly op: string
}

/**
 * Success gives back a path, not the entries; a failure has only a text, with no code to branch
 * on.
 */
export type DemoEdlResult =
  | { readonly ok: true; readonly path: string }
  | { readonly ok: false; readonly error: string }
