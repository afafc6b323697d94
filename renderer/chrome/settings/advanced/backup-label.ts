import type { StateBackupInventoryEntry } from '../../../../shared/ipc/records/application.ts'

const KIB = 1024
const MIB = KIB * KIB

export function formatBackupBytes(bytes: number): string {
  if (bytes < KIB) return `${bytes} B`
  return bytes < MIB ? `${Math.ceil(bytes / KIB)} KiB` : `${(bytes / MIB).toFixed(1)} MiB`
}

/** When the backup was made, how large it is, and which versions can read it. */
export function backupOptionLabel(backup: StateBackupInventoryEntry): string {
  const made = new Date(backup.modifiedAtEpochMs)
  const date = Number.isNaN(made.getTime())
    ? 'unknown date'
    : made.toISOString().slice(0, 16).replace('T', ' ')
  return `${date} UTC · ${formatBackupBytes(backup.bytes)} · schema ${backup.schemaVersion}`
}
