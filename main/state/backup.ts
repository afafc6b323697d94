import { randomUUID } from 'node:crypto'
import { linkSync, mkdirSync, readdirSync, statfsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import {
  assertOwnDirectory,
  assertRegularOrMissing,
  fsyncDirectory,
  fsyncKnownBackup,
  identityOf,
  look,
  makeOwnerOnlyWithoutFollowing,
  names,
  STATE_DIRECTORY_MODE,
  unlinkExactBackup,
  unlinkKnownBackup,
} from './backup-files.ts'
import {
  DamagedSource,
  foreignKeyViolations,
  hasSoundPages,
  isDamage,
  isSound,
  openConnection,
  readValue,
  STATE_BUSY_TIMEOUT_MS,
} from './connection.ts'
import { assertSoundRows, copyRows } from './copy-rows.ts'
import { readUserVersion } from './migration.ts'
import { storedSchemaObjects } from './schema-identity.ts'
import type { SchemaIdentity, SchemaObject } from './schema-identity.ts'

export const STATE_BACKUP_DIRECTORY = 'backups'
const STATE_BACKUP_FILE_PREFIX = 'orlend-backup-'
export const STATE_BACKUP_FILE_PATTERN =
  /^orlend-backup-([0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12})\.db$/
const STATE_BACKUP_PENDING_SUFFIX = '.pending'
/** A pending backup, or the journal that the database library keeps beside it while it writes. */
const STATE_BACKUP_PENDING_FILE =
  /^orlend-backup-[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}\.db\.pending(-journal)?$/

export interface StateBackup {
  readonly path: string
  /** The database itself is damaged, and all of its rows are here. */
  readonly isRescue?: true
  readonly schemaSha256: string
  readonly schemaVersion: number
}

/** Copies must not take the room that the next writes need. */
export function assertRoomForCopies(databasePath: string, count: number): void {
  const { bavail, bsize } = statfsSync(dirname(databasePath))
  const size = Number(look(databasePath)?.size ?? 0) + Number(look(`${databasePath}-wal`)?.size ?? 0)
  const missing = (count + 1) * size - bavail * bsize
  if (missing > 0) throw new Error(`the disk is too full; make ${Math.ceil(missing / 1e6)} MB of room`)
}

/**
 * Copies the database that is open on the connection. The copy is checked against its source and synced
 * under a pending name; only then does it get the name of a backup. Others may write to the database meanwhile. Whoever
 * makes one beside the running application does so in a folder of his own: each clears away what is pending in his.
 */
export function createVerifiedStateBackup(
  database: DatabaseSync,
  stateDirectory: string,
  ownDirectory = stateDirectory,
): StateBackup {
  readIdentity(database)
  reconcilePendingStateBackups(ownDirectory)
  const directory = assertPrivateBackupDirectory(stateDirectory)
  const pendingDirectory = assertPrivateBackupDirectory(ownDirectory)
  const copied = (copy: typeof copyWhole) =>
    withoutWrites(() => createBackup(database, copy, directory, pendingDirectory))
  try {
    // The copy would not show rows that are left out since a page is damaged.
    if (!hasSoundPages(database)) throw new DamagedSource('state database quick_check failed')
    return copied(copyWhole)
  } catch (error) {
    if (!isDamage(error)) throw error
    assertSoundRows(database)
    // It may also have been the disk below the copy.
    const isRescue = !isSound(database)
    return { ...copied(copyRows), ...(isRescue && { isRescue }) }
  }
}

function withoutWrites<A>(copy: () => A): A {
  for (let attempt = 1; ; attempt++) {
    try {
      return copy()
    } catch (error) {
      if (!(error instanceof WitnessMismatch) || attempt === MAX_ATTEMPTS) throw error
    }
  }
}

/** A write can slip in between the beginnings of the copy and of the snapshot that it is compared with. */
class WitnessMismatch extends Error {}
const MAX_ATTEMPTS = 5

function createBackup(
  database: DatabaseSync,
  copy: typeof copyWhole,
  directory: string,
  pendingDirectory: string,
): StateBackup {
  const path = join(directory, `${STATE_BACKUP_FILE_PREFIX}${randomUUID()}.db`)
  const pending = join(pendingDirectory, basename(path) + STATE_BACKUP_PENDING_SUFFIX)
  assertFree(path)
  assertFree(pending)
  const snapshot = openConnection(database.location()!, { readOnly: true, timeout: STATE_BUSY_TIMEOUT_MS })
  try {
    // From its first read on it goes on seeing the database as it is now.
    snapshot.exec('BEGIN')
    readIdentity(snapshot)
    copyInto(pending, () => copy(database, pending))
    const source = readBackupWitness(snapshot)
    publish(pending, path, source)
    fsyncDirectory(directory)
    return { path, schemaSha256: source.identity.actualSchemaSha256, schemaVersion: source.userVersion }
  } finally {
    snapshot.close()
  }
}

function publish(pending: string, path: string, source: BackupWitness): void {
  const copied = look(pending)
  if (!copied?.isFile()) throw new Error(`state backup is not a regular file: ${pending}`)
  const identity = identityOf(copied)
  try {
    const { device, inode } = makeOwnerOnlyWithoutFollowing(pending)
    if (device !== identity.device || inode !== identity.inode) {
      throw new Error(`state backup path changed during creation: ${pending}`)
    }
    verifyCopy(pending, source)
    fsyncKnownBackup(pending, identity)
    assertFree(path)
    linkSync(pending, path)
    if (!names(path, identity)) throw new Error(`state backup changed during publication: ${path}`)
    unlinkKnownBackup(pending, identity)
  } catch (error) {
    unlinkExactBackup(pending, identity)
    throw error
  }
}

/** Removes what a crash left behind: files that never became a backup. */
export function reconcilePendingStateBackups(stateDirectory: string): void {
  const directory = join(stateDirectory, STATE_BACKUP_DIRECTORY)
  const found = look(directory)
  if (!found) return
  if (!found.isDirectory()) throw new Error(`state backup path is not a real directory: ${directory}`)
  const leftovers = readdirSync(directory).filter((name) => STATE_BACKUP_PENDING_FILE.test(name))
  for (const name of leftovers) {
    const path = join(directory, name)
    const file = look(path)
    if (!file?.isFile()) throw new Error(`pending state backup is not a regular file: ${path}`)
    unlinkKnownBackup(path, identityOf(file))
  }
  if (leftovers.length > 0) fsyncDirectory(directory)
}

function assertPrivateBackupDirectory(stateDirectory: string): string {
  const directory = join(stateDirectory, STATE_BACKUP_DIRECTORY)
  const created = !look(directory)
  if (created) mkdirSync(directory, { mode: STATE_DIRECTORY_MODE })
  assertOwnDirectory(directory, 'state backup path is not a real directory')
  if (created) fsyncDirectory(stateDirectory)
  return directory
}

/** What a database holds, seen from outside: two databases with equal witnesses hold the same. */
export interface BackupWitness {
  readonly userVersion: number
  readonly identity: SchemaIdentity
  readonly schema: readonly SchemaObject[]
  readonly rowCounts: readonly { readonly tableName: string; readonly count: number }[]
}

export function readBackupWitness(database: DatabaseSync): BackupWitness {
  const identity = readIdentity(database)
  const schema = storedSchemaObjects(database)
  return {
    userVersion: readUserVersion(database),
    identity,
    schema,
    rowCounts: schema
      .filter(({ type }) => type === 'table')
      .map(({ name }) => ({
        tableName: name,
        count: Number(
          readValue(database, `SELECT count(*) AS count FROM "${name.replaceAll('"', '""')}" NOT INDEXED`),
        ),
      })),
  }
}

export function readIdentity(database: DatabaseSync): SchemaIdentity {
  const isKnown = database.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'state_schema_identity'").get()
  const row =
    isKnown &&
    database
      .prepare(
        `SELECT actual_schema_sha256 AS actual, source_schema_sha256 AS source
         FROM state_schema_identity WHERE singleton = 1`,
      )
      .get()
  if (!row) throw new Error('state backup source has no schema identity witness')
  return { actualSchemaSha256: String(row.actual), sourceSchemaSha256: String(row.source) }
}

/** Takes over each index as it is. */
function copyWhole(database: DatabaseSync, pending: string): void {
  database.prepare('VACUUM INTO ?').run(pending)
}

function copyInto(pending: string, copy: () => void): void {
  try {
    copy()
  } catch (error) {
    // On a full disk the library leaves its journal as well.
    for (const partial of [pending, `${pending}-journal`]) {
      const file = look(partial)
      if (file?.isFile()) unlinkExactBackup(partial, identityOf(file))
    }
    fsyncDirectory(dirname(pending))
    throw error
  }
}

function verifyCopy(path: string, source: BackupWitness): void {
  const copy = openConnection(path)
  try {
    if (!isSound(copy)) throw new DamagedSource('state backup quick_check failed')
    const violations = foreignKeyViolations(copy)
    if (violations > 0) throw new DamagedSource(`state backup has ${violations} foreign-key violation(s)`)
    if (JSON.stringify(readBackupWitness(copy)) !== JSON.stringify(source)) {
      throw new WitnessMismatch('state backup witness does not match its live source')
    }
  } finally {
    copy.close()
  }
}

function assertFree(path: string): void {
  if (assertRegularOrMissing(path)) throw new Error(`backup destination already exists: ${path}`)
}
