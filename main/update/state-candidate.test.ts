/*
 * Runs the copying of the state on real files in temporary homes. Most tests go through prove,
 * which makes a copy, has it inspected and removes it again, and then look at what is left in the
 * folders beside the database. The state itself must stay as it was, backups must stay, and
 * update-candidates must end up without copies. The last test fills that folder by hand to show
 * where the removal stops.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { openTemporaryState, tamper, temporaryHome } from '../state/home.fixture.ts'
import { done, openFactory } from '../work/factory.fixture.ts'
import { inspectStateUpdateCandidate } from './inspect-state.ts'
import { removeLeftCandidates, withStateUpdateCandidate } from './state-candidate.ts'

/**
 * Has the form of a version 4 UUID (third group starts with 4, fourth with 9), so a folder of this
 * name counts as a left copy.
 */
const LEFT_BEHIND = '0b2f6d0e-8f0a-4b2c-9d3e-5a1f00c0ffee'

const prove = (path: string) => withStateUpdateCandidate(path, inspectStateUpdateCandidate)

/**
 * The factory is still open when this returns; a test that changes the database file closes it
 * first.
 */
async function usedState(tasks: number) {
  const home = temporaryHome()
  const factory = await openFactory(home)
  for (let n = 0; n < tasks; n++)
    await done(factory.work.workTaskCreate('factory', 'todo', `Paint shed ${n}`))
  return { factory, path: join(home, 'orlend.db'), candidates: join(home, 'update-candidates') }
}

test('a version reads a copy of the state, also while the state is in use', async () => {
  // More records than are read at once.
  const { factory, path, candidates } = await usedState(300)
  const receipt = await prove(path)
  expect(receipt).toMatchObject({
    source: 'installed',
    installationId: factory.installationId,
    role: 'command-center',
    canvasCount: 1,
    workSnapshotCount: 1,
    activeIntent: { generation: '1' },
  })
  // The backup lies beside the installed database, not in the folder of the copy, so it outlives
  // the cleanup.
  expect(existsSync(join(path, '..', 'backups', receipt.backupFile!))).toBe(true)
  expect(readdirSync(candidates)).toEqual([])
  // The running version can still write after its state was copied.
  await done(factory.work.workTaskCreate('factory', 'todo', 'One more'))
  await factory.close()
})

test('a new installation has nothing that could not be read', async () => {
  // Not even the folder of the database exists yet. With nothing to back up, no copy is made, and
  // the inspection gets the path of a file that is not there.
  const path = join(temporaryHome(), 'state', 'orlend.db')
  const receipt = await prove(path)
  expect(receipt).toMatchObject({ source: 'fresh', sourceSchemaVersion: 0, role: 'unenrolled' })
  expect(receipt).not.toHaveProperty('backupFile')
  expect(receipt).not.toHaveProperty('activeIntent')
  expect(existsSync(path)).toBe(false)
})

test('what cannot be read is named, and the state stays as it was', async () => {
  const { factory, path, candidates } = await usedState(1)
  await factory.close()
  tamper(path, (database) => database.exec('PRAGMA user_version = 99'))
  // Read after the tampering, so the comparison below shows only what the proof does.
  const before = readFileSync(path)
  await expect(prove(path)).rejects.toThrow('state schema version 99 is newer than supported version')
  expect(readFileSync(path)).toEqual(before)
  expect(readdirSync(candidates)).toEqual([])
})

test('the proof and a backup of the running version leave each other alone', async () => {
  const home = temporaryHome()
  const { engine, path } = openTemporaryState(join(home, 'orlend.db'))
  // The name fits the pattern for backups in a copy, but cleanup looks only in the copy's own
  // folder, so this one must survive.
  const pending = join(home, 'backups', `orlend-backup-${LEFT_BEHIND}.db.pending`)
  mkdirSync(dirname(pending), { mode: 0o700 })
  writeFileSync(pending, 'half of it')
  await prove(path)
  expect(readFileSync(pending, 'utf8')).toBe('half of it')
  const [made] = await Promise.all([Effect.runPromise(engine.backup()), prove(path)])
  expect(existsSync(made.path)).toBe(true)
})

test('nothing is copied without room for all copies', async () => {
  const path = join(temporaryHome(), 'orlend.db')
  openTemporaryState(path).close()
  // It takes no room, and looks as large as no disk is.
  truncateSync(path, 2 ** 43)
  await expect(prove(path)).rejects.toThrow(/^the disk is too full; make \d+ MB of room$/)
  // Room is checked before the backup is begun, so a refusal leaves no trace of one.
  expect(existsSync(join(path, '..', 'backups'))).toBe(false)
})

test('only what is plainly a copy is ever removed', async () => {
  const path = join(temporaryHome(), 'orlend.db')
  const candidates = join(path, '..', 'update-candidates')
  const left = join(candidates, LEFT_BEHIND)
  mkdirSync(join(left, 'backups'), { recursive: true })
  mkdirSync(join(candidates, 'mine'))
  writeFileSync(join(left, 'orlend.db-wal'), '')
  writeFileSync(join(left, 'backups', `orlend-backup-${LEFT_BEHIND}.db.pending-journal`), '')
  // Both file names in the left copy are known ones, so it goes entirely; mine is no UUID and is
  // passed over.
  removeLeftCandidates(path)
  expect(readdirSync(candidates)).toEqual(['mine'])

  mkdirSync(left)
  writeFileSync(join(left, 'orlend.db'), '')
  writeFileSync(join(left, 'letter.txt'), '')
  await expect(prove(path)).rejects.toThrow('contains an unexpected entry')
  // Every entry is checked before the first is deleted: the database file would have been allowed,
  // yet it stays because of the letter beside it.
  expect(readdirSync(left)).toEqual(['letter.txt', 'orlend.db'])

  const elsewhere = temporaryHome()
  writeFileSync(join(elsewhere, 'orlend.db'), 'precious')
  rmSync(left, { recursive: true })
  // The link has a proper name and leads to a file named like a database; following it would
  // delete that file.
  symlinkSync(elsewhere, left)
  await expect(prove(path)).rejects.toThrow('is not a real directory')
  expect(readdirSync(elsewhere)).toEqual(['orlend.db'])
})
