/*
 * Pins down how large a report batch may be and which routes it may carry. Small builders make
 * commands and dispositions, and both tables feed them to a decision function and compare the
 * resulting text with the expected message. Nothing is stored or sent: the decisions work on plain
 * values.
 */
import { describe, expect, it } from 'vitest'
import { seatOf, task } from '../../shared/canvas/fixtures.ts'
import { decideReportDirection, reportDirectionMessage } from './report-direction.ts'
import { decideReportBatchAdmission, reportBatchAdmissionMessage } from './report-limits.ts'
import { recordId } from './record-ids.ts'
import type { RouteCursor } from './record-ids.ts'
import { recordWithHash, WORK_PROTOCOL } from './records.ts'
import type { WorkCommand, WorkDisposition, WorkRecord } from './records.ts'

const sink = { canvasName: 'factory', nodeId: 'tasks' }
const item = { kind: 'task', itemId: 'paint', sink } as const

/**
 * The defaults give a command on the route center/remote. The direction cases pass other homes to
 * put just the route wrong.
 */
const create = (from = 'center', to = 'remote') =>
  recordWithHash<WorkCommand>(
    {
      protocol: WORK_PROTOCOL,
      id: recordId(from, to, '1'),
      recordType: 'command',
      item,
      operation: 'task.create',
      predecessor: null,
      body: { operation: 'task.create', task: task('paint', 'submitted') },
    },
    'now',
  )

const claim = recordWithHash<WorkCommand>(
  {
    protocol: WORK_PROTOCOL,
    id: recordId('center', 'remote', '1'),
    recordType: 'command',
    item,
    operation: 'task.claim',
    predecessor: null,
    body: {
      operation: 'task.claim',
      sourceQueueHome: 'center',
      sourcePredecessor: null,
      sourceTask: task('paint', 'submitted'),
      sink,
      actor: seatOf('coder'),
      targetHome: 'remote',
    },
  },
  'now',
)

/**
 * One home fills both ends of the route, as a disposition belongs to the installation that
 * decided.
 */
const rejected = (home: string) =>
  recordWithHash<WorkDisposition>(
    {
      protocol: WORK_PROTOCOL,
      id: recordId(home, home, '1'),
      recordType: 'disposition',
      item,
      operation: 'task.create',
      body: {
        status: 'rejected',
        command: recordId('center', home, '1'),
        commandSha256: '0'.repeat(64),
        reason: 'missing-entity',
        message: 'gone',
      },
    },
    'now',
  )

/**
 * Repeats one and the same value, so the records share an id. Admission counts records and does
 * not compare their identities.
 */
const times = <T>(count: number, value: T): readonly T[] => Array.from({ length: count }, () => value)
const cursor: RouteCursor = { eventHome: 'remote', entityHome: 'remote', through: '9' }

describe('a report batch', () => {
  const admission = (records: readonly WorkRecord[], acknowledge: readonly RouteCursor[] = []) =>
    decideReportBatchAdmission({ records, acknowledge, hasMore: false })

  it('may be full in every respect', () => {
    // 64 claims and 64 creations make 128 commands, and 128 dispositions bring the batch to 256
    // records. Each count is exactly at its limit, which still passes.
    const records = [...times(64, claim), ...times(64, create()), ...times(128, rejected('center'))]
    expect(admission(records, times(256, cursor))).toMatchObject({
      _tag: 'admitted',
      commands: 128,
      firstDeliveryClaims: 64,
    })
  })

  // Each 'é' is one character but two bytes in UTF-8. 42 such records hold 8,400,000 bytes of it,
  // above 8,388,608, while a count of characters would stay near half of that.
  const long = { ...create(), originAt: 'é'.repeat(100_000) }

  // Several rows break more than one limit and so fix the order of the checks: 257 claims with 257
  // cursors are reported as too many records, 129 claims as too many commands. The 45 added bytes
  // are the JSON around the records array: 11 before it and 34 after it.
  it.each<[message: string, records: readonly WorkRecord[], acknowledge?: readonly RouteCursor[]]>([
    ['Report batch has 257 records; maximum is 256', times(257, claim), times(257, cursor)],
    ['Report batch has 257 acknowledgements; maximum is 256', times(129, claim), times(257, cursor)],
    [
      'Report batch has 129 commands; maximum is 128 so every mandatory fact and disposition fits its response',
      times(129, claim),
    ],
    ['Report batch has 65 task.claim commands; maximum is 64', times(65, claim)],
    [
      `Report batch is ${Buffer.byteLength(JSON.stringify(times(42, long))) + 45} encoded bytes; maximum is 8388608`,
      times(42, long),
    ],
  ])('is refused: %s', (message, records, acknowledge) => {
    const decision = admission(records, acknowledge)
    expect(decision._tag === 'admitted' ? '' : reportBatchAdmissionMessage(decision)).toBe(message)
  })
})

// Rows leave out what they do not test: no cursors and the target 'remote' are the defaults. The
// last row puts a good cursor ahead of the bad one, so looking at the first alone would not be
// enough.
it.each<
  [direction: string, records: readonly WorkRecord[], acknowledge?: readonly RouteCursor[], to?: string]
>([
  ['valid', [create(), rejected('center')], [cursor]],
  ['Report sender and target installations must differ', [], [], 'center'],
  ['Every report record eventHome must equal senderInstallationId', [create(), rejected('remote')]],
  ['Report record entityHome must equal remote', [create('center', 'other')]],
  [
    'Every report acknowledgement eventHome must equal targetInstallationId',
    [],
    [cursor, { ...cursor, eventHome: 'center' }],
  ],
])('the direction of a report: %s', (direction, records, acknowledge = [], to = 'remote') => {
  const decision = decideReportDirection({
    senderInstallationId: 'center',
    targetInstallationId: to,
    batch: { records, acknowledge, hasMore: false },
  })
  expect(decision._tag === 'valid' ? 'valid' : reportDirectionMessage(decision)).toBe(direction)
})
