/*
 * Measures what the state engine costs on top of bare node:sqlite. Each benchmark hands the same
 * work in two forms to compare, which times them in turns on separate files and reports
 * microseconds per call. The ratio is taken turn by turn, so that a slow moment of the machine
 * weighs on both sides.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { Effect } from 'effect'
import { median } from '../../test/benchmark.ts'
import type { Benchmark, Measurement } from '../../test/benchmark.ts'
import { givePast } from '../../test/harness/past.ts'
import { openConnection } from './connection.ts'
import { openStateEngine } from './state-engine.ts'

/**
 * Each turn starts again at round 0, so from the second turn on the keys exist and the statement
 * updates rows instead of adding them.
 */
const UPSERT = `INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) VALUES (?, ?, ?)
  ON CONFLICT DO UPDATE SET armed_at = excluded.armed_at`
const SELECT = 'SELECT armed_at FROM kernel_armed_regions WHERE canvas_name = ? AND region_id = ?'
const TURNS = 1000

const now = () => new Date().toISOString()
/**
 * Keeps the keys to a hundred: round 107 gives region-7 again.
 */
const region = (round: number) => ['factory', `region-${round % 100}`]

/**
 * Both sides take turns, on two files with the same schema and pragmas. A turn is a batch of calls: single writes
 * cost the file system now more, now less, and only their sum holds still.
 */
async function compare(
  batch: number,
  ours: (state: ReturnType<typeof open>['state'], round: number) => void,
  bare: (database: ReturnType<typeof openConnection>) => (round: number) => void,
): Promise<Measurement> {
  const { state, bareFile, close } = open()
  // Statements are prepared here, outside the timed rounds, as the engine also keeps its prepared
  // ones.
  const bareRound = bare(bareFile)
  const timed = (run: (round: number) => void) => {
    const start = performance.now()
    for (let round = 0; round < batch; round++) run(round)
    // A batch of 50 that takes 2 ms gives 0.04 ms per call, which is 40 µs.
    return ((performance.now() - start) / batch) * 1000
  }
  const turns: { readonly ours: number; readonly bare: number }[] = []
  for (let turn = 0; turn < TURNS; turn++) {
    turns.push({ ours: timed((round) => ours(state, round)), bare: timed(bareRound) })
    // Threads get to tell what they have done, as in the application.
    await setImmediate()
  }
  // Drops the first 250 of 1000 turns, in which code and caches are still warming up.
  turns.splice(0, TURNS / 4)
  close()
  const yardstick = median(turns.map((turn) => turn.bare))
  // The median ratio is scaled back to a time: with a yardstick of 20 µs and a median ratio of
  // 1.2, ours is 24 µs. Dividing the two medians directly would lose the pairing of the turns.
  return { ours: yardstick * median(turns.map((turn) => turn.ours / turn.bare)), yardstick, unit: 'µs' }
}

function open() {
  const home = mkdtempSync(join(tmpdir(), 'orlend-bench-'))
  const path = join(home, 'ours', 'orlend.db')
  const barePath = join(home, 'bare', 'orlend.db')
  for (const database of [path, barePath]) givePast(database)
  const state = Effect.runSync(openStateEngine(path))
  // Opened through the engine once, only to give the file its schema, and closed again before the
  // bare connection takes over.
  Effect.runSync(openStateEngine(barePath)).close()
  const bareFile = openConnection(barePath)
  // The engine runs with this setting too. A different one would compare the cost of syncing and
  // not that of the engine.
  bareFile.exec('PRAGMA synchronous = NORMAL')
  return {
    state: state.engine,
    bareFile,
    // Both connections are closed before their directory goes.
    close: () => {
      state.close()
      bareFile.close()
      rmSync(home, { recursive: true })
    },
  }
}

export default [
  {
    name: 'a small write transaction',
    limit: 1.5,
    measure: () =>
      compare(
        50,
        (state, round) =>
          Effect.runSync(state.transaction('arm', (db) => db.run(UPSERT, [...region(round), now()]))),
        (database) => {
          // The bare side begins immediately as well, so both take the write lock at the same
          // point.
          const upsert = database.prepare(UPSERT)
          return (round) => {
            database.exec('BEGIN IMMEDIATE')
            upsert.run(...region(round), now())
            database.exec('COMMIT')
          }
        },
      ),
  },
  {
    name: 'ten cached statements in one read',
    limit: 1.3,
    // One call here means ten lookups. The engine finds its statement by the SQL text each time,
    // which is part of what is measured.
    measure: () =>
      compare(
        50,
        (state, round) =>
          Effect.runSync(
            state.read('armed', (db) => {
              for (let row = 0; row < 10; row++) db.get(SELECT, region(round + row))
            }),
          ),
        (database) => {
          const select = database.prepare(SELECT)
          return (round) => {
            for (let row = 0; row < 10; row++) select.get(...region(round + row))
          }
        },
      ),
  },
] satisfies readonly Benchmark[]
