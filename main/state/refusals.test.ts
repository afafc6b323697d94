/*
 * Checks that a state database which is damaged, foreign, newer, missing, misplaced or on a full
 * disk is refused with a clear message and left as it was. Most tests make a real state in a
 * temporary home, spoil its files, try to use it again, and then look at the message and at what
 * is on disk. Several also read the advice given at start and follow it, to show that the state
 * opens again. The tests at the end share one small mounted disk and one database on it, so their
 * order matters.
 */
import { execFileSync } from 'node:child_process'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { Effect } from 'effect'
import { afterAll, describe, expect, test } from 'vitest'
import {
  failure,
  makeFirstVersion,
  openOlderState,
  openTemporaryState,
  readAll,
  spoilPage,
  tamper,
  temporaryHome,
  write,
} from './home.fixture.ts'
import { CURRENT_STATE_SCHEMA_VERSION } from './migration.ts'
import { adviceAtStart } from './remedy.ts'
import { makeSettingsService } from './settings-service.ts'
import { openStateEngine } from './state-engine.ts'
import { relocateStateDatabase } from './state-path.ts'
import { damageOf, inOperatorsWords } from './trouble.ts'

/**
 * Reads the whole file, replaces bytes from the position on and writes it back, so the length
 * stays the same.
 */
const overwrite = (path: string, position: number, bytes: Buffer) => {
  const content = readFileSync(path)
  bytes.copy(content, position)
  writeFileSync(path, content)
}

describe('refuses and leaves untouched', () => {
  // Each row spoils a closed database and names a piece of the expected message. A string given to
  // toMatch is looked for as it stands, so the brackets in these messages need no escaping.
  test.for<[string, (path: string) => void, string]>([
    [
      'a newer database',
      (path) => tamper(path, (database) => database.exec('PRAGMA user_version = 99')),
      `state schema version 99 is newer than supported version ${CURRENT_STATE_SCHEMA_VERSION}`,
    ],
    [
      'an added index',
      (path) => tamper(path, (database) => database.exec('CREATE INDEX fast ON usage_state (updated_at)')),
      'state schema identity mismatch (unexpected=index:fast)',
    ],
    [
      'a missing trigger',
      (path) => tamper(path, (database) => database.exec('DROP TRIGGER host_registry_retain_local')),
      'state schema identity mismatch (missing=trigger:host_registry_retain_local)',
    ],
    [
      'a changed table',
      (path) => tamper(path, (database) => database.exec('ALTER TABLE usage_state ADD COLUMN extra TEXT')),
      'state schema identity mismatch (changed=table:usage_state)',
    ],
    [
      'a missing identity',
      (path) => tamper(path, (database) => database.exec('DELETE FROM state_schema_identity')),
      'state schema identity witness is missing',
    ],
    [
      'a schema text that differed only in white space',
      (path) =>
        tamper(path, (database) =>
          database.exec(`UPDATE state_schema_identity SET source_schema_sha256 = '${'0'.repeat(64)}'`),
        ),
      'recorded current state schema identity is not a recognized Orlend schema',
    ],
    [
      'a database of another program',
      (path) => {
        // If the file stayed, the table would be added to Orlend's own schema instead of standing
        // alone in a new database.
        rmSync(path)
        tamper(path, (database) => database.exec('CREATE TABLE notes (text TEXT)'))
      },
      'state schema identity ',
    ],
    [
      'a file that is no database',
      (path) => overwrite(path, 0, Buffer.from('oops')),
      'state database is damaged',
    ],
    [
      'a file that lost its end',
      (path) => truncateSync(path, statSync(path).size - 40_000),
      'state database is damaged',
    ],
    [
      'a file with a page of noise',
      (path) => overwrite(path, 4096, Buffer.alloc(4096, 0xa5)),
      'state database is damaged',
    ],
  ])('%s', async ([, spoil, message]) => {
    const { path, engine, close } = openTemporaryState()
    write(
      engine,
      `INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) VALUES ('factory', 'north', 'now')`,
    )
    // When the last connection closes, SQLite moves the write-ahead log into the database and
    // removes it. Spoiling and comparing then concern a single file.
    close()
    spoil(path)
    const before = readFileSync(path)
    expect(await failure(openStateEngine(path))).toMatch(message)
    expect(readFileSync(path).equals(before)).toBe(true)
    // A refused opening may leave no -wal or -shm file and no backup directory.
    expect(readdirSync(dirname(path))).toEqual(['orlend.db'])
  })

  test('a fresh file that claims a version', async () => {
    const path = join(temporaryHome(), 'orlend.db')
    // SQLite gives a new file user_version 0. A 1 without any tables is a contradiction, which
    // must not pass for a first start.
    tamper(path, (database) => database.exec('PRAGMA user_version = 1'))
    expect(await failure(openStateEngine(path))).toBe(
      'fresh state database carries unexpected user_version 1',
    )
  })

  test('the state of a newer version, which is to be installed again', async () => {
    const { path, close } = openTemporaryState()
    close()
    tamper(path, (database) => database.exec('PRAGMA user_version = 99'))
    const error = await Effect.runPromise(Effect.flip(openStateEngine(path)))
    expect(await adviceAtStart(error)).toMatch(
      /^A newer version has worked with .*: install that one again\./,
    )
  })

  test('settings of a newer version, which may leave the tables as they are', async () => {
    const { engine } = openTemporaryState()
    await Effect.runPromise(makeSettingsService(engine))
    // Changes only the stored settings. Tables and user_version stay as they are, so the refusal
    // has to come from the settings service and not from the opening.
    write(engine, `UPDATE settings_preferences SET body = json_set(body, '$.canvas.snap', 1)`)
    const error = await Effect.runPromise(Effect.flip(makeSettingsService(engine)))
    expect(await adviceAtStart(error)).toMatch(
      /if a newer version has worked with it, install that one again/,
    )
  })

  test('the latest writes of a database that was killed and then moved away or replaced by a backup', async () => {
    const home = temporaryHome()
    const { path, engine } = openTemporaryState()
    const backup = (await Effect.runPromise(engine.backup())).path
    write(
      engine,
      `INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) VALUES ('factory', 'north', 'now')`,
    )
    const killed = join(home, 'orlend.db')
    // Copied while the engine is still open, which gives what a kill leaves behind: a database
    // with its latest writes still in the -wal file beside it.
    for (const end of ['', '-wal']) copyFileSync(path + end, killed + end)
    const writes = readFileSync(`${killed}-wal`)

    const refused = `latest writes of a state database that is gone are still here; bring it back, or move them away too: ${killed}-wal`
    // First case: the log is there, but its database is gone.
    renameSync(killed, join(home, 'moved.db'))
    expect(await failure(openStateEngine(killed))).toBe(refused)
    // Second case: a backup stands in its place. Its header does not announce a write-ahead log,
    // and by that the opening sees that the log belongs to another database.
    copyFileSync(backup, killed)
    expect(await failure(openStateEngine(killed))).toBe(refused)
    // The log has to outlast both refusals, since the last step needs it to bring the row back.
    expect(readFileSync(`${killed}-wal`).equals(writes)).toBe(true)
    expect(readFileSync(killed).equals(readFileSync(backup))).toBe(true)
    // Gives this home a backup of its own that the advice can name.
    const kept = join(home, 'backups', basename(backup))
    mkdirSync(dirname(kept))
    copyFileSync(backup, kept)
    relocateStateDatabase(killed)
    const error = await Effect.runPromise(Effect.flip(openStateEngine(killed)))
    expect(await adviceAtStart(error)).toContain(`in its place (${kept}) and move ${killed}-wal away`)
    // Third case: the right database is back, but cut to 8192 bytes. Its header fits the log, so
    // it passes that check and fails as damaged. The advice must still tell the operator to move
    // the log away, or the restored backup would be refused beside it.
    copyFileSync(join(home, 'moved.db'), killed)
    truncateSync(killed, 8192)
    const damage = await Effect.runPromise(Effect.flip(openStateEngine(killed)))
    expect(await adviceAtStart(damage)).toContain(`in its place: ${kept} and move ${killed}-wal away.`)

    // The whole database returns to its own log, and the row written after the backup is there
    // again.
    renameSync(join(home, 'moved.db'), killed)
    expect(readAll(openTemporaryState(killed).engine, 'SELECT * FROM kernel_armed_regions')).toHaveLength(1)
  })

  // Without a retained backup, a missing or empty file would pass for a first start. Here there is
  // one, so the opening has to fail instead of beginning anew.
  test.for<[string, (path: string) => void, string]>([
    ['is gone', (path) => rmSync(path), 'gone'],
    ['is empty', (path) => truncateSync(path), 'empty'],
    ['is damaged', (path) => truncateSync(path, 4096), 'damaged'],
  ])('a database that %s, and names the backup that can take its place', async ([, spoil, fault]) => {
    const { path, engine, close } = openTemporaryState()
    const backup = (await Effect.runPromise(engine.backup())).path
    close()
    spoil(path)
    // False only in the row that removes the file; there the refusal must not create a new one.
    const before = existsSync(path)
    const error = await Effect.runPromise(Effect.flip(openStateEngine(path)))
    expect(error.message).toBe(`state database is ${fault}: ${path}`)
    relocateStateDatabase(path)
    expect(await adviceAtStart(error)).toMatch(
      new RegExp(
        `Its newest sound backup is of .* put a copy of that backup in its place: ${backup}\\. Then start again\\.$`,
      ),
    )
    expect(existsSync(path)).toBe(before)
    // Does what the advice says, to show that the state then opens.
    copyFileSync(backup, path)
    openTemporaryState(path)
  })

  test('a database with a damaged index, and names a backup of all that is in it', async () => {
    const { path, engine, close } = openTemporaryState()
    write(engine, "INSERT INTO kernel_armed_regions VALUES ('factory', 'north', 'now')")
    // Made before the timer row is written, so it holds less than the database does later.
    const older = (await Effect.runPromise(engine.backup())).path
    write(
      engine,
      `INSERT INTO scheduler_interval_state
        VALUES ('home', 'timer', 'schedule', 1, 'coalesce-latest', 1, '1', NULL, 'now')`,
    )
    close()
    // The clock was ahead when it was made.
    const later = Date.now() / 1000 + 3600
    // Its modification time now lies an hour ahead. A choice by the latest time alone would name
    // this backup, which lacks the timer row.
    utimesSync(older, later, later)
    // The harm is in an index, so the rows in the tables can still be read in full.
    spoilPage(path, 'scheduler_interval_due', 'leaf')
    relocateStateDatabase(path)
    const advice = await adviceAtStart(damageOf(path))
    expect(advice).toMatch(/^All that was in it on .* is saved\. .* Then start again\.$/)
    // A service is started anew before its operator has read that. Its next start opens the database, too.
    openTemporaryState(path).close()
    expect(await adviceAtStart(damageOf(path))).toBe(advice)
    const next = openTemporaryState(path)
    // Work goes on in the same database after the first advice. The next advice has to name a
    // backup that holds 'south', not the one named before.
    write(next.engine, "UPDATE kernel_armed_regions SET region_id = 'south'")
    next.close()
    // Takes the path out of the advice's own words, as an operator would, and puts that backup in
    // place of the database.
    copyFileSync(/in its place: (.*\.db)/.exec(await adviceAtStart(damageOf(path)))![1]!, path)
    // INDEXED BY makes SQLite use this index or fail, so the query shows that the restored index
    // works, not just the table.
    const due = 'SELECT timer_key FROM scheduler_interval_state INDEXED BY scheduler_interval_due'
    const restored = openTemporaryState(path).engine
    expect(readAll(restored, due)).toEqual([{ timer_key: 'timer' }])
    expect(readAll(restored, 'SELECT region_id FROM kernel_armed_regions')).toEqual([{ region_id: 'south' }])
  })

  test('a database in which something is missing, once it was looked through', async () => {
    const { path, close } = openTemporaryState()
    close()
    // The row names something that is not there. The schema is unchanged, so the opening succeeds,
    // and the gap comes out only through the engine's checked effect.
    tamper(path, (database) =>
      database.exec(`PRAGMA foreign_keys = OFF; INSERT INTO canvas_head VALUES (1, '7')`),
    )
    expect(await failure(openTemporaryState(path).engine.checked)).toBe(`state database is damaged: ${path}`)
  })

  test('a place where nothing can be written, by its name', async () => {
    const path = join(temporaryHome(), 'orlend.db')
    // A directory where SQLite wants its rollback journal keeps it from creating that file. Its
    // own message says nothing of the place, so the path has to be added.
    mkdirSync(`${path}-journal`)
    expect(await failure(openStateEngine(path))).toBe(
      `state database cannot be opened (unable to open database file): ${path}`,
    )
  })

  test('a symbolic link in place of the file, also one that leads nowhere', async () => {
    const home = temporaryHome()
    const { path: elsewhere, close } = openTemporaryState()
    close()
    // One link leads to a real database, the other nowhere. If the second were followed, the
    // opening would create its target, which is looked for after the loop.
    for (const [name, target] of [
      ['full.db', elsewhere],
      ['empty.db', join(home, 'nothing')],
    ] as const) {
      symlinkSync(target, join(home, name))
      expect(await failure(openStateEngine(join(home, name)))).toBe(
        `state database is not a regular file: ${join(home, name)}`,
      )
    }
    expect(existsSync(join(home, 'nothing'))).toBe(false)
  })

  test('a symbolic link in place of the folder', async () => {
    const home = temporaryHome()
    const state = join(home, 'state')
    // An open mode, so that a chmod through the link would show below.
    mkdirSync(join(home, 'elsewhere'), { mode: 0o755 })
    symlinkSync(join(home, 'elsewhere'), state)
    expect(await failure(openStateEngine(join(state, 'orlend.db')))).toBe(
      `state path is not a real directory: ${state}`,
    )
    expect(readdirSync(join(home, 'elsewhere'))).toEqual([])
    expect(statSync(join(home, 'elsewhere')).mode & 0o777).toBe(0o755)
  })
})

const mountPoint = mkdtempSync(join(tmpdir(), 'orlend-disk-'))
/**
 * Mounted while the file loads, because skipIf needs the answer before the tests run.
 */
const isMounted = mountSmallDisk()
afterAll(() => {
  // Has to come first: a directory cannot be removed while a disk is mounted on it.
  if (isMounted) execFileSync('umount', [mountPoint])
  rmSync(mountPoint, { recursive: true })
})

/**
 * Tries to mount a disk of 4 MB held in memory. Any failure, such as missing rights or a system
 * without tmpfs, gives false, and the tests that need it are skipped.
 */
function mountSmallDisk(): boolean {
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=4m', 'tmpfs', mountPoint], { stdio: 'ignore' })
    return true
  } catch {
    return false
  }
}

describe.skipIf(!isMounted)('a full disk (skipped without the right to mount a small one)', () => {
  // Shared by the three tests below. The last one begins by removing the database that the earlier
  // ones left, so it cannot run alone.
  const path = join(mountPoint, 'state', 'orlend.db')
  const filler = join(mountPoint, 'filler')
  const fill = () => {
    // Appends pieces of 65,536 bytes until one fails, then of 32,768, and so on down to single
    // bytes, so that the gaps left by larger pieces are filled too. The inner loop ends only by
    // the error of a full disk; the outer one ends when 1 is shifted to 0.
    for (let size = 65_536; size >= 1; size = size >> 1) {
      try {
        for (;;) writeFileSync(filler, Buffer.alloc(size), { flag: 'a' })
      } catch {
        // Full for a piece of this size.
      }
    }
  }

  test('stops a write with a clear message and loses nothing', async () => {
    const { engine } = openTemporaryState(path)
    write(
      engine,
      `INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) VALUES ('factory', 'north', 'now')`,
    )
    fill()
    // The recursive query counts from 1 to 9000, which makes 9000 rows in one transaction, more
    // than the full disk can take.
    const big = engine.transaction('grow', (db) =>
      db.run(`INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at)
        WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 9000)
        SELECT 'factory', 'region-' || i, 'now' FROM n`),
    )
    expect(await failure(big)).toBe(`no space left for the state database; make room on its disk: ${path}`)
    // The same engine goes on once there is space: the first row is still there, none of the 9000
    // is, and the next write succeeds.
    rmSync(filler)
    expect(readAll(engine, 'SELECT region_id FROM kernel_armed_regions')).toHaveLength(1)
    write(
      engine,
      `INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) VALUES ('factory', 'south', 'now')`,
    )
  })

  test('that may only be read is told, with what can be done', async () => {
    const { close } = openTemporaryState(path)
    const remount = (how: string) => execFileSync('mount', ['-o', `remount,${how}`, mountPoint])
    // A file open for writing would keep the disk from being mounted read-only.
    close()
    remount('ro')
    try {
      expect(await failure(openStateEngine(path))).toMatch(
        /^nothing can be saved, since the disk can only be read; /,
      )
      // What a write is told when that comes over an open database.
      const failed = Object.assign(new Error('disk I/O error'), { errcode: 778 })
      // The error is made by hand and handed over while the disk is still read-only, so no open
      // engine is needed.
      expect(inOperatorsWords(failed, path)).toMatchObject({
        message: expect.stringContaining('only be read'),
      })
    } finally {
      // Stands in finally, so that a failed expectation does not leave the disk read-only for the
      // next test.
      remount('rw')
    }
  })

  test('refuses to open, and opens when there is space again', async () => {
    rmSync(path)
    // A database of the first version has to change its schema, and for that there must be a
    // backup first. Both need space that the filled disk does not have.
    tamper(path, makeFirstVersion)
    const before = readFileSync(path)
    fill()
    const error = await Effect.runPromise(Effect.flip(openStateEngine(path)))
    expect(error.message).toMatch(/^no space left for the state database/)
    // The fault lies with the disk and not with the file, so the advice must not send the operator
    // to a backup.
    expect(await adviceAtStart(error)).not.toContain('backup')
    expect(readFileSync(path).equals(before)).toBe(true)
    rmSync(filler)
    expect((await openOlderState(path)).engine.info.schemaVersion).toBe(CURRENT_STATE_SCHEMA_VERSION)
    // Just the backup made before the schema change; the refused attempt left no piece of one
    // beside it.
    expect(readdirSync(join(dirname(path), 'backups'))).toHaveLength(1)
  })
})
