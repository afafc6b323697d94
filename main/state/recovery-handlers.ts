/*
 * Turns the listing and the export of backups into handlers that resolve to a plain outcome
 * object, even when the operation behind them rejects. An export passes three steps in order: the
 * form of the id, the operator's choice of a destination, then the copy itself, and a failure at
 * each has its own code. The operations are passed in, so nothing here touches the database or the
 * disk.
 */
import { basename } from 'node:path'
import type {
  StateBackupInventoryEntry,
  StateRecoveryExportResult,
  StateRecoveryListResult,
} from '../../shared/ipc/records/application.ts'
import type { StateBackupExportReceipt } from './backup-inventory.ts'

export interface StateRecoveryOperations {
  readonly listBackups: () => Promise<readonly StateBackupInventoryEntry[]>
  readonly exportBackup: (id: string, destination: string) => Promise<StateBackupExportReceipt>
}

/** Asks the operator where the copy goes. */
export type ChooseDestination = (
  suggestedFileName: string,
) => Promise<{ readonly outcome: 'canceled' } | { readonly outcome: 'selected'; readonly path: string }>

/**
 * Takes any version digit, so ids of version 1 pass as well as those of version 4. The anchors
 * matter, since the id goes into a suggested file name: '../orlend.db' must not match.
 */
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i

/** These always answer. The page gets fixed sentences; what went wrong in detail stays in the log. */
export function createStateRecoveryIpcHandlers({ listBackups, exportBackup }: StateRecoveryOperations) {
  return {
    async list(): Promise<StateRecoveryListResult> {
      try {
        return { outcome: 'listed', backups: await listBackups() }
      } catch (error) {
        console.error('[orlend:state] backups could not be listed', error)
        return {
          outcome: 'error',
          code: 'inventory-failed',
          message: 'Orlend could not verify retained state backups.',
        }
      }
    },

    async export(id: unknown, chooseDestination: ChooseDestination): Promise<StateRecoveryExportResult> {
      // The type is checked first, because test would turn a value that is not a string into text
      // and match that.
      if (typeof id !== 'string' || !UUID.test(id)) {
        return refuse('invalid-backup-id', 'The selected state backup is invalid.')
      }
      let choice: Awaited<ReturnType<ChooseDestination>>
      try {
        choice = await chooseDestination(`orlend-state-backup-${id}.db`)
      } catch (error) {
        console.error('[orlend:state] the export chooser failed', error)
        return refuse('dialog-failed', 'Orlend could not open the backup export chooser.')
      }
      // A cancel is passed on as it is; it is no error and is not logged.
      if (choice.outcome === 'canceled') return choice
      if (choice.path === '') {
        return refuse('dialog-failed', 'The backup export chooser returned no destination.')
      }
      try {
        const { backup, destination, sha256 } = await exportBackup(id, choice.path)
        // Only the last part of the path goes back, so '/somewhere/copy.db' is answered as
        // 'copy.db'.
        return { outcome: 'exported', backup, fileName: basename(destination), sha256 }
      } catch (error) {
        console.error('[orlend:state] a backup could not be exported', error)
        return refuse(
          'export-failed',
          'The verified state backup could not be exported. Choose a new file name; existing files are never overwritten.',
        )
      }
    },
  }
}

const refuse = (
  code: Extract<StateRecoveryExportResult, { outcome: 'error' }>['code'],
  message: string,
): StateRecoveryExportResult => ({ outcome: 'error', code, message })
