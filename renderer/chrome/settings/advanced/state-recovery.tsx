/*
 * Lists the state backups through the bridge, lets the user pick one and exports it. listBackups
 * and exportBackup turn a missing bridge call, an error answer and a thrown error into plain
 * values, so the component needs no catch of its own. The list is fetched on mount and again on
 * Refresh; both go through show, which sets the list, the selection, the notice and the loading
 * flag together. Both buttons are disabled while a list or an export is under way.
 */
import { useEffect, useState } from 'react'
import type { StateBackupInventoryEntry } from '../../../../shared/ipc/records/application.ts'
import { getOrlendApi } from '../../../app/bridge.ts'
import { Button } from '../../../ui/button.tsx'
import { Select } from '../../../ui/select.tsx'
import { FieldRow } from '../field-row.tsx'
import { Note, Notice } from '../notes.tsx'
import type { SectionNotice } from '../notes.tsx'
import { backupOptionLabel } from './backup-label.ts'
import css from './state-recovery.module.css'

/** The database's verified backups, and how to take one along. */
export function StateRecoveryControls() {
  const [backups, setBackups] = useState<readonly StateBackupInventoryEntry[]>([])
  const [selectedId, setSelectedId] = useState('')
  const [loading, setLoading] = useState(true)
  const [exporting, setExporting] = useState(false)
  const [notice, setNotice] = useState<SectionNotice>()

  // A string is the reason why there is no list. It empties the backups, and with them the
  // selection, so Export is disabled.
  const show = (listed: readonly StateBackupInventoryEntry[] | string) => {
    const found = typeof listed === 'string' ? [] : listed
    setBackups(found)
    // The choice survives a refresh if its backup is still listed; otherwise the first takes over,
    // which is the newest, or an empty id if there is none. The updater form reads the choice at
    // the time the answer comes, not the one from when it was asked for.
    setSelectedId((id) => (found.some((backup) => backup.id === id) ? id : (found[0]?.id ?? '')))
    setNotice(typeof listed === 'string' ? { kind: 'error', message: listed } : undefined)
    setLoading(false)
  }
  useEffect(() => void listBackups().then(show), [])
  const refresh = () => {
    setLoading(true)
    void listBackups().then(show)
  }

  const exportSelected = async () => {
    setExporting(true)
    // An old result must not stand beside a running export.
    setNotice(undefined)
    setNotice(await exportBackup(selectedId))
    setExporting(false)
  }

  return (
    <div role="group" aria-label="State backup recovery" className={css.recovery}>
      <h3>Verified retained backups</h3>
      <p>
        Export creates a new SQLite copy for portability and evidence. It cannot restore or replace this
        installation.
      </p>
      <p>One is made every day. The newest seven stay, and all from before a change of the schema.</p>
      {backups.length > 0 && (
        <FieldRow label="Backup" hint="schema, size, and creation time">
          <Select
            aria-label="Verified state backup"
            value={selectedId}
            options={backups.map((backup) => ({ value: backup.id, label: backupOptionLabel(backup) }))}
            onChange={(id) => {
              setSelectedId(id)
              // The notice may tell of the former choice.
              setNotice(undefined)
            }}
          />
        </FieldRow>
      )}
      {backups.length === 0 && notice?.kind !== 'error' && (
        <Note>{loading ? 'verifying retained backups…' : 'No verified retained backups are available.'}</Note>
      )}
      <footer>
        <Button disabled={loading || exporting} onClick={refresh}>
          Refresh
        </Button>
        <Button
          variant="primary"
          disabled={loading || exporting || !selectedId}
          onClick={() => void exportSelected()}
        >
          {exporting ? 'Exporting…' : 'Export backup…'}
        </Button>
      </footer>
      <Notice notice={notice} />
    </div>
  )
}

/** Newest first, or why there are none. */
async function listBackups(): Promise<readonly StateBackupInventoryEntry[] | string> {
  const call = getOrlendApi()?.stateBackupsList
  if (!call) return 'State backup inventory is unavailable.'
  try {
    const answer = await call()
    if (answer.outcome === 'error') return answer.message
    // Descending by time, which show relies on for its default; toSorted leaves the answer's own
    // array as it came.
    return answer.backups.toSorted((a, b) => b.modifiedAtEpochMs - a.modifiedAtEpochMs)
  } catch {
    return 'Orlend could not read verified state backups.'
  }
}

async function exportBackup(id: string): Promise<SectionNotice> {
  const call = getOrlendApi()?.stateBackupExport
  if (!call) return { kind: 'error', message: 'State backup export is unavailable.' }
  try {
    const answer = await call(id)
    // Cancelling is the user's choice, so it is told as a status and not as an error.
    if (answer.outcome === 'canceled') return { kind: 'status', message: 'Backup export canceled.' }
    if (answer.outcome === 'error') return { kind: 'error', message: answer.message }
    return { kind: 'success', message: `${answer.fileName} was exported and verified.` }
  } catch {
    return { kind: 'error', message: 'Orlend could not export the verified state backup.' }
  }
}
