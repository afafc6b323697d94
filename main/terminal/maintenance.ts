import { randomBytes } from 'node:crypto'

/** What the host saw when somebody asked whether the station is at rest. */
export interface MaintenanceEvidence {
  readonly activeTerminalSessions: number
  /** New for every question. */
  readonly observationId: string
}

declare const maintenanceBrand: unique symbol

/** While somebody holds it, no session can be opened. */
export interface MaintenanceLease {
  readonly [maintenanceBrand]: true
}

export interface MaintenanceRefusal {
  readonly acquired: false
  readonly evidence: MaintenanceEvidence
  readonly reason: 'shutting_down' | 'maintenance_held' | 'active_sessions'
}

export type MaintenanceAdmission =
  | { readonly acquired: true; readonly evidence: MaintenanceEvidence; readonly lease: MaintenanceLease }
  | MaintenanceRefusal

export const TERM_MAINTENANCE_OBSERVATION_BYTES = 8

export function mintMaintenanceObservation(activeTerminalSessions: number): MaintenanceEvidence {
  const id = randomBytes(TERM_MAINTENANCE_OBSERVATION_BYTES).toString('hex')
  return Object.freeze({ activeTerminalSessions, observationId: `tm_${id}` })
}
