import { messageOf } from '../../shared/message-of.ts'
import { look } from './backup-files.ts'
import { runBackupJob } from './backup-jobs.ts'
import { assertRoomForCopies } from './backup.ts'
import { NewerState } from './migration.ts'
import { SettingsError } from './settings-error.ts'
import { StateEngineError } from './state-engine.ts'
import { stateDatabasePath } from './state-path.ts'
import { hindersWriting, tellsDamage, tellsLoss } from './trouble.ts'

const HOUR_MS = 3_600_000

/** What is known of a damaged database, and what the operator can do. */
export interface Remedy {
  readonly known: string
  readonly todo: string
}

/** Whoever asks has a failure to tell already. */
const newestSoundBackup = (path: string) => runBackupJob('newestSoundBackup', path).catch(() => undefined)

const putInPlace = (backup: string) => `put a copy of that backup in its place: ${backup}`

/** For a backup that was made of it just now. */
export const remedyWith = (backup: string, now = Date.now()): Remedy => ({
  known: `All that was in it on ${timeOf(now)} is saved`,
  todo: `Quit, and ${putInPlace(backup)}`,
})

/** For when none can be made of it. */
export async function remedyWithout(path: string, fault = '', now = Date.now()): Promise<Remedy> {
  const newest = await newestSoundBackup(path)
  // Something else may be in the way, such as a full disk, and all be saved once it is gone.
  const isHindered = fault !== '' && !tellsDamage(fault)
  const why = isHindered ? `It cannot be saved: ${fault}. ` : fault && 'Not all of it can be read. '
  const quit = isHindered ? 'Mend that; if it is of no use, quit' : 'Quit'
  if (!newest) {
    return {
      known: `${why}There is no sound backup`,
      todo: `${quit}, and move its folder away to begin anew`,
    }
  }
  const hours = Math.round((now - newest.madeAt) / HOUR_MS)
  const since = hours > 1 ? `in the ${hours} hours since` : 'since'
  return {
    known: `${why}Its newest sound backup is of ${timeOf(newest.madeAt)}; what came ${since} is missing there`,
    todo: `${quit}, and ${putInPlace(newest.path)}`,
  }
}

async function remedyAtStart(path: string): Promise<Remedy> {
  // A service is started again and again, every few seconds: what its operator was told to copy has to stay.
  const made = await runBackupJob('recentCopy', path).catch(() => undefined)
  if (made) return remedyWith(made.path, made.madeAt)
  try {
    await runBackupJob('removeOldBackups', path)
    assertRoomForCopies(path, 1)
    return remedyWith((await runBackupJob('createBackup', path)).path)
  } catch (error) {
    return remedyWithout(path, messageOf(error))
  }
}

/** What the operator can do when the application does not start for this failure of the state. */
export async function adviceAtStart(error: Error): Promise<string> {
  const path = stateDatabasePath()
  const log = `${path}-wal`
  // Beside the writes of another database a copy would be refused, too.
  const andMoveLog = ` and move ${log} away`
  if (error.cause instanceof NewerState) {
    return `A newer version has worked with ${path}: install that one again. Nothing was changed.`
  }
  // Whoever put a backup in the place of a database that is whole would lose a day for nothing.
  if (hindersWriting(error.message)) return 'Nothing was changed. When that is done, start again.'
  if (tellsDamage(error.message) || tellsLoss(error.message)) {
    const { known, todo } = await (tellsLoss(error.message) ? remedyWithout(path) : remedyAtStart(path))
    // One that has opened takes them in when the application ends.
    const stays = error instanceof StateEngineError && error.operation === 'open' && look(log)?.size
    return `${known}. ${todo}${stays ? andMoveLog : ''}. Then start again.`
  }
  const newest = await newestSoundBackup(path)
  const andLog = error.message.includes(log) ? andMoveLog : ''
  const ways = [
    // A new setting leaves the tables as they are.
    error instanceof SettingsError && error.code === 'corrupt'
      ? 'if a newer version has worked with it, install that one again'
      : 'mend the cause',
    newest && `put a copy of its backup of ${timeOf(newest.madeAt)} in its place (${newest.path})${andLog}`,
    'move its folder away to begin anew',
  ]
  return `${path} was left as it is; ${ways.filter(Boolean).join(', or ')}. Then start again.`
}

/** A format keeps the time zone in which it was made, and a laptop travels. */
const timeOf = (moment: number): string =>
  new Intl.DateTimeFormat('en-GB', {
    day: 'numeric',
    month: 'long',
    hour: '2-digit',
    minute: '2-digit',
  }).format(moment)
