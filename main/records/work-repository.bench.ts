import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { seatOf } from '../../shared/canvas/fixtures.ts'
import { median, timeOf } from '../../test/benchmark.ts'
import type { Benchmark, Measurement } from '../../test/benchmark.ts'
import { foreignKeyViolations, openConnection } from '../state/connection.ts'
import type { StateValue, StateWriter } from '../state/state-engine.ts'
import { makeWorkRepository } from './work-repository.ts'
import { newTask, openWork, sinkOf } from './work.fixture.ts'

// Both sides take turns, each with a batch of commits: single ones cost the file system now more, now less.
const TURNS = 120
/**
 * With 120 turns this makes 3000 commits for each side.
 */
const BATCH = 25

/**
 * Each result holds 30,000 times six characters, so 500 of them come to 90 million characters of
 * text.
 */
const LARGE_RESULTS = 500

function compare(ours: () => void, yardstick: () => void): Measurement {
  const timed = (run: () => void) => {
    const start = performance.now()
    for (let round = 0; round < BATCH; round++) run()
    // Milliseconds for the batch become microseconds for one run: 50 ms for 25 runs are 2000 µs.
    return ((performance.now() - start) / BATCH) * 1000
  }
  // Who comes second finds the disk busy with what the first one wrote.
  const turns = Array.from({ length: TURNS }, (_, turn) =>
    turn % 2 === 0
      ? { ours: timed(ours), yardstick: timed(yardstick) }
      : { yardstick: timed(yardstick), ours: timed(ours) },
  )
  // Drops the first 30 turns as warm-up. The 90 that stay have 45 of each order, so neither side
  // gains from its place.
  const settled = turns.slice(TURNS / 4)
  const base = median(settled.map((turn) => turn.yardstick))
  // The ratio is taken within each turn, so a slow spell of the disk that hits both sides cancels
  // out. With a base of 200 µs and a median ratio of 1.5 this reports 300 µs.
  return {
    ours: base * median(settled.map((turn) => turn.ours / turn.yardstick)),
    yardstick: base,
    unit: 'µs',
  }
}

/** Creates a task at each call. */
function taskCreator({ work, run, basis }: Pick<ReturnType<typeof openWork>, 'work' | 'run' | 'basis'>) {
  // Taken once, so that reading the basis is not part of each timed call.
  const current = basis()
  let created = 0
  return () => {
    run(work.createTask({ sink: sinkOf('queue'), basis: current, task: newTask(`task-${created++}`) }))
  }
}

type Statement = readonly [sql: string, bindings: readonly StateValue[]]

/** What the database is told when tasks are created, one list for each task. */
function recordedInserts(path: string, tasks: number): readonly (readonly Statement[])[] {
  const { state, close, run, basis } = openWork(path)
  const transactions: Statement[][] = []
  const recording = (db: StateWriter): StateWriter => ({
    ...db,
    // Replaces only `run` of the spread writer. Statements that are not inserts are still executed
    // but not kept, so the replay leaves them out.
    run: (sql, bindings) => {
      if (sql.startsWith('INSERT')) transactions.at(-1)!.push([sql, bindings as readonly StateValue[]])
      return db.run(sql, bindings)
    },
  })
  const work = makeWorkRepository({
    ...state,
    transaction: (operation, body) => state.transaction(operation, (db) => body(recording(db))),
  })
  const create = taskCreator({ work, run, basis })
  for (let task = 0; task < tasks; task++) {
    // The list must exist before the task is created, since the recorder adds to the last one.
    transactions.push([])
    create()
  }
  close()
  return transactions
}

async function inTemporaryHome(
  measure: (home: string) => Measurement | Promise<Measurement>,
): Promise<Measurement> {
  const home = mkdtempSync(join(tmpdir(), 'orlend-bench-'))
  try {
    // The `await` matters: without it the directory would be removed while an asynchronous
    // measurement is still using it.
    return await measure(home)
  } finally {
    rmSync(home, { recursive: true })
  }
}

export default [
  {
    name: 'a task commit against its bare rows',
    limit: 2,
    measure: () =>
      inTemporaryHome((home) => {
        // Holds exactly as many lists as `compare` runs the yardstick. One run more would find no
        // next value and throw.
        const inserts = recordedInserts(join(home, 'recorded', 'orlend.db'), TURNS * BATCH).values()
        const ours = openWork(join(home, 'ours', 'orlend.db'))
        const barePath = join(home, 'bare', 'orlend.db')
        // Opened and closed once so that the tables exist before the bare connection inserts into
        // them.
        openWork(barePath).close()
        const bare = openConnection(barePath)
        // SQLite does not keep this setting in the file, so it has to be made on this connection.
        bare.exec('PRAGMA synchronous = NORMAL')
        const prepared = new Map<string, ReturnType<typeof bare.prepare>>()

        const result = compare(taskCreator(ours), () => {
          bare.exec('BEGIN IMMEDIATE')
          for (const [sql, bindings] of inserts.next().value!) {
            // Each SQL text is compiled once and then reused, so the yardstick pays for little
            // more than the rows.
            if (!prepared.has(sql)) prepared.set(sql, bare.prepare(sql))
            prepared.get(sql)!.run(...bindings)
          }
          bare.exec('COMMIT')
        })
        ours.close()
        bare.close()
        return result
      }),
  },
  {
    name: 'the look for missing rows among large results, which agents wait for, against that of the library',
    limit: 0.5,
    notAfterYear: 'a year of small tasks would hide the large results',
    measure: () =>
      inTemporaryHome(async (home) => {
        const path = join(home, 'orlend.db')
        const { work, run, basis, close } = openWork(path)
        const at = { sink: sinkOf('library'), basis: basis(), publishedBy: seatOf('ada') }
        const parts = [{ kind: 'text', text: 'found '.repeat(30_000) }] as const
        for (let result = 0; result < LARGE_RESULTS; result++) {
          run(work.publishArtifact({ ...at, artifact: { artifactId: `result-${result}`, parts } }))
        }
        close()
        // `using` closes the connection when this callback ends, which is before the directory is
        // removed.
        using database = openConnection(path, { readOnly: true })
        return {
          ours: await timeOf(() => foreignKeyViolations(database), 5),
          yardstick: await timeOf(() => database.prepare('PRAGMA foreign_key_check').all(), 5),
          unit: 'ms',
        }
      }),
  },
] satisfies readonly Benchmark[]
