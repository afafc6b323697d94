/**
 * Plain read-only shapes for the results of several application tasks: a health report, folder
 * listings, start at login, state backups and updates. Nothing here runs, so the rules are those
 * that the types can hold. Where a call can fail, its answer is a union told apart by `ok` or
 * `outcome`, and a reader has to test that field before the rest can be reached. `UpdateStatus` is
 * the exception: one flat record for all phases, with optional parts.
 */
export interface DoctorReport {
  readonly checkedAt: string
  readonly station: StationInfo
  readonly services: readonly DoctorResult[]
  readonly recommendations: readonly string[]
}

export interface StationInfo {
  readonly name: string
  readonly version: string
  readonly userDataPath: string
  readonly stationPluginPath: string
  readonly tavikRoot: string
}

export interface DoctorResult {
  readonly id: string
  readonly label: string
  readonly status: 'ok' | 'warning' | 'error'
  readonly detail: string
  /**
   * The values are `unknown`, so a reader has to check the type of each one before using it.
   */
  readonly metadata?: { readonly [name: string]: unknown }
}

export interface DirectoryEntry {
  readonly name: string
  readonly path: string
  readonly kind: 'directory' | 'file'
  readonly size: number
  readonly modifiedAt: string
}

export interface SelectedFolder {
  readonly root: string
  readonly entries: readonly DirectoryEntry[]
}

interface LoginItemState {
  readonly openAtLogin: boolean
  readonly openAsHidden: boolean
  readonly wasOpenedAtLogin: boolean
  readonly wasOpenedAsHidden: boolean
}

/**
 * Only `apple-login-items` can come with a state, but it can fail too, so the provider alone does
 * not tell success. The other two providers always come with a message.
 */
export type LoginItemResult =
  | { readonly ok: true; readonly provider: 'apple-login-items'; readonly state: LoginItemState }
  | {
      readonly ok: false
      readonly provider: 'apple-login-items' | 'systemd-supervision' | 'unsupported'
      readonly message: string
    }

export interface StateBackupInventoryEntry {
  readonly id: string
  readonly file: string
  readonly bytes: number
  /**
   * A number, unlike the string `modifiedAt` of a directory entry, so the two cannot be compared
   * directly.
   */
  readonly modifiedAtEpochMs: number
  readonly schemaVersion: number
  readonly schemaSha256: string
}

export type StateRecoveryListResult =
  | { readonly outcome: 'listed'; readonly backups: readonly StateBackupInventoryEntry[] }
  | { readonly outcome: 'error'; readonly code: 'inventory-failed'; readonly message: string }

/**
 * `canceled` is neither success nor error and has no message: code that takes everything but
 * `exported` for an error finds nothing to show.
 */
export type StateRecoveryExportResult =
  | {
      readonly outcome: 'exported'
      readonly backup: StateBackupInventoryEntry
      readonly fileName: string
      readonly sha256: string
    }
  | { readonly outcome: 'canceled' }
  | {
      readonly outcome: 'error'
      readonly code: 'invalid-backup-id' | 'dialog-failed' | 'export-failed'
      readonly message: string
    }

export type UpdatePhase = 'idle' | 'checking' | 'available' | 'downloading' | 'ready' | 'installing' | 'error'

export type UpdateErrorCode =
  | 'not-packaged'
  | 'platform-unsupported'
  | 'check-failed'
  | 'download-failed'
  | 'readiness-failed'
  | 'install-refused'
  | 'not-ready'
  | 'candidate-mismatch'
  | 'unknown'

/**
 * The type does not tie the optional parts to `phase`: whoever builds a status has to keep them in
 * step, and a reader still has to check that they are there.
 */
export interface UpdateStatus {
  readonly phase: UpdatePhase
  readonly currentVersion: string
  readonly available?: AvailableRelease
  /** Only while downloading. */
  readonly progress?: UpdateDownloadProgress
  /** Only in phase `error`. */
  readonly error?: UpdateErrorInfo
  readonly canInstall: boolean
  readonly lastCheckedAt?: string
}

export interface AvailableRelease {
  readonly version: string
  readonly releaseDate?: string
  readonly releaseName?: string
  readonly releaseNotes?: string
}

export interface UpdateDownloadProgress {
  readonly percent: number
  readonly bytesPerSecond: number
  readonly transferred: number
  readonly total: number
}

export interface UpdateErrorInfo {
  readonly code: UpdateErrorCode
  readonly message: string
}
