/*
 * Runs the daily backups on temporary databases and checks what is made, kept, removed and told.
 * Time is moved in three ways: by dating files back, by passing another now to backUpOnceADay, and
 * by fake timers for the looks that startDailyBackups plans. The last failure is held by the
 * module and outlives a test, so a test that causes one ends with a backup that succeeds.
 */
import { mkdirSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { Effect } from 'effect'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { backUpOnceADay, checkBackups, missingBackup, startDailyBackups } from './daily-backups.ts'
import { failure, openTemporaryState, spoilPage, tamper, write } from './home.fixture.ts'
import { listStateBackups } from './recovery.ts'
import type { StateEngineShape } from './state-engine.ts'

const HOUR = 3_600_000

function openState() {
  const state = openTemporaryState()
  const directory = join(dirname(state.path), 'backups')
  return { ...state, directory, backups: () => readdirSync(directory) }
}

const datedBack = (directory: string, name: string, hours: number) => {
  const then = new Date(Date.now() - hours * HOUR)
  utimesSync(join(directory, name), then, then)
}

test('one a day, of which the newest seven stay, and all of another schema', async () => {
  const { engine, path, directory, backups } = openState()
  expect(checkBackups(path)).toMatchObject({ status: 'ok', detail: 'none yet' })
  const made: string[] = []
  for (let day = 0; day < 9; day++) {
    await backUpOnceADay(engine)
    await backUpOnceADay(engine)
    const [name, ...more] = backups().filter((one) => !made.includes(one))
    expect(more).toEqual([])
    made.push(name!)
    // A different schema hash makes it count as one of another schema, which the limit of seven
    // leaves alone.
    if (day === 0) {
      const older = `UPDATE state_schema_identity SET source_schema_sha256 = '${'0'.repeat(64)}'`
      tamper(join(directory, name!), (database) => database.exec(older))
    }
    // With three made they become 75, 50 and 25 hours old: the newest is past the 20 hours, so the
    // next round makes another.
    made.forEach((one, index) => {
      if (backups().includes(one)) datedBack(directory, one, 25 * (made.length - index))
    })
  }
  // Of nine, the first stays for its schema and the second is the only one pushed out by the last
  // seven.
  expect(new Set(backups())).toEqual(new Set([made[0], ...made.slice(2)]))
  expect(checkBackups(path)).toMatchObject({ status: 'ok', detail: expect.stringContaining('newest 20') })
})

test('many of one day push out none of another day, before there has to be room for the next', async () => {
  const { engine, backups } = openState()
  const makeAt = async (daysAgo: number, minute: number) => {
    const { path } = await Effect.runPromise(engine.backup())
    const then = new Date()
    then.setDate(then.getDate() - daysAgo)
    then.setHours(12, minute)
    utimesSync(path, then, then)
    return basename(path)
  }
  for (let update = 0; update < 3; update++) await makeAt(3, update)
  const week: string[] = []
  // These are of 12:30, so on day 3 this one is newer than the three made before, and stays for
  // that day.
  for (let day = 8; day > 1; day--) week.push(await makeAt(day, 30))
  // Taken before the spy replaces it, or the mock would call itself.
  const { backup } = engine
  const made = vi.spyOn(engine, 'backup').mockImplementation(() => {
    expect(new Set(backups())).toEqual(new Set(week))
    return backup()
  })
  await backUpOnceADay(engine)
  expect(made).toHaveBeenCalledOnce()
  expect(backups()).toEqual(expect.arrayContaining(week.slice(1)))
  expect(backups()).toHaveLength(7)
})

test('backups of a clock that was ahead for a week push out none that comes later', async () => {
  const { engine, directory, backups } = openState()
  for (let day = 0; day < 7; day++) await Effect.runPromise(engine.backup())
  const ahead = backups()
  ahead.forEach((name, day) => datedBack(directory, name, -24 * (365 + day)))
  // Distance counts in both directions, so backups a year ahead are not taken for today's.
  await backUpOnceADay(engine)
  expect(backups()).toHaveLength(7)
  expect(backups().filter((name) => !ahead.includes(name))).toHaveLength(1)
})

test('half a backup of a run that was killed spoils the list of the others no more', async () => {
  const { engine, path, directory } = openState()
  await Effect.runPromise(engine.backup())
  const half = join(directory, 'orlend-backup-6f9619ff-8b86-4011-b42d-00c04fc964ff.db.pending')
  writeFileSync(half, 'half')
  // The half file is cleared within this call, before any timer fires, so the list can be read at
  // once.
  startDailyBackups(engine)
  expect(await Effect.runPromise(listStateBackups(path))).toHaveLength(1)
})

test('no backup is begun once the application ends', async () => {
  vi.useFakeTimers()
  try {
    const { engine } = openState()
    const asked = vi.spyOn(engine, 'backup')
    startDailyBackups(engine)()
    await vi.advanceTimersByTimeAsync(HOUR)
    expect(asked).not.toHaveBeenCalled()
  } finally {
    vi.useRealTimers()
  }
})

test('no other backup is made beside the one that a failed start has named', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { path, close } = openTemporaryState()
  close()
  // The head names a generation that is not there, and with foreign keys off SQLite lets it in.
  tamper(path, (db) => db.exec(`PRAGMA foreign_keys = OFF; INSERT INTO canvas_head VALUES (1, '7')`))
  const { engine } = openTemporaryState(path)
  const asked = vi.spyOn(engine, 'backup')
  onTestFinished(startDailyBackups(engine))
  // At 20 seconds the first look waits for engine.checked, and its failure stops both timers.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await failure(engine.checked)).toBe(`state database is damaged: ${path}`)
  await vi.advanceTimersByTimeAsync(HOUR)
  // One job after the other: by now it would have been asked for.
  for (let job = 0; job < 2; job++) expect(await Effect.runPromise(listStateBackups(path))).toEqual([])
  expect(asked).not.toHaveBeenCalled()
})

test('a failure is told, and tried again an hour later', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { engine, path, directory, backups } = openState()
  writeFileSync(directory, 'no folder')
  startDailyBackups(engine)()
  await backUpOnceADay(engine)
  expect(checkBackups(path)).toMatchObject({
    status: 'error',
    detail: expect.stringContaining('not a real directory'),
  })
  rmSync(directory)
  mkdirSync(directory, { mode: 0o700 })
  // Half an hour after the failure is too early, though the folder is back.
  await backUpOnceADay(engine, Date.now() + HOUR / 2)
  expect(backups()).toEqual([])
  // Also by a clock that was set back meanwhile.
  await backUpOnceADay(engine, Date.now() - 24 * HOUR)
  expect(backups()).toHaveLength(1)
  expect(checkBackups(path)).toMatchObject({ status: 'ok' })
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
})

describe('damage', () => {
  // The named index has to be used: by another way SQLite could answer without touching the
  // damaged page.
  const DUE = 'SELECT timer_key FROM scheduler_interval_state INDEXED BY scheduler_interval_due'

  function openDamaged() {
    vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval'] })
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    const { path, engine, close } = openTemporaryState()
    write(
      engine,
      `INSERT INTO scheduler_interval_state
      VALUES ('home', 'timer', 'schedule', 1, 'coalesce-latest', 1, '1', NULL, 'now')`,
    )
    close()
    // Only the index is hit. The rows stay readable, so a backup can still save them.
    spoilPage(path, 'scheduler_interval_due', 'leaf')
    const state = openTemporaryState(path)
    const stop = startDailyBackups(state.engine)
    onTestFinished(() => {
      stop()
      log.mockRestore()
      vi.useRealTimers()
    })
    return { ...state, log, backups: () => readdirSync(join(dirname(path), 'backups')) }
  }

  // The three reads fail together, but after the first report the listener ignores others for an
  // hour. The second way goes through the first look, whose isWhole job finds the damage.
  test.for<[string, (engine: StateEngineShape) => unknown]>([
    [
      'that a reader comes upon',
      (engine) => Promise.all([1, 2, 3].map(() => failure(engine.read('due', (db) => db.all(DUE))))),
    ],
    ['that nobody has come upon in this run', () => vi.advanceTimersByTimeAsync(20_000)],
  ])('%s is told at once, with the one backup that was made of all that is there', async ([, find]) => {
    const { path, engine, backups, log } = openDamaged()
    await find(engine)
    await vi.waitFor(
      () => expect(missingBackup()?.remedy?.known).toMatch(/^All that was in it on .* is saved$/),
      20_000,
    )
    const [name, ...more] = backups()
    expect(more).toEqual([])
    expect(missingBackup()!.remedy!.todo).toContain(join(dirname(path), 'backups', name!))
    expect(log).toHaveBeenCalledOnce()
    // Whatever is saved later is in the next one.
    await backUpOnceADay(engine, Date.now() + HOUR)
    // The operator may be about to copy the first one.
    expect(backups()).toHaveLength(2)
    expect(backups()).toContain(name)
    // The cleanup before this third backup keeps only the newer of the two, and the new one joins
    // it.
    await backUpOnceADay(engine, Date.now() + 2 * HOUR)
    expect(backups()).toHaveLength(2)
    expect(backups()).not.toContain(name)
    // A healthy database gives a backup that is no rescue, which clears the failure. Three hours
    // on, the hour of waiting since the last one is over.
    await backUpOnceADay(openTemporaryState().engine, Date.now() + 3 * HOUR)
    expect(missingBackup()).toBeUndefined()
  })
})
