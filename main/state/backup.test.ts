/*
 * Tests the making of backups against real database files in temporary folders. The cases cover a
 * live database under writes, damage to single pages, leftovers of a crash, a process that ends
 * midway, and paths or sources that have to be refused. Most go through the engine; one starts a
 * child process and one calls the backup function directly. Besides the result, many check what is
 * left in the folder.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { Effect } from 'effect'
import { describe, expect, test } from 'vitest'
import { createVerifiedStateBackup, readBackupWitness } from './backup.ts'
import { isSound, openConnection } from './connection.ts'
import { failure, openTemporaryState, spoilPage, tamper, temporaryHome, write } from './home.fixture.ts'
import { CURRENT_STATE_SCHEMA_VERSION } from './migration.ts'

/**
 * Both fit the pattern of a finished backup, but only version 4 fits that of a pending one.
 */
const uuid = (version: 1 | 4) => `6f9619ff-8b86-${version}011-b42d-00c04fc964ff`

/**
 * A state with one row. The folder for backups is only named here; it does not exist until a
 * backup or a test makes it.
 */
function stateWithNotes() {
  const state = openTemporaryState()
  write(
    state.engine,
    `INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) VALUES ('factory', 'north', 'now')`,
  )
  return { ...state, directory: join(dirname(state.path), 'backups') }
}

test('copies the live database, private and verified', async () => {
  const { engine, path, directory } = stateWithNotes()
  const backup = await Effect.runPromise(engine.backup())
  // A sound source gives no `isRescue`; if it were true, this would fail.
  expect(backup).toEqual({
    path: join(directory, readdirSync(directory)[0]!),
    schemaSha256: engine.info.schemaSha256,
    schemaVersion: CURRENT_STATE_SCHEMA_VERSION,
  })
  expect(statSync(directory).mode & 0o777).toBe(0o700)
  expect(statSync(backup.path).mode & 0o777).toBe(0o600)
  const [live, copy] = [path, backup.path].map((file) => openConnection(file, { readOnly: true }))
  // Equal witnesses mean the same version, identity, schema and row count of each table.
  expect(readBackupWitness(copy!)).toEqual(readBackupWitness(live!))
  expect(isSound(copy!)).toBe(true)
  live!.close()
  copy!.close()
  // The pending name is gone as well, or there would be two entries.
  expect(readdirSync(directory)).toHaveLength(1)
})

test('holds one moment of a database that is written to meanwhile', async () => {
  const { engine } = stateWithNotes()
  let writes = 0
  const writer = setInterval(() => {
    const region = `region-${writes++}`
    // Both rows go in with one transaction, so a copy that holds one moment has both or neither.
    const both = engine.transaction('both', (db) => {
      db.run(
        `INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) VALUES ('both', ?, 'now')`,
        [region],
      )
      db.run(`INSERT INTO factory_pause_canvases VALUES (?, 1, 1, 'now')`, [region])
    })
    Effect.runSync(both)
  }, 20)
  const backup = await Effect.runPromise(engine.backup())
  clearInterval(writer)
  // The timer could only fire if the backup left this thread free; without writes during it the
  // test would prove nothing.
  expect(writes).toBeGreaterThan(1)
  const copy = openConnection(backup.path, { readOnly: true })
  const regions = `SELECT region_id FROM kernel_armed_regions WHERE canvas_name = 'both'`
  // Finds regions in the second table that the first lacks, which is what a copy torn between the
  // two inserts would show.
  const torn = `SELECT canvas_name FROM factory_pause_canvases EXCEPT ${regions}`
  expect(copy.prepare(torn).all()).toEqual([])
  copy.close()
})

describe('of a damaged database', () => {
  // Makes 300 rows, numbered from timers-0001 to timers-0300.
  const TIMERS = `WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 300)
    INSERT INTO scheduler_interval_state
    SELECT 'home', printf('%s-%04d', ?, i), 'schedule', 1, 'coalesce-latest', i, '1', NULL, 'now' FROM n`
  // 25,000 characters, to spill onto overflow pages, one of which a case below empties.
  const TEXT = `INSERT INTO usage_state VALUES (1, '["${'long '.repeat(5000)}"]', 'now', 'now')`
  // Gets the file as it was before the last write, and gives what replaces the chosen page;
  // undefined empties it.
  type Spoil = (before: Buffer) => Parameters<typeof spoilPage>[3]
  const emptied: Spoil = () => undefined
  // The letters t and u, 0x74 and 0x75, differ in one bit. Latin-1 maps each byte to one
  // character, so the rest of the page survives the round trip.
  const flipped: Spoil = () => (page) =>
    Buffer.from(page.toString('latin1').replace('timers-', 'uimers-'), 'latin1')
  // Puts back the older bytes of the same page, as if the disk had lost the last write. Such a
  // page can be well formed and still not fit the others.
  const neverWritten: Spoil = (before) => (page, start) => before.subarray(start, start + page.length)

  function openDamaged(name: string, kind: Parameters<typeof spoilPage>[2], spoil: Spoil) {
    const { path, engine, close } = openTemporaryState()
    write(engine, TIMERS, ['timers'])
    write(engine, TEXT)
    close()
    // Read between the two writes: this state has 300 timers, and the row added next is the 301st.
    const before = readFileSync(path)
    tamper(path, (database) =>
      database.exec(`INSERT INTO scheduler_interval_state
        SELECT home_station, 'timers-last', schedule_id, 1, catch_up_policy, 999, '1', NULL, 'now'
        FROM scheduler_interval_state LIMIT 1`),
    )
    spoilPage(path, name, kind, spoil(before))
    return openTemporaryState(path).engine
  }

  // Only an index is damaged in these cases. The rows can still be read in full, so they are
  // copied into a new database.
  test.for<[string, string, Parameters<typeof spoilPage>[2], Spoil]>([
    ['an emptied page of an index', 'scheduler_interval_due', 'leaf', emptied],
    ['the emptied root of an index', 'scheduler_interval_due', 'internal', emptied],
    ['a flipped bit in an index', 'scheduler_interval_due', 'leaf', flipped],
    ['a page of an index that was never written', 'scheduler_interval_due', 'leaf', neverWritten],
  ])('%s: has all rows, and sound indexes', async ([, name, kind, spoil]) => {
    const engine = openDamaged(name, kind, spoil)
    const backup = await Effect.runPromise(engine.backup())
    expect(backup.isRescue).toBe(true)
    using copy = openConnection(backup.path)
    expect(isSound(copy)).toBe(true)
    const all = 'SELECT count(*) AS count FROM scheduler_interval_state WHERE next_due_at_epoch_ms > 0'
    // The 300 rows and the one added after `before` was read.
    expect(copy.prepare(all).get()).toEqual({ count: 301 })
  })

  // Here the rows themselves are lost. A backup without them would pass for a whole one, so none
  // may be made.
  test.for<[string, string, Parameters<typeof spoilPage>[2], Spoil]>([
    ['an emptied page of rows', 'scheduler_interval_state', 'leaf', emptied],
    ['rows on a page that was never written', 'scheduler_interval_state', 'leaf', neverWritten],
    ['a long text that lost a page', 'usage_state', 'overflow', emptied],
  ])('%s: there is none', async ([, name, kind, spoil]) => {
    const engine = openDamaged(name, kind, spoil)
    expect(await failure(engine.backup())).toBe(`state database is damaged: ${engine.info.path}`)
    // The folder is there but holds no pending file either.
    expect(readdirSync(join(dirname(engine.info.path), 'backups'))).toEqual([])
  })
})

test('canvases of long ago that are missing stop neither a backup nor a start', async () => {
  const { engine, path, close } = stateWithNotes()
  close()
  tamper(path, (database) =>
    database.exec(`PRAGMA foreign_keys = OFF;
      INSERT INTO canvas_generation_documents VALUES ('1', 'factory', '{}', '${'0'.repeat(64)}', 'now')`),
  )
  const next = openTemporaryState(path).engine
  await Effect.runPromise(next.checked)
  expect(await Effect.runPromise(next.backup())).toMatchObject({ schemaSha256: engine.info.schemaSha256 })
})

test('removes what a crash left behind, and nothing else', async () => {
  const { engine, directory } = stateWithNotes()
  mkdirSync(directory)
  const leftover = `orlend-backup-${uuid(4)}.db.pending`
  const strangers = [`orlend-backup-${uuid(1)}.db.pending`, 'notes.txt']
  for (const name of [leftover, `${leftover}-journal`, ...strangers]) writeFileSync(join(directory, name), '')
  await Effect.runPromise(engine.backup())
  const left = readdirSync(directory)
  // The two strangers and the new backup; the leftover and its journal are gone.
  expect(left).toHaveLength(3)
  expect(left).toEqual(expect.arrayContaining(strangers))
})

test('leaves nothing half made when the process ends over it', () => {
  const { directory, path, close } = stateWithNotes()
  close()
  // The child makes backups until it sees a pending file, then exits at once. A backup that
  // finishes between two looks is followed by another. Waiting for setImmediate lets the messages
  // of the worker arrive.
  const script = `import { existsSync, readdirSync } from 'node:fs'
    import { setImmediate } from 'node:timers/promises'
    import { runBackupJob } from ${JSON.stringify(new URL('./backup-jobs.ts', import.meta.url))}
    const [, path, directory] = process.argv
    const isUnderWay = () => existsSync(directory) && readdirSync(directory).some((name) => name.endsWith('pending'))
    for (;;) {
      let ended = false
      runBackupJob('createBackup', path).then(() => (ended = true))
      while (!ended) {
        if (isUnderWay()) process.exit()
        await setImmediate()
      }
    }`
  execFileSync(process.execPath, ['-e', script, path, directory])
  // The exit handler of the job has removed the half copy.
  expect(readdirSync(directory).filter((name) => name.endsWith('pending'))).toEqual([])
})

describe('refuses', () => {
  test('a link in place of the directory', async () => {
    const { engine, directory } = stateWithNotes()
    const elsewhere = temporaryHome()
    symlinkSync(elsewhere, directory)
    expect(await failure(engine.backup())).toBe(`state backup path is not a real directory: ${directory}`)
    // Nothing was written through the link.
    expect(readdirSync(elsewhere)).toEqual([])
  })

  test('a link under a pending name', async () => {
    const { engine, directory, path } = stateWithNotes()
    mkdirSync(directory)
    const pending = join(directory, `orlend-backup-${uuid(4)}.db.pending`)
    // The link leads to the live database, which has to survive the refusal.
    symlinkSync(path, pending)
    expect(await failure(engine.backup())).toBe(`pending state backup is not a regular file: ${pending}`)
    expect(existsSync(path)).toBe(true)
  })

  test('a database that does not say what it is, before it writes anything', () => {
    const home = temporaryHome()
    const database = openConnection(join(home, 'other.db'))
    database.exec('CREATE TABLE notes (text TEXT)')
    expect(() => createVerifiedStateBackup(database, home)).toThrow(
      'state backup source has no schema identity witness',
    )
    database.close()
    // The identity is read before anything else, so not even the folder for backups was made.
    expect(readdirSync(home)).toEqual(['other.db'])
  })
})
