export { sameJson } from './canonical-json.ts'
export { CurrentWork } from './current-work.ts'
export { databaseFailed, WorkAuthorityError } from './failures.ts'
export type { WorkAuthorityReason, WorkReplicationError, WorkRepositoryError } from './failures.ts'
export { endOf } from './give-up.ts'
export { quoted } from './guards.ts'
export { FORGOTTEN_CANVASES } from './lost-records.ts'
export { MOST_LOST } from './peer-acknowledgements.ts'
export type { RequestDisposition, WorkAction } from './record-bodies.ts'
export { routeCursor } from './record-ids.ts'
export type { RouteCursor } from './record-ids.ts'
export { workRecord } from './records.ts'
export type { IntentFactBasis, WorkCommand, WorkFact, WorkRecord, WorkRejectionReason } from './records.ts'
export { decideReportDirection, reportDirectionMessage } from './report-direction.ts'
export {
  STATION_API_MAX_ACKS_PER_REPORT,
  STATION_API_MAX_RECORDS_PER_REPORT,
  STATION_API_MAX_REPORT_BATCH_BYTES,
  decideReportBatchAdmission,
  reportBatchAdmissionMessage,
} from './report-limits.ts'
export type { ReportBatch } from './report-limits.ts'
export type { CommandStatus, Refusal, SentCommand, TaskInWork } from './work-reads.ts'
export { WorkRepository, WorkRepositoryLive } from './work-repository.ts'
export type { Committed, WorkRepositoryShape } from './work-repository.ts'
export type { CanvasWorkProjection, Lane } from './work-snapshots.ts'
