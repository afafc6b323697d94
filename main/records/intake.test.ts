/*
 * Checks that a report changes the center completely or not at all. Two stations and their
 * databases are shared by the whole file: the remote makes three tasks, and its report is altered
 * in one way per case. The refused cases and the killed process must leave the center as it was,
 * because the last test counts on the three records still being new there. Comparing full table
 * contents before and after is what shows that nothing stayed behind.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterAll, describe, expect, it } from 'vitest'
import { makeItemRef } from '../../shared/work/refs.ts'
import type { IncomingReport } from './intake.ts'
import { recordId } from './record-ids.ts'
import type { RouteCursor } from './record-ids.ts'
import type { WorkFact, WorkRecord } from './records.ts'
import { accept, forged, openStations, reportOf } from './replication.fixture.ts'
import type { Station } from './replication.fixture.ts'
import { CENTER, newTask, REMOTE, sinkOf } from './work.fixture.ts'

const home = mkdtempSync(join(tmpdir(), 'orlend-intake-'))
const { center, remote } = openStations(home)
afterAll(() => {
  center.close()
  remote.close()
  rmSync(home, { recursive: true })
})

const [queue, studioQueue] = [sinkOf('queue'), sinkOf('studio-queue')]

/** Every row that a report could change. */
const everything = ({ run, state }: Station) =>
  run(
    state.read('tables', (db) =>
      db.all<{ name: string }>(SELECT_TABLES).map(({ name }) => db.all(`SELECT * FROM ${name}`)),
    ),
  )
/**
 * In GLOB the underscore stands for itself, while LIKE would let it match any character.
 */
const SELECT_TABLES = `SELECT name FROM sqlite_schema
  WHERE type = 'table' AND (name GLOB 'work_*' OR name GLOB 'station_*_cursors')`

/**
 * Sinks that the center announced. The listener keeps hold of this array, so tests empty it by its
 * length and do not replace it.
 */
const heard: string[] = []
center.work.subscribeChanges((canvas, node) => heard.push(`${canvas}/${node}`))

/** Gives the refusal of the report, which must have left no trace. */
function refusalOf(
  station: Station,
  records: readonly unknown[],
  acknowledge: readonly RouteCursor[] = [],
  changes?: Partial<IncomingReport>,
) {
  const before = everything(station)
  heard.length = 0
  const batch = { records: records as readonly WorkRecord[], acknowledge, hasMore: false }
  // The flip turns the refusal into the result, so a report that is wrongly accepted fails the
  // test here.
  const refusal = station.run(Effect.flip(accept(station, batch, changes)))
  expect(everything(station)).toEqual(before)
  expect(heard).toEqual([])
  return refusal
}

describe('a report is stored whole or not at all', () => {
  for (const id of ['one', 'two', 'three']) {
    // Runs while the tests are collected, so the table of cases below can already use the records.
    // They get the sequences 1, 2 and 3 on the remote's own route.
    remote.run(remote.work.createTask({ sink: studioQueue, basis: remote.basis(), task: newTask(id) }))
  }
  const { records } = reportOf(remote)
  // A case may forge a second record with the sequence of the first. Sorting keeps the two in
  // their given order, so the genuine one is stored first and the forged one then meets its hash.
  const [one, two, three] = records as [WorkFact, WorkFact, WorkFact]
  const cursor = (eventHome: string, through: string) => ({ eventHome, entityHome: eventHome, through })

  it.each<
    [
      reason: string,
      message: string,
      sequence: string | undefined,
      records: readonly unknown[],
      acknowledge?: readonly RouteCursor[],
      changes?: Partial<IncomingReport>,
    ]
  >([
    [
      'integrity',
      'work record semantic content hash does not match',
      '2',
      [one, JSON.parse(JSON.stringify(two).replace('Do two', 'Do twp')), three],
    ],
    [
      'integrity',
      'report contains a malformed Work record',
      undefined,
      [one, two, { ...three, urgent: true }],
    ],
    ['sequence-gap', 'expected route sequence 2, received 3', '3', [one, three]],
    [
      'identity-conflict',
      'record identity was reused with different content',
      '1',
      [one, two, forged(one, { item: makeItemRef('task', 'one', queue) })],
    ],
    [
      'direction-mismatch',
      'record eventHome does not match the admitted sender',
      '1',
      [one, forged(one, { id: recordId(CENTER, CENTER, '1') })],
    ],
    [
      'causal-conflict',
      'fact admission denied (capability-denied): no edge',
      '3',
      records,
      [],
      {
        // Denies only the third fact. The first two are already written inside the transaction by
        // then, so this case needs the rollback.
        authorizeFact: ({ id }) =>
          id.seq === '3'
            ? { _tag: 'rejected', reason: 'capability-denied', message: 'no edge' }
            : { _tag: 'admitted' },
      },
    ],
    [
      'response-capacity',
      'too much',
      undefined,
      records,
      [],
      { admitResponse: () => ({ _tag: 'rejected', message: 'too much' }) },
    ],
    [
      'direction-mismatch',
      'peer acknowledgement eventHome does not match the local emitter',
      '1',
      records,
      [cursor(REMOTE, '1')],
    ],
    [
      'cursor-regression',
      'peer acknowledged center/center/9, but that exact route event was not emitted',
      '9',
      records,
      [cursor(CENTER, '9')],
    ],
    [
      'integrity',
      'acknowledgement batch exceeds 256',
      undefined,
      records,
      Array.from({ length: 257 }, () => cursor(CENTER, '1')),
    ],
  ])('%s: %s', (reason, message, sequence, given, acknowledge, changes) => {
    const refusal = refusalOf(center, given, acknowledge, changes)
    expect(refusal).toMatchObject({
      _tag: 'WorkReplicationError',
      reason,
      message,
      senderInstallationId: REMOTE,
    })
    // A refusal that concerns no single record, such as one for a malformed record or a full
    // response, carries no sequence.
    expect('sequence' in refusal ? refusal.sequence : undefined).toBe(sequence)
  })

  it('also when the application is killed in the middle', () => {
    const before = everything(center)
    const file = join(home, 'report.json')
    writeFileSync(file, JSON.stringify(reportOf(remote)))
    const program = join(import.meta.dirname, 'killed-intake.fixture.ts')
    // The child is a process of its own, so the report reaches it through a file. The call waits
    // until the child has ended.
    const { signal } = spawnSync(process.execPath, [program, home, file], { stdio: 'inherit' })
    // Without this check, a child that failed before it wrote anything would pass as well.
    expect(signal).toBe('SIGKILL')
    expect(everything(center)).toEqual(before)
  })

  it('and then it is taken in, in any order and any number of times', () => {
    heard.length = 0
    // Sorted, these are 1, 2, 2 and 3. The second 2 finds the first one stored in the same
    // transaction, which gives three accepted and one idempotent.
    const batch = { records: [three, two, one, two], acknowledge: [], hasMore: false }
    // A fixed time keeps the time columns equal, so that the second take can be compared with the
    // first row by row.
    const take = () => center.run(accept(center, batch, { receivedAt: 'today' }))
    const acknowledge = [cursor(REMOTE, '3')]
    expect(take()).toEqual({ accepted: 3, idempotent: 1, rejected: 0, acknowledge, emitted: [] })
    // Three tasks changed, but they share one sink, which is announced once.
    expect(heard).toEqual(['factory/studio-queue'])
    const stored = everything(center)
    expect(take()).toMatchObject({ accepted: 0, idempotent: 4, acknowledge })
    expect(everything(center)).toEqual(stored)
  })
})
