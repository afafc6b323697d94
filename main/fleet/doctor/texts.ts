/*
 * Turns doctor facts into strings for the report: free text on one line, cursors joined by commas,
 * and readiness flags, where an absent one counts as `false`.
 */
import type { RouteCursor } from '../../records/index.ts'
import type { StationReadiness } from '../../station/index.ts'

/**
 * Cuts last, so the 512 are counted after whitespace was folded.
 */
export const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim().slice(0, 512)

export const cursorsText = (cursors: readonly RouteCursor[]): string =>
  cursors.map(({ eventHome, entityHome, through }) => `${eventHome}->${entityHome}:${through}`).join(',')

export const readinessTexts = (readiness: Partial<StationReadiness> = {}) => ({
  databaseReady: String(readiness.database ?? false),
  workControlReady: String(readiness.workControl ?? false),
  simulationReady: String(readiness.simulation ?? false),
  sessionReady: String(readiness.session ?? false),
})
