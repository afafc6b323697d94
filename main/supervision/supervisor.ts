/** The part of the system that can run the application as a service. */
export interface StationSupervisor {
  readonly metadata: {
    readonly provider: 'launchd' | 'systemd-user' | 'standalone'
    readonly displayName: string
    /** Under which name the system knows the service. */
    readonly serviceLabel?: string
    /** What helps where the service does not run as it should. */
    readonly recovery: { readonly title: string; readonly detail: string }
  }
  readonly observe: () => Promise<StationSupervisorObservation>
  /** Asks it to start the service. Answers whether it did. */
  readonly requestHandoff: () => Promise<boolean>
}

export type StationSupervisorObservation =
  | 'absent'
  | 'stopped'
  /** This very process is the service. */
  | 'current'
  /** The service runs, as another process. */
  | 'other'
  /** It gave no answer, or one that makes no sense. */
  | 'unknown'
