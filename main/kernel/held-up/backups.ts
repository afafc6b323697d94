import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import { missingBackup } from '../../state/index.ts'

/** A format keeps the time zone in which it was made, and a laptop travels. */
const dayOf = (moment: number): string =>
  new Intl.DateTimeFormat('en-GB', { day: 'numeric', month: 'long' }).format(moment)

/** Backups that have failed for days. Nothing stands still yet, and a mishap would take all work since. */
export function missingBackups(): readonly HeldUp[] {
  const missing = missingBackup()
  if (!missing) return []
  const row = { id: 'backups', kind: 'stands', canvasName: '', nodeId: '' } as const
  if (missing.remedy) {
    const { known, todo } = missing.remedy
    return [{ ...row, who: 'The database', what: `is damaged. ${known}`, todo: `${todo}.` }]
  }
  // What to do about it comes last, where a long line is cut.
  const [fault, remedy] = missing.message.split(/; (.*)/s)
  return [
    {
      ...row,
      who: 'No backup',
      what: `since ${dayOf(missing.since)}: ${fault}`,
      todo: `${remedy ? `${remedy[0]!.toUpperCase()}${remedy.slice(1)}. ` : ''}It is tried again every hour.`,
    },
  ]
}
