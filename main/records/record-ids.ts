import { installationId } from '../../shared/work/decoders.ts'
import { matching, record } from '../../shared/work/strict-decoder.ts'
import type { InstallationId } from '../../shared/work/types.ts'

export interface WorkRoute {
  /** Wrote the record. */
  readonly eventHome: InstallationId
  /** Decides about the item. */
  readonly entityHome: InstallationId
}

/** Decimal text, counted from 1 on each route. Numbers may grow past what a double holds. */
export type WorkLogicalSequence = string

export interface WorkRecordId {
  readonly route: WorkRoute
  readonly seq: WorkLogicalSequence
}

/** The highest sequence of a route that was received or acknowledged. */
export interface RouteCursor extends WorkRoute {
  readonly through: WorkLogicalSequence
}

const workLogicalSequence = matching(/^[1-9][0-9]{0,31}$/, 'a sequence of 1 to 32 digits')

const homes = { eventHome: installationId, entityHome: installationId }
const workRoute = record<WorkRoute>(homes)
export const workRecordId = record<WorkRecordId>({ route: workRoute, seq: workLogicalSequence })
export const routeCursor = record<RouteCursor>({ ...homes, through: workLogicalSequence })

export const recordId = (
  eventHome: InstallationId,
  entityHome: InstallationId,
  seq: WorkLogicalSequence,
): WorkRecordId => ({ route: { eventHome, entityHome }, seq })

export const sameRoute = (a: WorkRoute, b: WorkRoute): boolean =>
  a.eventHome === b.eventHome && a.entityHome === b.entityHome

export const sameId = (a: WorkRecordId | null, b: WorkRecordId | null): boolean =>
  a === null || b === null ? a === b : a.seq === b.seq && sameRoute(a.route, b.route)
