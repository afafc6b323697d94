import { chmodSync, constants, mkdirSync, readSync } from 'node:fs'
import { dirname } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { Effect } from 'effect'
import {
  assertOwnDirectory,
  look,
  STATE_DIRECTORY_MODE,
  STATE_FILE_MODE,
  withOpenFile,
} from './backup-files.ts'
import { runBackupJob } from './backup-jobs.ts'
import { openConnection, readValue, STATE_BUSY_TIMEOUT_MS } from './connection.ts'
import { migrateStateSchema, stateSchemaAdvanceRequired } from './migration.ts'
import { retainedBackups } from './retained-backups.ts'
import { inOperatorsWords, lossOf } from './trouble.ts'

export interface StateEngineInfo {
  readonly path: string
  readonly journalMode: string
  readonly synchronous: number
  readonly foreignKeys: boolean
  readonly schemaSha256: string
  readonly schemaVersion: number
}

/** Opens the database at its current schema, or refuses it and leaves it as it was. Waits only for a backup. */
export const openStateDatabase = (path: string) =>
  Effect.gen(function* () {
    yield* attempt(() => prepareFile(path))
    const database = yield* attempt(() => openConnection(path, { timeout: STATE_BUSY_TIMEOUT_MS }))
    const open = Effect.gen(function* () {
      if (yield* attempt(() => startConnection(database, path))) yield* backUp(path)
      return { database, ...(yield* attempt(() => bringUpToDate(database, path))) }
    })
    return yield* Effect.tapError(open, () => Effect.sync(() => database.close()))
  }).pipe(
    Effect.mapError((error) => {
      const trouble = inOperatorsWords(error, path)
      if (trouble !== error || !(error instanceof Error) || !('errcode' in error)) return trouble
      return new Error(`state database cannot be opened (${error.message}): ${path}`, { cause: error })
    }),
  )

export type OpenStateDatabase = Effect.Success<ReturnType<typeof openStateDatabase>>

const attempt = <A>(run: () => A) => Effect.try({ try: run, catch: (error) => error })

const backUp = (path: string) =>
  Effect.tryPromise({ try: () => runBackupJob('createBackup', path), catch: (error) => error })

function prepareFile(path: string): void {
  const stateDirectory = dirname(path)
  if (!look(stateDirectory)) mkdirSync(stateDirectory, { recursive: true, mode: STATE_DIRECTORY_MODE })
  assertOwnDirectory(stateDirectory, 'state path is not a real directory')
  const file = look(path)
  if (file && !file.isFile()) throw new Error(`state database is not a regular file: ${path}`)
  // The library would open a file without write permission for reading alone.
  for (const present of [path, `${path}-wal`, `${path}-shm`]) {
    if (look(present)?.isFile()) chmodSync(present, STATE_FILE_MODE)
  }
  refuseStrangeWrites(path)
  // A new one would look as if all work were gone, and in a week its own backups would push out those of the work.
  if (!look(path)?.size && retainedBackups(path).length > 0) {
    throw lossOf(path)
  }
}

/** Answers whether the schema has to change, for which there must be a backup. */
function startConnection(database: DatabaseSync, path: string): boolean {
  chmodSync(path, STATE_FILE_MODE)
  database.exec(
    `PRAGMA foreign_keys = ON; PRAGMA busy_timeout = ${STATE_BUSY_TIMEOUT_MS}; PRAGMA trusted_schema = OFF`,
  )
  return stateSchemaAdvanceRequired(database)
}

function bringUpToDate(database: DatabaseSync, path: string) {
  const { actualSchemaSha256, schemaVersion, previousVersion } = migrateStateSchema(database)
  // Every save writes all canvases, which the default cache of 2 MB does not hold.
  database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA cache_size = -32768')
  const info: StateEngineInfo = {
    path,
    journalMode: String(readValue(database, 'PRAGMA journal_mode') ?? ''),
    synchronous: Number(readValue(database, 'PRAGMA synchronous') ?? -1),
    foreignKeys: readValue(database, 'PRAGMA foreign_keys') === 1,
    schemaSha256: actualSchemaSha256,
    schemaVersion,
  }
  return { info, isChecked: previousVersion !== schemaVersion }
}

/**
 * After a kill the latest writes still stand beside the database. The library deletes them when the database has
 * been moved away, and puts them into a backup that was restored in its place, which ruins both.
 */
function refuseStrangeWrites(path: string): void {
  const writes = `${path}-wal`
  if (!look(writes)?.size || usesWriteAheadLog(path)) return
  throw new Error(
    `latest writes of a state database that is gone are still here; bring it back, or move them away too: ${writes}`,
  )
}

/** A fresh database does not yet, and neither does a backup. */
function usesWriteAheadLog(path: string): boolean {
  if (!look(path)?.size) return false
  const writeVersion = Buffer.alloc(1)
  withOpenFile(path, constants.O_RDONLY, (descriptor) => readSync(descriptor, writeVersion, 0, 1, 18))
  return writeVersion[0] !== 1
}
