/*
 * Measures what taking in a report costs beyond the bare SQLite writes it causes. One station
 * fills its log with finished tasks, and the log is cut into reports of equal size. In each turn a
 * recording station takes the report first and notes the statements it runs. Then the center takes
 * the same report and a plain connection replays the noted statements, both on the clock. The
 * recorder has to go first, because the plain connection has nothing to replay until then.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { seatOf } from '../../shared/canvas/fixtures.ts'
import { median } from '../../test/benchmark.ts'
import type { Benchmark, Measurement } from '../../test/benchmark.ts'
import { openConnection } from '../state/connection.ts'
import type { StateValue } from '../state/state-engine.ts'
import type { WorkRecord } from './records.ts'
import { accept, openStations } from './replication.fixture.ts'
import type { Station } from './replication.fixture.ts'
import { makeWorkRepository } from './work-repository.ts'
import { CENTER, newTask, openWork, REMOTE, sinkOf } from './work.fixture.ts'

const REPORTS = 60
const RECORDS = 256

/** Each task is made, claimed, talked about and completed. */
function reportsOfBusyDays({ work, run, basis: currentBasis }: Station): readonly (readonly WorkRecord[])[] {
  const [sink, actor, basis] = [sinkOf('queue'), seatOf('coder'), currentBasis()]
  // 60 reports of 256 records are 15360 records, which at four records a task makes 3840 tasks.
  // The divisor has to follow the number of steps below.
  for (let task = 0; task < (REPORTS * RECORDS) / 4; task++) {
    const taskId = `task-${task}`
    const note = (text: string) => {
      const parts = [{ kind: 'text', text }] as const
      return { messageId: `${taskId}-${text}`, role: 'agent', parts, taskId } as const
    }
    const destination = { kind: 'task', itemId: taskId } as const
    run(work.createTask({ sink, basis, task: newTask(taskId) }))
    run(work.claimLocalTask({ sink, basis, taskId, actor }))
    run(work.appendMessage({ sink, basis, message: note('half'), sentBy: actor, destination }))
    run(work.transitionTask({ sink, basis, taskId, state: 'completed', message: note('done') }))
  }
  const route = { eventHome: REMOTE, entityHome: REMOTE }
  // Report 0 reads after 0 and gets 1 to 256, report 1 reads after 256 and gets 257 to 512, so no
  // gap opens between them.
  return Array.from({ length: REPORTS }, (_, report) =>
    run(work.recordsAfter({ route, after: String(report * RECORDS), limit: RECORDS })),
  )
}

type Statement = readonly [sql: string, bindings: readonly StateValue[]]

/** The same service, which also tells what it writes. */
function recordWrites(station: Station): { readonly station: Station; readonly writes: Statement[] } {
  const writes: Statement[] = []
  const work = makeWorkRepository({
    ...station.state,
    transaction: (operation, body) =>
      station.state.transaction(operation, (db) =>
        body({
          ...db,
          run: (sql, bindings) => {
            writes.push([sql, bindings as readonly StateValue[]])
            return db.run(sql, bindings)
          },
        }),
      ),
  })
  return { station: { ...station, work }, writes }
}

function measure(home: string): Measurement {
  const { center, remote } = openStations(home)
  const reports = reportsOfBusyDays(remote)
  remote.close()
  const recorded = { ...openWork(join(home, 'recorded', 'orlend.db')), id: CENTER, peer: REMOTE }
  const { station: recorder, writes } = recordWrites(recorded)
  // Opened and closed once so that the file has its tables before the bare connection writes to
  // them.
  openWork(join(home, 'bare', 'orlend.db')).close()
  const bare = openConnection(join(home, 'bare', 'orlend.db'))
  // SQLite keeps this setting per connection, so it has to be made here again.
  bare.exec('PRAGMA synchronous = NORMAL')
  const prepared = new Map<string, ReturnType<typeof bare.prepare>>()

  const timed = (run: () => unknown) => {
    const start = performance.now()
    run()
    return performance.now() - start
  }
  const turns = reports.map((records) => {
    const batch = { records, acknowledge: [], hasMore: false }
    // Emptied in place, since the recorder goes on pushing to this same array.
    writes.length = 0
    recorder.run(accept(recorder, batch))
    const report = accept(center, batch)
    const ours = timed(() => center.run(report))
    const yardstick = timed(() => {
      bare.exec('BEGIN IMMEDIATE')
      for (const [sql, bindings] of writes) {
        // Statements stay prepared across turns, so the cost of preparing falls mostly on early
        // turns.
        if (!prepared.has(sql)) prepared.set(sql, bare.prepare(sql))
        prepared.get(sql)!.run(...bindings)
      }
      bare.exec('COMMIT')
    })
    return { ours, yardstick }
  })
  for (const side of [center, recorder, bare]) side.close()
  // Drops the first 15 of the 60 turns as warm-up.
  const settled = turns.slice(REPORTS / 4)
  // Both sides of a turn run back to back, so their ratio suffers less from a slow moment than the
  // times do. With a median yardstick of 4 ms and a median ratio of 1.5, ours is 6 ms.
  const yardstick = median(settled.map((turn) => turn.yardstick))
  return {
    ours: yardstick * median(settled.map((turn) => turn.ours / turn.yardstick)),
    yardstick,
    unit: 'ms',
  }
}

export default [
  {
    name: 'a report of 256 records against its bare rows',
    limit: 2,
    measure: async () => {
      const home = mkdtempSync(join(tmpdir(), 'orlend-bench-'))
      try {
        return measure(home)
      } finally {
        rmSync(home, { recursive: true })
      }
    },
  },
] satisfies readonly Benchmark[]
