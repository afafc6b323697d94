import { dirname } from 'node:path'
import { Effect } from 'effect'
import type { DoctorResult } from '../../shared/ipc/records/application.ts'
import { messageOf } from '../../shared/message-of.ts'
import { look } from './backup-files.ts'
import { runBackupJob } from './backup-jobs.ts'
import { assertRoomForCopies, reconcilePendingStateBackups } from './backup.ts'
import { remedyWith, remedyWithout } from './remedy.ts'
import type { Remedy } from './remedy.ts'
import { retainedBackups } from './retained-backups.ts'
import type { StateEngineShape } from './state-engine.ts'
import { damageOf, tellsDamage } from './trouble.ts'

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
  /** For a database that is damaged, whether it could be saved or not. */
  readonly remedy?: Remedy
}

interface Failure extends MissingBackup {
  readonly at: number
}

let failure: Failure | undefined

/** From now on there is a backup of every day on which the application runs. Answers what stops it. */
export function startDailyBackups(state: StateEngineShape): () => void {
  // A run that was killed may have left half a backup, which would spoil the list of the others.
  try {
    reconcilePendingStateBackups(dirname(state.info.path))
  } catch {
    // The next backup fails for the same reason, and that is told.
  }
  let ended = false
  const stop = () => {
    ended = true
    for (const timer of [first, all]) clearInterval(timer)
  }
  // When the check fails, so does the start, which names a backup to put in the place of the database. A further one would
  // push it out in time, and a quit while it is made leaves the log of the database, beside which no backup opens.
  const firstLook = () =>
    Effect.runPromise(state.checked).then(() => (ended ? undefined : lookThrough(state)), stop)
  const look = () => void backUpOnceADay(state)
  const first = setTimeout(() => void firstLook(), FIRST_LOOK_MS).unref()
  const all = setInterval(look, LOOK_EVERY_MS).unref()
  let heardAt = -HOUR_MS
  state.onDamage(() => {
    // Agents and the page ask many times a second.
    if (ended || performance.now() - heardAt < HOUR_MS) return
    heardAt = performance.now()
    void backUp(state, true)
  })
  return stop
}

/** Most of what is damaged is seldom read, and what an earlier run has found out about it is still true. */
async function lookThrough(state: StateEngineShape): Promise<void> {
  const isWhole = await runBackupJob('isWhole', state.info.path).catch(() => true)
  await (isWhole || failure?.remedy ? backUpOnceADay(state) : backUp(state, true))
}

/** Never fails. What went wrong is tried again an hour later. */
export async function backUpOnceADay(state: StateEngineShape, now = Date.now()): Promise<void> {
  if (failure && Math.abs(now - failure.at) < HOUR_MS) return
  // A clock that was wrong for a while may have dated one to next year.
  const isMade = retainedBackups(state.info.path).some(({ madeAt }) => Math.abs(now - madeAt) < DAY_MS)
  // What is saved after damage is lost with it, but for what the next backup holds.
  if (isMade && !failure?.remedy) failure = undefined
  else await backUp(state, failure?.remedy !== undefined, now)
}

let making: Promise<void> | undefined

/** Whoever asks meanwhile gets the same one. */
const backUp = (state: StateEngineShape, isDamaged: boolean, now = Date.now()): Promise<void> =>
  (making ??= tryBackUp(state.info.path, state, isDamaged, now).finally(() => (making = undefined)))

async function tryBackUp(
  path: string,
  state: StateEngineShape,
  isDamaged: boolean,
  now: number,
): Promise<void> {
  try {
    // Those too many may take the room that the new one needs.
    await runBackupJob('removeOldBackups', path)
    assertRoomForCopies(path, 1)
    const backup = await Effect.runPromise(state.backup())
    // The operator may have quit to copy the one that was named before: it stays until the next.
    if (!backup.isRescue) await runBackupJob('removeOldBackups', path)
    failure = backup.isRescue && damaged(path, now, now, remedyWith(backup.path, now))
  } catch (error) {
    const message = messageOf(error)
    const since = retainedBackups(path)[0]?.madeAt ?? Number(look(path)?.birthtimeMs)
    if (isDamaged || tellsDamage(message)) {
      failure = damaged(path, now, since, await remedyWithout(path, message, now))
      return
    }
    if (message !== failure?.message) console.error('[orlend:state] no backup could be made:', message)
    failure = { at: now, message, since }
  }
}

function damaged(path: string, at: number, since: number, remedy: Remedy): Failure {
  const { message } = damageOf(path)
  if (failure?.remedy?.todo !== remedy.todo)
    console.error(`[orlend:state] ${message}. ${remedy.known}. ${remedy.todo}`)
  return { at, since, message, remedy }
}

/** From the second day on: the application may have been started anew meanwhile. Damage is told at once. */
export const missingBackup = (): MissingBackup | undefined =>
  failure && (failure.remedy || Math.abs(failure.at - failure.since) >= 2 * DAY_MS) ? failure : undefined

export function checkBackups(databasePath: string): DoctorResult {
  const [newest] = retainedBackups(databasePath)
  const last = newest ? `newest ${new Date(newest.madeAt).toISOString()}` : 'none yet'
  const row = { id: 'backups', label: 'Backups' }
  return failure
    ? { ...row, status: 'error', detail: `${failure.message} · ${last}` }
    : { ...row, status: 'ok', detail: last }
}
