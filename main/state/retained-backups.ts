import { readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { fsyncDirectory, identityOf, look, unlinkKnownBackup } from './backup-files.ts'
import type { FileIdentity } from './backup-files.ts'
import {
  readBackupWitness,
  readIdentity,
  STATE_BACKUP_DIRECTORY,
  STATE_BACKUP_FILE_PATTERN,
} from './backup.ts'
import { foreignKeyViolations, isSound, openConnection } from './connection.ts'

/** The newest of each of so many days stays, and all from before a change of the schema. */
const DAYS_KEPT = 7
const HOUR_MS = 3_600_000

interface RetainedBackup {
  readonly path: string
  readonly identity: FileIdentity
  readonly madeAt: number
}

/** The newest first. They are not verified. */
export function retainedBackups(databasePath: string): readonly RetainedBackup[] {
  const directory = join(dirname(databasePath), STATE_BACKUP_DIRECTORY)
  if (!look(directory)?.isDirectory()) return []
  const now = Date.now()
  // A clock that was ahead for a while dated some to the future: whatever came after that is newer.
  const isOfFuture = ({ madeAt }: RetainedBackup) => Number(madeAt > now)
  return readdirSync(directory)
    .filter((name) => STATE_BACKUP_FILE_PATTERN.test(name))
    .flatMap((name) => {
      const path = join(directory, name)
      const file = look(path)
      return file?.isFile() ? [{ path, identity: identityOf(file), madeAt: Number(file.mtimeMs) }] : []
    })
    .toSorted((a, b) => isOfFuture(a) - isOfFuture(b) || b.madeAt - a.madeAt)
}

/** They were verified when they were made, but the disk may have failed since. */
export const newestSoundBackup = (databasePath: string): RetainedBackup | undefined =>
  retainedBackups(databasePath).find(isSoundBackup)

function isSoundBackup({ path }: RetainedBackup): boolean {
  try {
    using database = openConnection(path)
    return isSound(database) && foreignKeyViolations(database) === 0
  } catch {
    return false
  }
}

/**
 * The newest backup, when nothing came to the database since. Each start writes into it when that was: for an hour only
 * other rows count, if they can be read.
 */
export function recentCopy(databasePath: string): RetainedBackup | undefined {
  const [newest] = retainedBackups(databasePath)
  const files = [databasePath, `${databasePath}-wal`].map((path) => look(path))
  const writtenAt = Math.max(...files.map((file) => (file?.size ? Number(file.mtimeMs) : 0)))
  if (!newest || writtenAt > newest.madeAt + HOUR_MS || !isSoundBackup(newest)) return undefined
  const isNewer = hasNewerRows(databasePath, newest.path) ?? writtenAt > newest.madeAt
  return isNewer ? undefined : newest
}

/** These get more rows with every change, and the last one says when the start was. */
const COUNTED = /^(canvas_|work_|state_schema_identity$)/

/** A clock that was ahead for a while makes an old copy look new. What cannot be read tells nothing. */
function hasNewerRows(databasePath: string, copyPath: string): boolean | undefined {
  try {
    using database = openConnection(databasePath, { readOnly: true })
    using copy = openConnection(copyPath, { readOnly: true })
    const copied = new Map(readBackupWitness(copy).rowCounts.map((table) => [table.tableName, table.count]))
    const { rowCounts } = readBackupWitness(database)
    return rowCounts.some(({ tableName, count }) => {
      if (COUNTED.test(tableName)) return count > (copied.get(tableName) ?? 0)
      const [now, then] = [database, copy].map((one) =>
        one.prepare(`SELECT * FROM ${tableName} NOT INDEXED`).all(),
      )
      return !isDeepStrictEqual(now, then)
    })
  } catch {
    return undefined
  }
}

export function removeOldBackups(databasePath: string): void {
  const schema = schemaOf(databasePath)
  const ours = retainedBackups(databasePath).filter(({ path }) => schemaOf(path) === schema)
  const days = Map.groupBy(ours, ({ madeAt }) => new Date(madeAt).toDateString())
  const kept = new Set([...days.values()].slice(0, DAYS_KEPT).map(([newest]) => newest))
  const old = ours.filter((backup) => !kept.has(backup))
  for (const { path, identity } of old) unlinkKnownBackup(path, identity)
  if (old.length > 0) fsyncDirectory(dirname(old[0]!.path))
}

/** What cannot be told counts as another one, and is left alone. */
function schemaOf(path: string): string {
  try {
    using database = openConnection(path, { readOnly: true })
    return readIdentity(database).sourceSchemaSha256
  } catch {
    return path
  }
}
