export interface ProcessRow {
  readonly pid: number
  /** Missing for the first process of all. */
  readonly parentPid?: number | undefined
  readonly processGroupId: number
  readonly sessionId: number
  /** Stays the same for the life of a process and differs for a later one with the same pid. */
  readonly startKey: string
  /** Ended, but its parent has not asked for the outcome yet. */
  readonly defunct?: boolean
}

interface ProcessOrigin {
  /** Missing for the first process of all. */
  readonly parentPid?: number
  /** With its arguments, as far as they can be read. */
  readonly command: string
}

export interface ProcessTable {
  readonly row: (pid: number) => ProcessRow | undefined
  /** All processes, or nothing when the table cannot be trusted. Does not hold up the main process. */
  readonly snapshot: () => Promise<readonly ProcessRow[] | undefined>
  readonly originOf: (pid: number) => ProcessOrigin | undefined
}
