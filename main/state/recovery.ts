/*
 * Runs the backup jobs that list and export backups as effects that share one typed error. Both
 * pass through one wrapper, which names the operation in the error and in the tracing span, as in
 * state.recovery.list-backups.
 */
import { Data, Effect } from 'effect'
import { runBackupJob } from './backup-jobs.ts'
import { stateDatabasePath } from './state-path.ts'

export class StateRecoveryError extends Data.TaggedError('StateRecoveryError')<{
  readonly operation: 'list-backups' | 'export-backup'
  readonly message: string
  readonly cause: unknown
}> {}

export const listStateBackups = (databasePath = stateDatabasePath()) =>
  recover('list-backups', () => runBackupJob('listBackups', databasePath))

export const exportStateBackup = (id: string, destination: string, databasePath = stateDatabasePath()) =>
  recover('export-backup', () => runBackupJob('exportBackup', databasePath, id, destination))

/**
 * The job's own error stays as the cause and lends its message, so a caller can log the detail.
 */
const recover = <A>(operation: StateRecoveryError['operation'], run: () => Promise<A>) =>
  Effect.tryPromise({
    try: run,
    catch: (cause) => new StateRecoveryError({ operation, message: (cause as Error).message, cause }),
  }).pipe(Effect.withSpan(`state.recovery.${operation}`))
