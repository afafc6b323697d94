/*
 * Lists the finished backups of a state database and exports one of them to a new file. Listing
 * and export share one inventory, which inspects each entry of the backup folder for owner, mode,
 * schema version and schema identity. An export then copies the bytes, checks pages and foreign
 * keys of the copy, inspects it like a backup and compares it with the entry it came from. Nothing
 * is remembered between calls: the folder is read anew for each.
 */
import { createHash } from 'node:crypto'
import {
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  fsyncSync,
  openSync,
  readdirSync,
  readSync,
  writeSync,
} from 'node:fs'
import type { BigIntStats } from 'node:fs'
import { dirname, isAbsolute, join, normalize } from 'node:path'
import type { StateBackupInventoryEntry } from '../../shared/ipc/records/application.ts'
import { messageOf } from '../../shared/message-of.ts'
import {
  identityOf,
  isSameFile,
  look,
  STATE_DIRECTORY_MODE,
  STATE_FILE_MODE,
  unlinkExactBackup,
  withOpenFile,
} from './backup-files.ts'
import type { FileIdentity } from './backup-files.ts'
import { STATE_BACKUP_DIRECTORY, STATE_BACKUP_FILE_PATTERN } from './backup.ts'
import { foreignKeyViolations, isSound, openConnection, readValue } from './connection.ts'
import { STATE_SCHEMA_MIGRATION_PLAN } from './migration.ts'
import type { StateSchemaMigrationPlan } from './migration.ts'
import {
  expectedStateSchemaIdentity,
  sameIdentity,
  verifyRecordedStateSchemaIdentity,
} from './schema-identity.ts'

const COPY_BUFFER_BYTES = 1_048_576

export interface StateBackupExportReceipt {
  readonly backup: StateBackupInventoryEntry
  readonly destination: string
  /**
   * Hex digest of the bytes as they were read from the backup, computed while they were copied.
   */
  readonly sha256: string
}

/**
 * Nothing doubtful is offered, and nothing doubtful hides the others. Each was verified in full when it was made, and is
 * again when it is exported: after years of work that takes seconds.
 */
export const listBackups = (databasePath: string): StateBackupInventoryEntry[] =>
  inventory(backupDirectory(databasePath))

/** Copies one backup to a new file, which has to pass the same checks as the backup. */
export function exportBackup(
  databasePath: string,
  id: string,
  destination: string,
): StateBackupExportReceipt {
  const directory = backupDirectory(databasePath)
  const target = checkDestination(destination, directory)
  // The id is only compared with entries that passed inspection; it never becomes part of a path.
  // If nothing in the folder passes, the first doubt is thrown here instead of the error for an
  // unknown id.
  const backup = inventory(directory).find((entry) => entry.id === id)
  if (!backup) throw new Error(`unknown state backup: ${id}`)
  const { sha256, identity } = copyBackupToNewDestination(join(directory, backup.file), target)
  try {
    verifyContents(target, backup.file)
    // Inspected under the backup's file name, because the id is taken from that name and the
    // destination may be called anything.
    const copy = inspectBackup(target, backup.file)
    // The modification time is left out: the copy is a newer file, so it differs.
    if (
      copy.bytes !== backup.bytes ||
      copy.schemaVersion !== backup.schemaVersion ||
      copy.schemaSha256 !== backup.schemaSha256
    ) {
      throw new Error('exported state backup does not match its source witness')
    }
  } catch (error) {
    unlinkExactBackup(target, identity)
    throw error
  }
  return { backup, destination: target, sha256 }
}

function verifyContents(path: string, file: string): void {
  const database = openConnection(path)
  try {
    if (!isSound(database)) throw new Error(`state backup quick_check failed: ${file}`)
    if (foreignKeyViolations(database) > 0) throw new Error(`state backup foreign-key check failed: ${file}`)
  } finally {
    database.close()
  }
}

function inspectBackup(
  path: string,
  file: string,
  plan: StateSchemaMigrationPlan = STATE_SCHEMA_MIGRATION_PLAN,
): StateBackupInventoryEntry {
  // Opened for its checks and metadata only; the database library opens the path itself
  // afterwards.
  const { descriptor, size, mtimeMs } = openOwnedBackup(path)
  closeSync(descriptor)
  const database = openConnection(path, { readOnly: true })
  try {
    const schemaVersion = Number(readValue(database, 'PRAGMA user_version'))
    if (schemaVersion < 0 || schemaVersion > plan.currentVersion) {
      throw new Error(`state backup has an unsupported schema version: ${file}`)
    }
    const recorded = verifyRecordedStateSchemaIdentity(database)
    const expected = identityOfVersion(schemaVersion, plan)
    // The version number alone is not enough: the recorded identity has to be the one the plan
    // knows for that version. A version that no migration starts from has none, and is refused.
    if (!expected || !sameIdentity(recorded, expected)) {
      throw new Error(`state backup schema is not a recognized Orlend version: ${file}`)
    }
    const id = STATE_BACKUP_FILE_PATTERN.exec(file)?.[1]
    if (!id) throw new Error(`unexpected state backup entry: ${file}`)
    return {
      id,
      file,
      bytes: size,
      modifiedAtEpochMs: mtimeMs,
      schemaVersion,
      schemaSha256: recorded.actualSchemaSha256,
    }
  } finally {
    database.close()
  }
}

/** The caller closes the descriptor. */
function openOwnedBackup(path: string): { descriptor: number; size: number; mtimeMs: number } {
  const seen = look(path)
  if (seen) assertOwned(seen, 'state backup')
  // A missing path ends here too, so `seen` is set from here on.
  if (!seen?.isFile() || !hasMode(seen, STATE_FILE_MODE)) {
    throw new Error(`state backup is not an owner-only regular file: ${path}`)
  }
  // With O_NOFOLLOW the open fails if a link has taken the name since the look above.
  const descriptor = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW)
  try {
    // Asked for as bigint, since inode numbers can exceed what a double holds exactly.
    const opened = fstatSync(descriptor, { bigint: true })
    assertOwned(opened, 'opened state backup')
    if (!opened.isFile() || !isSameFile(opened, identityOf(seen))) {
      throw new Error(`state backup path changed during open: ${path}`)
    }
    const size = Number(opened.size)
    const mtimeMs = Number(opened.mtimeMs)
    if (!Number.isSafeInteger(size) || !Number.isSafeInteger(mtimeMs) || mtimeMs < 0) {
      throw new Error(`state backup metadata is not representable: ${path}`)
    }
    return { descriptor, size, mtimeMs }
  } catch (error) {
    closeSync(descriptor)
    throw error
  }
}

function copyBackupToNewDestination(
  source: string,
  destination: string,
): { readonly sha256: string; readonly identity: FileIdentity } {
  const { descriptor, size } = openOwnedBackup(source)
  try {
    // O_EXCL makes the open fail if the name is taken, so an export never overwrites a file.
    return withOpenFile(destination, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, (target) => {
      const created = fstatSync(target, { bigint: true })
      // Recorded before any check can fail, because the cleanup below needs it, and so does the
      // caller's.
      const identity = identityOf(created)
      try {
        if (!created.isFile()) throw new Error('state export destination is not a regular file')
        assertOwned(created, 'state export destination')
        // Set on the descriptor, so the mode does not depend on the umask.
        fchmodSync(target, STATE_FILE_MODE)
        const sha256 = copyBytes(descriptor, target, size)
        if (fstatSync(target).size !== size) throw new Error('state export size does not match its backup')
        fsyncSync(target)
        return { sha256, identity }
      } catch (error) {
        unlinkExactBackup(destination, identity)
        throw error
      }
    })
  } finally {
    closeSync(descriptor)
  }
}

/**
 * Copies exactly `size` bytes in blocks. For 2,500,000 bytes it reads 1,048,576 twice and then
 * 402,848. Positions are explicit, so the offsets of the descriptors play no part, and a size of 0
 * gives the digest of no bytes.
 */
function copyBytes(source: number, target: number, size: number): string {
  const hash = createHash('sha256')
  const buffer = Buffer.allocUnsafe(Math.min(size, COPY_BUFFER_BYTES))
  for (let position = 0; position < size;) {
    const read = readSync(source, buffer, 0, Math.min(buffer.length, size - position), position)
    if (read === 0) throw new Error('state backup ended during export')
    hash.update(buffer.subarray(0, read))
    // A write may take fewer bytes than it was offered; the rest is written at the position where
    // it stopped.
    for (let written = 0; written < read;) {
      written += writeSync(target, buffer, written, read - written, position + written)
    }
    position += read
  }
  return hash.digest('hex')
}

function inventory(directory: string): StateBackupInventoryEntry[] {
  const found = look(directory)
  // No folder means that no backup was made yet, which is no error.
  if (!found) return []
  if (!found.isDirectory() || !hasMode(found, STATE_DIRECTORY_MODE)) {
    throw new Error('state backup directory is not an owner-only real directory')
  }
  assertOwned(found, 'state backup directory')
  const doubts: unknown[] = []
  // Sorted by file name, so by random id and not by age.
  const backups = readdirSync(directory)
    .toSorted()
    .flatMap((file) => {
      try {
        return [inspectBackup(join(directory, file), file)]
      } catch (error) {
        doubts.push(error)
        console.warn('[orlend:state] a file among the backups is not offered:', file, messageOf(error))
        return []
      }
    })
  // One doubtful file among three leaves two on offer. If all are doubtful the first reason is
  // thrown, since an empty list would look like a state without backups.
  if (backups.length === 0 && doubts.length > 0) throw doubts[0]
  return backups
}

/**
 * Version 0 is the baseline and the current version is worked out from its SQL; one in between is
 * known by the migration that starts from it. Undefined if there is none.
 */
function identityOfVersion(version: number, plan: StateSchemaMigrationPlan) {
  if (version === 0) return plan.baselineIdentity
  if (version === plan.currentVersion) return expectedStateSchemaIdentity(plan.currentSchemaSql)
  return plan.migrations.find(({ fromVersion }) => fromVersion === version)?.fromIdentity
}

function checkDestination(destination: string, backups: string): string {
  if (!isAbsolute(destination) || destination.includes('\0')) {
    throw new Error('state backup export destination must be an absolute path')
  }
  const target = normalize(destination)
  const parent = look(dirname(target))
  if (!parent?.isDirectory()) throw new Error('state backup export parent is not a real directory')
  assertOwned(parent, 'state backup export parent')
  const kept = look(backups)
  // Compared by file identity and not by text, so another spelling of the folder's path is caught
  // as well.
  if (kept && isSameFile(parent, identityOf(kept))) {
    throw new Error('state backup export would add a stray file to the backups')
  }
  return target
}

const backupDirectory = (databasePath: string) => join(dirname(databasePath), STATE_BACKUP_DIRECTORY)

/**
 * The mask drops the file type: 0o100600 becomes 0o600. The match is exact, so stricter modes are
 * refused too.
 */
const hasMode = (file: BigIntStats, mode: number) => (Number(file.mode) & 0o777) === mode

function assertOwned(file: BigIntStats, subject: string): void {
  // Windows has no getuid; the owner is not checked there.
  const user = process.getuid?.()
  if (user !== undefined && Number(file.uid) !== user) {
    throw new Error(`${subject} is not owned by the current user`)
  }
}
