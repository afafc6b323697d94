/*
 * Checks that the routes in a batch agree with the two installations the report names as sender
 * and target. Records are checked first, in batch order, then the acknowledgements, and the first
 * mismatch is returned as a tagged value instead of being thrown. A caller that gets anything but
 * 'valid' can pass it to the message function for its text.
 */
import type { InstallationId } from '../../shared/work/types.ts'
import type { RouteCursor, WorkRecordId } from './record-ids.ts'
import type { WorkRecord } from './records.ts'
import type { ReportBatch } from './report-limits.ts'

export interface DirectedReport {
  readonly senderInstallationId: InstallationId
  readonly targetInstallationId: InstallationId
  readonly batch: ReportBatch
}

export type ReportDirection = { readonly _tag: 'valid' } | MisdirectedReport

export type MisdirectedReport =
  | { readonly _tag: 'same-installation' }
  | { readonly _tag: 'record-event-home-mismatch'; readonly id: WorkRecordId }
  | {
      readonly _tag: 'record-entity-home-mismatch'
      readonly id: WorkRecordId
      readonly expectedEntityHome: InstallationId
    }
  | { readonly _tag: 'acknowledgement-event-home-mismatch'; readonly cursor: RouteCursor }

/** A report carries what its sender wrote, and acknowledges what its target wrote. */
export function decideReportDirection(report: DirectedReport): ReportDirection {
  const { senderInstallationId: sender, targetInstallationId: target, batch } = report
  // With equal homes the command and non-command rules below would demand the same route, so they
  // could not tell the two directions apart.
  if (sender === target) return { _tag: 'same-installation' }
  for (const record of batch.records) {
    const { id } = record
    if (id.route.eventHome !== sender) return { _tag: 'record-event-home-mismatch', id }
    // From center to remote, a command must be on the route center/remote, and a fact or
    // disposition on center/center.
    const expectedEntityHome = entityHomeInReport(record, sender, target)
    if (id.route.entityHome !== expectedEntityHome) {
      return { _tag: 'record-entity-home-mismatch', id, expectedEntityHome }
    }
  }
  // An empty list finds nothing, so a batch without records or acknowledgements is valid between
  // two different installations.
  const cursor = batch.acknowledge.find(({ eventHome }) => eventHome !== target)
  return cursor === undefined ? { _tag: 'valid' } : { _tag: 'acknowledgement-event-home-mismatch', cursor }
}

export function reportDirectionMessage(refusal: MisdirectedReport): string {
  switch (refusal._tag) {
    case 'same-installation':
      return 'Report sender and target installations must differ'
    case 'record-event-home-mismatch':
      return 'Every report record eventHome must equal senderInstallationId'
    case 'record-entity-home-mismatch':
      return `Report record entityHome must equal ${refusal.expectedEntityHome}`
    case 'acknowledgement-event-home-mismatch':
      return 'Every report acknowledgement eventHome must equal targetInstallationId'
  }
}

/** Commands are for the receiver to decide; facts and dispositions tell what the sender decided. */
export const entityHomeInReport = (
  { recordType }: WorkRecord,
  sender: InstallationId,
  target: InstallationId,
): InstallationId => (recordType === 'command' ? target : sender)
