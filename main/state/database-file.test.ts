/*
 * Writes through the state engine while the shell or a second connection does to its file what
 * other programs might. Each test begins with a new database that holds the region 'first', and
 * shows which writes are refused and which go on. Since the file is looked at once in each turn of
 * the event loop, `await Promise.resolve()` marks where the next write looks again.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, utimesSync } from 'node:fs'
import { dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Effect } from 'effect'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { DatabaseFile } from './database-file.ts'
import { failure, openTemporaryState, readAll, tamper, write } from './home.fixture.ts'

const ARM = `INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) VALUES ('factory', ?, 'now')`
/** More than what the library moves from its log into the file at once. */
const ARM_MANY = `WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 40000)
  INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) SELECT ?, 'region-' || i, 'now' FROM n`

let state: ReturnType<typeof openTemporaryState>
beforeEach(() => {
  state = openTemporaryState()
  write(state.engine, ARM, ['first'])
})

/** What other programs do to the file. If this one did it, it would give up the locks of its own connection. */
const shell = (command: string) => execFileSync('sh', ['-c', command], { cwd: dirname(dirname(state.path)) })

const save = (region: string) => failure(state.engine.transaction('arm', (db) => db.run(ARM, [region])))

test.for([
  ['moved', 'mv state/orlend.db aside', 'mv aside state/orlend.db'],
  ['moved with its folder', 'mv state aside', 'mv aside state'],
  ['replaced', 'mv state/orlend.db aside; cp aside state/orlend.db', 'mv aside state/orlend.db'],
])('a database that was %s takes writes again when it is back', async ([, take, giveBack]) => {
  // Renaming keeps the identity of a file, so it is known again when it is back. In the third case
  // the path names a file with the same bytes, but `cp` made it anew, and it is refused as well.
  shell(take!)
  const gone = `the state database was moved, deleted or replaced; nothing is saved until it is back: ${state.path}`
  expect(await save('lost')).toBe(gone)
  expect(await save('lost')).toBe(gone)
  shell(giveBack!)
  write(state.engine, ARM, ['second'])
  expect(readAll(state.engine, 'SELECT region_id AS id FROM kernel_armed_regions')).toEqual([
    { id: 'first' },
    { id: 'second' },
  ])
})

test('what another program writes over the database stays as it is', async () => {
  const backup = (await Effect.runPromise(state.engine.backup())).path
  // `cp` writes into the file that is there: its identity stays, and only its content gives the
  // change away.
  shell(`cp '${backup}' state/orlend.db`)
  expect(await save('lost')).toMatch(/^another program has overwritten the state database; /)
  // When the last connection closes, SQLite normally moves the log into the file, which would mix
  // its pages with those of the backup.
  state.close()
  expect(readFileSync(state.path).equals(readFileSync(backup))).toBe(true)
})

test('the log may be moved into the file and begin anew between two looks', async () => {
  const long = `WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 20000)
    INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) SELECT 'factory', printf('%01000d', i), 'now' FROM n`
  write(state.engine, long)
  write(state.engine, ARM, ['second'])
  // Lets the queued microtask run. 20,000 rows of 1,000 digits are about 5,000 pages of 4,096
  // bytes, far over the 1,000 that start the mover, so 'third' is written while the log is on its
  // way.
  await Promise.resolve()
  write(state.engine, ARM, ['third'])

  for (const region of ['fourth', 'fifth']) {
    tamper(state.path, (database) =>
      database.exec(`PRAGMA wal_checkpoint; ${ARM.replace('?', `'${region}'`)}`),
    )
  }
  write(state.engine, ARM, ['sixth'])
})

test('other connections may write, and a new date is no new content', async () => {
  for (const canvas of ['a', 'b']) {
    write(state.engine, ARM_MANY, [canvas])
    await Promise.resolve()
    tamper(state.path, (database) => database.prepare(ARM_MANY).run(`${canvas}-theirs`))
    write(state.engine, ARM, [canvas])
    await Promise.resolve()
    tamper(state.path, (database) => database.exec('PRAGMA wal_checkpoint'))
    utimesSync(state.path, 1, 1)
    write(state.engine, ARM, [`${canvas}-again`])
  }
})

test('what was written is brought to the disk a second later; a disk that hangs is asked once', async () => {
  const flush = vi.spyOn(DatabaseFile.prototype, 'flush')
  onTestFinished(() => flush.mockRestore())
  const asked = (times: number) => vi.waitFor(() => expect(flush).toHaveBeenCalledTimes(times))
  await asked(1)
  // From here on a flush never settles, so `#flushing` stays set and 'third' can only leave its
  // mark in `#isWritten`.
  flush.mockReturnValue(new Promise(() => {}))
  write(state.engine, ARM, ['second'])
  await asked(2)
  write(state.engine, ARM, ['third'])
  await sleep(1500)
  expect(flush).toHaveBeenCalledTimes(2)
})
