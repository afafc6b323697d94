/*
 * Tests the state engine against real database files in temporary homes. The cases cover opening
 * and backing up, transactions and their chunks, waiting for another program's lock, named
 * bindings and closing. Most act through the engine and then read the table back, so they check
 * what was really committed and not just what a call answered. A second connection plays the other
 * program, or looks at a file from outside.
 */
import { chmodSync, lstatSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { Effect } from 'effect'
import { describe, expect, test } from 'vitest'
import { openConnection } from './connection.ts'
import {
  failure,
  makeFirstVersion,
  openOlderState,
  openTemporaryState,
  readAll,
  tamper,
  temporaryHome,
  write,
} from './home.fixture.ts'
import { LockPatience } from './lock-line.ts'
import { CURRENT_STATE_SCHEMA_VERSION } from './migration.ts'
import { readRecordedStateSchemaIdentity } from './schema-identity.ts'
import { openStateEngine, StateEngineError } from './state-engine.ts'

/**
 * Has no conflict clause on purpose of the tests below: the same region twice violates the unique
 * key and fails the transaction.
 */
const ARM = `INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) VALUES ('factory', ?, 'now')`
const ARMED = 'SELECT region_id AS region FROM kernel_armed_regions ORDER BY region_id'
/**
 * The mask cuts off the file type bits and leaves the permissions, such as 0o600.
 */
const mode = (path: string) => lstatSync(path).mode & 0o777

describe('opening', () => {
  test('gives a fresh home its database', () => {
    const { path, engine, close } = openTemporaryState()
    expect(engine.info).toEqual({
      path,
      journalMode: 'wal',
      synchronous: 1,
      foreignKeys: true,
      schemaSha256: expect.stringMatching(/^[0-9a-f]{64}$/),
      schemaVersion: CURRENT_STATE_SCHEMA_VERSION,
    })
    // The write comes before the permissions are checked, so that the log file beside the database
    // is sure to exist.
    write(engine, ARM, ['north'])
    expect([mode(dirname(path)), mode(path), mode(`${path}-wal`)]).toEqual([0o700, 0o600, 0o600])
    close()
    // SQLite removes the log and its shared memory file when the last connection closes cleanly,
    // so a leftover would betray a connection that is still open.
    expect(readdirSync(dirname(path))).toEqual(['orlend.db'])
    const database = openConnection(path, { readOnly: true })
    expect(readRecordedStateSchemaIdentity(database).actualSchemaSha256).toBe(engine.info.schemaSha256)
    database.close()
  })

  test('keeps what is there and takes no backup', () => {
    const { path, engine, close } = openTemporaryState()
    write(engine, ARM, ['north'])
    close()
    const again = openTemporaryState(path)
    expect(readAll(again.engine, ARMED)).toEqual([{ region: 'north' }])
    expect(readdirSync(dirname(path))).not.toContain('backups')
  })

  // To root every file is writable.
  test.skipIf(process.getuid?.() === 0)('gives a file from a read-only copy its permissions back', () => {
    const { path, close } = openTemporaryState()
    close()
    // The owner can now only read the file. Without its permissions restored on opening, the write
    // in the next step would fail.
    chmodSync(path, 0o400)
    write(openTemporaryState(path).engine, ARM, ['north'])
  })

  test('backs up a database without a version before it gives it one', async () => {
    const path = join(temporaryHome(), 'orlend.db')
    tamper(path, (database) => {
      makeFirstVersion(database)
      database.prepare(ARM).run('north')
    })

    const again = await openOlderState(path)
    expect(again.engine.info.schemaVersion).toBe(CURRENT_STATE_SCHEMA_VERSION)
    expect(readAll(again.engine, ARMED)).toEqual([{ region: 'north' }])
    const [backup] = readdirSync(join(dirname(path), 'backups'))
    tamper(join(dirname(path), 'backups', backup!), (database) => {
      // Version 0 shows that the copy was made before the migration; a later one would carry the
      // current version.
      expect(database.prepare('PRAGMA user_version').get()).toEqual({ user_version: 0 })
      expect(database.prepare(ARMED).all()).toEqual([{ region: 'north' }])
    })
  })
})

describe('transactions', () => {
  test('leave nothing behind when their body fails', async () => {
    const { engine } = openTemporaryState()
    const cause = new Error('changed my mind')
    const error = await Effect.runPromise(
      Effect.flip(
        engine.transaction('arm', (db) => {
          // Writes before throwing, so that there is something to roll back.
          db.run(ARM, ['north'])
          throw cause
        }),
      ),
    )
    expect(error).toBeInstanceOf(StateEngineError)
    expect(error).toMatchObject({ operation: 'arm', message: 'changed my mind', cause })
    // A second transaction proves that the failed one has ended and that the engine takes writes
    // again. Only its row may be there.
    write(engine, ARM, ['south'])
    expect(readAll(engine, ARMED)).toEqual([{ region: 'south' }])
  })

  test('do not nest, and the outer one goes on', () => {
    const { engine } = openTemporaryState()
    const inner = Effect.runSync(
      engine.transaction('outer', (db) => {
        db.run(ARM, ['north'])
        // The flip turns the refusal into a value, so the outer body does not throw and still
        // commits its one row.
        return Effect.runSync(Effect.flip(engine.transaction('inner', () => {})))
      }),
    )
    expect(inner.message).toBe('nested state transaction is not allowed (inner)')
    expect(readAll(engine, ARMED)).toHaveLength(1)
  })

  test('refuse a body that waits, and everything it would write later', async () => {
    const { engine } = openTemporaryState()
    let rest: Promise<void> | undefined
    const waiting = engine.transaction('arm', (db) => {
      // An async function runs at once up to its first await, so 'north' is written inside the
      // transaction. The body then returns a promise, which the engine refuses, rolling 'north'
      // back. When the function resumes, the transaction is over and writing 'south' throws.
      rest = (async () => {
        db.run(ARM, ['north'])
        await Promise.resolve()
        db.run(ARM, ['south'])
      })()
      return rest
    })
    expect(await failure(waiting)).toBe('state transaction may not wait (arm)')
    await expect(rest).rejects.toThrow('state writer used outside its transaction')
    expect(readAll(engine, ARMED)).toEqual([])
  })

  // Without a size, chunks have 64 rows: 130 makes 64, 64 and 2. A size of 0 is raised to 1, and
  // 2.9 is cut to 2, so 5 rows make 2, 2 and 1. Without rows the body is not called.
  test.for([
    { rows: 130, chunkRows: undefined, chunks: [64, 64, 2] },
    { rows: 3, chunkRows: 0, chunks: [1, 1, 1] },
    { rows: 5, chunkRows: 2.9, chunks: [2, 2, 1] },
    { rows: 0, chunkRows: undefined, chunks: [] },
  ])('write $rows rows in chunks of $chunks', async ({ rows, chunkRows, chunks }) => {
    const { engine } = openTemporaryState()
    const seen: number[] = []
    const numbers = Array.from({ length: rows }, (_, index) => `region-${index}`)
    await Effect.runPromise(
      engine.chunkedWrite(
        'arm',
        numbers,
        (db, chunk) => {
          seen.push(chunk.length)
          for (const region of chunk) db.run(ARM, [region])
        },
        { chunkRows },
      ),
    )
    expect(seen).toEqual(chunks)
    expect(readAll(engine, ARMED)).toHaveLength(rows)
  })

  test('keep the chunks before a failed one', async () => {
    const { engine } = openTemporaryState()
    // The chunks are a, b and then c, a. The second fails on its repeated 'a' and takes 'c' back
    // with it, while the first stays.
    const doubled = engine.chunkedWrite(
      'arm',
      ['a', 'b', 'c', 'a'],
      (db, chunk) => chunk.forEach((region) => db.run(ARM, [region])),
      { chunkRows: 2 },
    )
    expect(await failure(doubled)).toMatch('UNIQUE constraint failed')
    expect(readAll(engine, ARMED)).toEqual([{ region: 'a' }, { region: 'b' }])
  })
})

test('while another program writes, transactions wait in their order and hold up nothing else', async () => {
  const { path, engine } = openTemporaryState()
  const other = openConnection(path)
  // Takes the write lock and keeps it until the COMMIT further down, so the three transactions
  // started meanwhile have to wait.
  other.exec('BEGIN IMMEDIATE')
  const order: string[] = []
  const arm = (region: string) =>
    engine.transaction('arm', (db) => {
      // The body runs only once its transaction has the lock, so `order` records who got it and
      // when, not who asked.
      db.run(ARM, [region])
      order.push(region)
    })
  const start = performance.now()
  const first = Effect.runPromise(arm('north'))
  // Only this transaction gets a patience of 50; the other two keep the default and must outlast
  // it.
  const impatient = failure(Effect.provideService(arm('east'), LockPatience, 50))
  const last = Effect.runPromise(arm('south'))
  // All three were started without an await between them. Had SQLite itself waited for the lock,
  // the process would have stood still until here.
  expect(performance.now() - start).toBeLessThan(2500)
  // Reading goes on while the lock is held, and nothing has been written yet.
  expect(readAll(engine, ARMED)).toEqual([])
  expect(await impatient).toBe('database is locked')

  // Nothing is awaited between this commit and the start of 'west', so 'north' and 'south' are
  // still in line when it arrives. It has to queue behind them although the lock is free.
  other.exec('COMMIT')
  other.close()
  // Nobody overtakes those who wait.
  await Promise.all([Effect.runPromise(arm('west')), first, last])
  // 'east' is missing because it gave up before the lock was released.
  expect(order).toEqual(['north', 'south', 'west'])
})

test('binds by name and refuses names that the statement does not have', async () => {
  const { engine } = openTemporaryState()
  const sum = (bindings: Record<string, number>) =>
    engine.read('sum', (db) => db.get<{ sum: number }>('SELECT :a + :b AS sum', bindings)?.sum)
  expect(Effect.runSync(sum({ ':a': 1, ':b': 2 }))).toBe(3)
  // A key without its colon is refused and not matched to `:a`. A key too many is refused as well,
  // even when all others fit.
  expect(await failure(sum({ a: 1, b: 2 }))).toMatch('Unknown named parameter')
  expect(await failure(sum({ ':a': 1, ':b': 2, ':c': 3 }))).toMatch('Unknown named parameter')
})

test('is closed for good', async () => {
  const { engine, close } = openTemporaryState()
  close()
  // The second call must do nothing: closing returns early once the engine is closed.
  close()
  const operations: Effect.Effect<unknown, StateEngineError>[] = [
    engine.read('read', () => 1),
    engine.transaction('write', () => 1),
    engine.backup(),
  ]
  // The operations report the closed engine as a typed failure when they run; building them after
  // the close does not throw.
  for (const operation of operations) {
    expect(await failure(operation)).toBe('state engine is closed')
  }
})

test('opens where nothing but the home exists', () => {
  // Neither of the two directories above the file exists yet, so opening has to create them.
  const path = join(temporaryHome(), '.orlend', 'state', 'orlend.db')
  const { engine, close } = Effect.runSync(openStateEngine(path))
  expect(engine.info.path).toBe(path)
  close()
})
