/** The part of the system that can run the application as a service. */
export interface StationSupervisor {
  readonly name: 'launchd' | 'systemd-user'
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
