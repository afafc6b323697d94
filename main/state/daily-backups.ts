import { dirname } from 'node:path'
import { Effect } from 'effect'
import type { DoctorResult } from '../../shared/ipc/records/application.ts'
import { messageOf } from '../../shared/message-of.ts'
import { look } from './backup-files.ts'
import { runBackupJob } from './backup-jobs.ts'
import { assertRoomForCopies, reconcilePendingStateBackups } from './backup.ts'
import { retainedBackups } from './retained-backups.ts'
import type { StateEngineShape } from './state-engine.ts'
import { tellsDamage } from './trouble.ts'

const HOUR_MS = 3_600_000
/** Whoever starts a little earlier than yesterday has a new day all the same. */
const DAY_MS = 20 * HOUR_MS

/** A start has enough to do. */
const FIRST_LOOK_MS = 20_000
/** By the clock on the wall: a machine that sleeps at night still gets its backup. */
const LOOK_EVERY_MS = 10 * 60_000

interface MissingBackup {
  /** Epoch milliseconds of the newest backup, or of the database when there is none. */
  readonly since: number
  /** Why, and what the operator can do. */
  readonly message: string
}

let failure: (MissingBackup & { readonly at: number }) | undefined

/** From now on there is a backup of every day on which the application runs. Answers what stops it. */
export function startDailyBackups(state: StateEngineShape): () => void {
  // A run that was killed may have left half a backup, which would spoil the list of the others.
  try {
    reconcilePendingStateBackups(dirname(state.info.path))
  } catch {
    // The next backup fails for the same reason, and that is told.
  }
  const look = () => void backUpOnceADay(state)
  const first = setTimeout(look, FIRST_LOOK_MS).unref()
  const all = setInterval(look, LOOK_EVERY_MS).unref()
  return () => [first, all].forEach(clearInterval)
}

/** Never fails. What went wrong is tried again an hour later. */
export async function backUpOnceADay(state: StateEngineShape, now = Date.now()): Promise<void> {
  if (failure && Math.abs(now - failure.at) < HOUR_MS) return
  const { path } = state.info
  try {
    // A clock that was wrong for a while may have dated one to next year.
    if (!retainedBackups(path).some(({ madeAt }) => Math.abs(now - madeAt) < DAY_MS)) {
      // Those too many may take the room that the new one needs.
      await runBackupJob('removeOldBackups', path)
      assertRoomForCopies(path, 1)
      await Effect.runPromise(state.backup())
      await runBackupJob('removeOldBackups', path)
    }
    failure = undefined
  } catch (error) {
    const message = messageOf(error)
    if (message !== failure?.message) console.error('[orlend:state] no backup could be made:', message)
    failure = { at: now, message, since: retainedBackups(path)[0]?.madeAt ?? Number(look(path)?.birthtimeMs) }
  }
}

/**
 * From the second day on: the application may have been started anew meanwhile. Damage is told at once, since all that is
 * saved after it will be lost with it.
 */
export const missingBackup = (): MissingBackup | undefined =>
  failure && (tellsDamage(failure.message) || Math.abs(failure.at - failure.since) >= 2 * DAY_MS)
    ? failure
    : undefined

export function checkBackups(databasePath: string): DoctorResult {
  const [newest] = retainedBackups(databasePath)
  const last = newest ? `newest ${new Date(newest.madeAt).toISOString()}` : 'none yet'
  const row = { id: 'backups', label: 'Backups' }
  return failure
    ? { ...row, status: 'error', detail: `${failure.message} · ${last}` }
    : { ...row, status: 'ok', detail: last }
}
