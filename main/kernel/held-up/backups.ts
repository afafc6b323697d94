import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import { missingBackup } from '../../state/index.ts'

/** Node.js stays in the time zone of its start until this variable is touched, and a laptop travels. */
function dayOf(moment: number): string {
  if (process.env.TZ === undefined) delete process.env.TZ
  return new Intl.DateTimeFormat('en-GB', { day: 'numeric', month: 'long' }).format(moment)
}

/** Backups that have failed for days. Nothing stands still yet, and a mishap would take all work since. */
export function missingBackups(): readonly HeldUp[] {
  const missing = missingBackup()
  if (!missing) return []
  return [
    {
      id: 'backups',
      kind: 'stands',
      canvasName: '',
      nodeId: '',
      who: 'No backup',
      what: `since ${dayOf(missing.since)}: ${missing.message}`,
      todo: 'It is tried again every hour.',
    },
  ]
}
