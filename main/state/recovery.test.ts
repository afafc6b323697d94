/*
 * Runs the list and the export of backups on real files in temporary homes, both as effects and
 * through the handlers built on them. Most tests start from an open state with a single backup,
 * spoil, rename or link something, and then look at the answer as well as at what is left on disk.
 * Failures are checked at two levels: the detailed message in the effect or the log, and the fixed
 * sentence or code from the handler.
 */
import { createHash } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { Effect } from 'effect'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { openTemporaryState, tamper, temporaryHome } from './home.fixture.ts'
import { CURRENT_STATE_SCHEMA_VERSION } from './migration.ts'
import { createStateRecoveryIpcHandlers } from './recovery-handlers.ts'
import type { ChooseDestination } from './recovery-handlers.ts'
import { exportStateBackup, listStateBackups } from './recovery.ts'

/**
 * Makes a state with exactly one backup and binds the handlers to its path instead of the default
 * one. The id is cut out of the file name, between 'orlend-backup-' and '.db', since that is what
 * an export is asked for.
 */
async function stateWithBackup() {
  const { engine, path } = openTemporaryState()
  const backup = (await Effect.runPromise(engine.backup())).path
  const handlers = createStateRecoveryIpcHandlers({
    listBackups: () => Effect.runPromise(listStateBackups(path)),
    exportBackup: (id, destination) => Effect.runPromise(exportStateBackup(id, destination, path)),
  })
  const id = /orlend-backup-(.*)\.db$/.exec(backup)![1]!
  return { path, directory: dirname(backup), backup, id, handlers, schemaSha256: engine.info.schemaSha256 }
}

/**
 * Plays a chooser that answers with the given path, whatever it is, even an empty one.
 */
const choose =
  (path: string): ChooseDestination =>
  async () => ({ outcome: 'selected', path })

/**
 * Silences console.error and console.warn until the test is over, and hands back the spy on errors
 * so that a test can look at what was logged.
 */
function quietly() {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const doubts = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => doubts.mockRestore())
  onTestFinished(() => log.mockRestore())
  return log
}

describe('the list of backups', () => {
  test('is empty without a backup directory', async () => {
    const path = join(temporaryHome(), 'orlend.db')
    expect(await Effect.runPromise(listStateBackups(path))).toEqual([])
  })

  test('tells what each one holds, also under an older kind of name', async () => {
    const { backup, id, handlers, schemaSha256 } = await stateWithBackup()
    // The first group of four that starts with 4 gets a 1 there, as in '-4011-' to '-1011-'. The
    // look-ahead wants three characters and a dash, so the long last group cannot match.
    const older = id.replace(/-4(?=...-)/, '-1')
    renameSync(backup, backup.replace(id, older))
    expect(await handlers.list()).toEqual({
      outcome: 'listed',
      backups: [
        {
          id: older,
          file: `orlend-backup-${older}.db`,
          bytes: statSync(backup.replace(id, older)).size,
          modifiedAtEpochMs: Math.floor(statSync(backup.replace(id, older)).mtimeMs),
          schemaVersion: CURRENT_STATE_SCHEMA_VERSION,
          schemaSha256,
        },
      ],
    })
  })

  test('leaves out what is damaged or no backup, and offers the others', async () => {
    quietly()
    const { path, directory, backup, id } = await stateWithBackup()
    // The name is well formed, so only the content can rule this file out.
    const damaged = backup.replace(id, '6f9619ff-8b86-4011-b42d-00c04fc964ff')
    // Fills the first 4096 bytes, which include the SQLite header. The mode stays owner-only, so
    // that it is not the reason why the file is left out.
    writeFileSync(damaged, readFileSync(backup).fill(0x5a, 0, 4096), { mode: 0o600 })
    writeFileSync(join(directory, '.DS_Store'), 'left by a file manager')
    expect(await Effect.runPromise(listStateBackups(path))).toMatchObject([{ id }])
  })

  // Each row spoils the only backup in one way and names a piece of the expected message. The list
  // then has to fail rather than come back empty, unlike a home without a backup directory, which
  // yields [].
  test.for<[string, (backup: string) => void, string]>([
    ['an open directory', (backup) => chmodSync(dirname(backup), 0o755), 'not an owner-only real directory'],
    ['an open file', (backup) => chmodSync(backup, 0o644), 'not an owner-only regular file'],
    ['a stray file', (backup) => renameSync(backup, `${backup}.txt`), 'unexpected state backup entry'],
    [
      'a link',
      (backup) => {
        // One level above the backup directory, so that the link is the only entry left in it.
        const elsewhere = join(dirname(backup), '..', 'copy.db')
        renameSync(backup, elsewhere)
        symlinkSync(elsewhere, backup)
      },
      'not an owner-only regular file',
    ],
    [
      'another schema',
      (backup) => tamper(backup, (database) => database.exec('CREATE TABLE stray (x)')),
      'state schema changed after its recorded identity was stamped',
    ],
    [
      'a newer version',
      (backup) => tamper(backup, (database) => database.exec('PRAGMA user_version = 99')),
      'unsupported schema version',
    ],
    [
      'a schema text that no version had',
      (backup) =>
        tamper(backup, (database) =>
          database.exec(`UPDATE state_schema_identity SET source_schema_sha256 = '${'0'.repeat(64)}'`),
        ),
      'not a recognized Orlend version',
    ],
  ])('fails when there is nothing but %s', async ([, spoil, message]) => {
    const log = quietly()
    const { path, backup, handlers } = await stateWithBackup()
    spoil(backup)
    // Flip makes the failure the value, so a list that succeeded would reject here and fail the
    // test.
    const error = await Effect.runPromise(Effect.flip(listStateBackups(path)))
    expect(error).toMatchObject({ operation: 'list-backups', message: expect.stringContaining(message) })
    expect(await handlers.list()).toEqual({
      outcome: 'error',
      code: 'inventory-failed',
      message: 'Orlend could not verify retained state backups.',
    })
    // The direct call above adds nothing to this log; the one entry is the handler's.
    expect(log).toHaveBeenCalledOnce()
  })
})

describe('an export', () => {
  test('is a private copy with its digest', async () => {
    const { backup, id, handlers, directory } = await stateWithBackup()
    const destination = join(temporaryHome(), 'copy.db')
    const result = await handlers.export(id, choose(destination))
    const bytes = readFileSync(destination)
    expect(result).toMatchObject({
      outcome: 'exported',
      backup: { id },
      fileName: 'copy.db',
      sha256: createHash('sha256').update(bytes).digest('hex'),
    })
    expect(bytes.equals(readFileSync(backup))).toBe(true)
    // The mask drops the bits for the file type and leaves the permissions.
    expect(statSync(destination).mode & 0o777).toBe(0o600)
    // Still just the backup: the export leaves no working file beside it.
    expect(readdirSync(directory)).toHaveLength(1)
  })

  test('of a backup in which something is missing leaves no file', async () => {
    const log = quietly()
    const { backup, id, handlers } = await stateWithBackup()
    // With foreign keys off, SQLite takes a row that names something missing. The schema stays as
    // it was, so the list still accepts the file, and it is the export's foreign-key check that
    // finds the gap.
    tamper(backup, (database) =>
      database.exec(`PRAGMA foreign_keys = OFF; INSERT INTO canvas_head VALUES (1, '7')`),
    )
    expect(await handlers.list()).toMatchObject({ outcome: 'listed' })
    const destination = join(temporaryHome(), 'copy.db')
    expect(await handlers.export(id, choose(destination))).toMatchObject({ code: 'export-failed' })
    expect(log.mock.lastCall).toMatchObject([
      expect.any(String),
      { message: expect.stringContaining('foreign-key check failed') },
    ])
    expect(existsSync(destination)).toBe(false)
  })

  test('overwrites nothing and writes through no link', async () => {
    quietly()
    const { id, handlers, directory } = await stateWithBackup()
    const home = temporaryHome()
    writeFileSync(join(home, 'mine.txt'), 'mine')
    // Leads to a file that does not exist. Writing through the link would create it, which is
    // looked for below.
    symlinkSync(join(home, 'nothing'), join(home, 'link.db'))
    symlinkSync(home, join(home, 'folder'))
    // In turn: a file that exists, a link that leads nowhere, a folder reached through a link, and
    // a folder that is not there.
    for (const name of ['mine.txt', 'link.db', 'folder/copy.db', 'missing/copy.db']) {
      expect(await handlers.export(id, choose(join(home, name)))).toMatchObject({ code: 'export-failed' })
    }
    // A stray file there would spoil the list of backups.
    expect(await handlers.export(id, choose(join(directory, 'copy.db')))).toMatchObject({
      code: 'export-failed',
    })
    expect(await handlers.list()).toMatchObject({ outcome: 'listed' })
    expect(readFileSync(join(home, 'mine.txt'), 'utf8')).toBe('mine')
    expect(existsSync(join(home, 'nothing'))).toBe(false)
    // Still mine.txt, link.db and folder, so no refused export left a piece behind.
    expect(readdirSync(home)).toHaveLength(3)
  })

  test('asks only for a backup that can exist, and takes a no', async () => {
    quietly()
    const { id, handlers } = await stateWithBackup()
    const asked = vi.fn<ChooseDestination>(async () => ({ outcome: 'canceled' }))
    // Fails on its form alone, before the chooser is asked.
    expect(await handlers.export('../orlend.db', asked)).toMatchObject({ code: 'invalid-backup-id' })
    expect(asked).not.toHaveBeenCalled()
    expect(await handlers.export(id, asked)).toEqual({ outcome: 'canceled' })
    expect(asked).toHaveBeenCalledWith(`orlend-state-backup-${id}.db`)

    const home = temporaryHome()
    // Changes the first digit, from 0 to 1 and otherwise to 0. The id stays well formed but
    // belongs to no backup, so the refusal comes from the export and not from the pattern.
    const unknown = id.replace(/^./, (first) => (first === '0' ? '1' : '0'))
    expect(await handlers.export(unknown, choose(join(home, 'copy.db')))).toMatchObject({
      code: 'export-failed',
    })
    // A choice without a path counts as a failed chooser, not as a cancel.
    expect(await handlers.export(id, choose(''))).toMatchObject({ code: 'dialog-failed' })
    const broken = handlers.export(id, () => Promise.reject(new Error('no display')))
    expect(await broken).toMatchObject({ code: 'dialog-failed' })
    expect(readdirSync(home)).toEqual([])
  })
})
