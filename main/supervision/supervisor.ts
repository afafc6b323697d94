import { launchd } from './launchd.ts'
import { systemdUser } from './systemd-user.ts'

/** The part of the system that can run the application as a service. */
export interface Supervisor {
  readonly name: 'launchd' | 'systemd-user'
  readonly observe: () => Promise<ServiceState>
  /** Asks it to start the service. Answers whether it did. */
  readonly start: () => Promise<boolean>
}

export type ServiceState =
  | 'absent'
  | 'stopped'
  /** This very process is the service. */
  | 'current'
  /** The service runs, as another process. */
  | 'other'
  /** It gave no answer, or one that makes no sense. */
  | 'unknown'

export function platformSupervisor(): Supervisor | undefined {
  if (process.platform === 'darwin') return launchd()
  return process.platform === 'linux' ? systemdUser() : undefined
}
