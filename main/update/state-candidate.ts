import { randomUUID } from 'node:crypto'
import { constants, copyFileSync, mkdirSync, readdirSync, rmdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import {
  STATE_BACKUP_DIRECTORY,
  STATE_BUSY_TIMEOUT_MS,
  STATE_DIRECTORY_MODE,
  assertOwnDirectory,
  assertRoomForCopies,
  createVerifiedStateBackup,
  identityOf,
  look,
  openConnection,
  unlinkKnownBackup,
} from '../state/index.ts'
import type { StateBackup } from '../state/index.ts'

const UUID = '[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}'
const CANDIDATE = new RegExp(`^${UUID}$`)
const DATABASE_FILE = /^orlend\.db(-journal|-shm|-wal)?$/
const BACKUP_FILE = new RegExp(`^orlend-backup-${UUID}\\.db(\\.pending(-journal)?)?$`)

/** A copy of the installed state, on which a new version may try itself. */
export interface StateUpdateCandidate {
  readonly id: string
  readonly databasePath: string
  /** Of the installed state. Stays when the copy goes. Absent for a new installation. */
  readonly backup?: StateBackup
}

/** The backup that stays, the copy, and the backup that the new version makes of it before it changes its tables. */
const COPIES = 3

/** What killed processes have left behind. */
export function removeLeftCandidates(installed: string): void {
  const root = candidatesOf(installed)
  if (!look(root)) return
  assertOwnDirectory(root, 'state update path is not a real directory')
  for (const name of readdirSync(root)) if (CANDIDATE.test(name)) removeCandidate(join(root, name))
}

const candidatesOf = (installed: string) => join(dirname(installed), 'update-candidates')

/** The copy lives as long as its use. */
export async function withStateUpdateCandidate<A>(
  installed: string,
  use: (candidate: StateUpdateCandidate) => Promise<A>,
): Promise<A> {
  const root = candidatesOf(installed)
  mkdirSync(root, { recursive: true, mode: STATE_DIRECTORY_MODE })
  removeLeftCandidates(installed)
  assertRoomForCopies(installed, COPIES)

  const id = randomUUID()
  const directory = join(root, id)
  const databasePath = join(directory, 'orlend.db')
  mkdirSync(directory, { mode: STATE_DIRECTORY_MODE })
  try {
    const backup = look(installed) && backUp(installed, directory)
    if (backup) copyFileSync(backup.path, databasePath, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    return await use({ id, databasePath, ...(backup && { backup }) })
  } finally {
    removeCandidate(directory)
  }
}

function backUp(installed: string, ownDirectory: string): StateBackup {
  if (!look(installed)!.isFile()) throw new Error(`state update source is not a regular file: ${installed}`)
  const database = openConnection(installed, { readOnly: true, timeout: STATE_BUSY_TIMEOUT_MS })
  try {
    return createVerifiedStateBackup(database, dirname(installed), ownDirectory)
  } finally {
    database.close()
  }
}

/** The installed state is not far away: nothing is deleted before everything here is known to be part of a copy. */
function removeCandidate(directory: string): void {
  const backups = join(directory, STATE_BACKUP_DIRECTORY)
  const hasBackups = look(backups) !== undefined
  const files = [
    ...filesIn(directory, DATABASE_FILE, STATE_BACKUP_DIRECTORY),
    ...(hasBackups ? filesIn(backups, BACKUP_FILE) : []),
  ]
  for (const { path, identity } of files) unlinkKnownBackup(path, identity)
  if (hasBackups) rmdirSync(backups)
  rmdirSync(directory)
}

function filesIn(directory: string, expected: RegExp, folder?: string) {
  if (!look(directory)?.isDirectory()) {
    throw new Error(`state update candidate cleanup root is not a real directory: ${directory}`)
  }
  const names = readdirSync(directory).filter((name) => name !== folder)
  return names.map((name) => {
    const path = join(directory, name)
    const file = look(path)
    if (!expected.test(name) || !file?.isFile()) {
      throw new Error(`state update candidate contains an unexpected entry: ${path}`)
    }
    return { path, identity: identityOf(file) }
  })
}
