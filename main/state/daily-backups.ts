import { statfsSync } from 'node:fs'
import { dirname } from 'node:path'
import { Effect } from 'effect'
import type { DoctorResult } from '../../shared/ipc/records/application.ts'
import { messageOf } from '../../shared/message-of.ts'
import { look } from './backup-files.ts'
import { runBackupJob } from './backup-jobs.ts'
import { reconcilePendingStateBackups } from './backup.ts'
import { retainedBackups } from './retained-backups.ts'
import type { StateEngineShape } from './state-engine.ts'

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS

/** A start has enough to do. */
const FIRST_LOOK_MS = 20_000
/** By the clock on the wall: a machine that sleeps at night still gets its backup. */
const LOOK_EVERY_MS = 10 * 60_000

let failure: { readonly at: number; readonly message: string } | undefined

/** From now on there is a backup of every day on which the application runs. Answers what stops it. */
export function startDailyBackups(state: StateEngineShape): () => void {
  // A run that was killed may have left half a backup, which would spoil the list of the others.
  reconcilePendingStateBackups(dirname(state.info.path))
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
    if (retainedBackups(path).some(({ madeAt }) => Math.abs(now - madeAt) < DAY_MS)) return
    assertRoomFor(path)
    await Effect.runPromise(state.backup())
    await runBackupJob('removeOldBackups', path)
    failure = undefined
  } catch (error) {
    const message = messageOf(error)
    if (message !== failure?.message) console.error('[orlend:state] no backup could be made:', message)
    failure = { at: now, message }
  }
}

export function checkBackups(databasePath: string): DoctorResult {
  const [newest] = retainedBackups(databasePath)
  const last = newest ? `newest ${new Date(newest.madeAt).toISOString()}` : 'none yet'
  const row = { id: 'backups', label: 'Backups' }
  return failure
    ? { ...row, status: 'error', detail: `${failure.message} · ${last}` }
    : { ...row, status: 'ok', detail: last }
}

/** A backup must not take the room that the next writes need. */
function assertRoomFor(path: string): void {
  const { bavail, bsize } = statfsSync(dirname(path))
  const size = Number(look(path)?.size ?? 0) + Number(look(`${path}-wal`)?.size ?? 0)
  if (bavail * bsize < 2 * size) throw new Error('not enough room on the disk for a backup')
}
