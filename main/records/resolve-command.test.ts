/*
 * Sends one command per case to a station that has to refuse it, and checks the reason and the
 * text of the answer. The setup fills two stations with tasks, a request, an artifact, a delivery
 * and a reserved claim, and the cases lean on those items and on the order in which they were
 * made. The commands go through the same accept step as a received report, so the refusal is seen
 * as the disposition that the station emits.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { seatOf } from '../../shared/canvas/fixtures.ts'
import { makeItemRef } from '../../shared/work/refs.ts'
import type { Message, WorkItemRef } from '../../shared/work/types.ts'
import type { WorkAction } from './record-bodies.ts'
import { accept, openStations } from './replication.fixture.ts'
import type { Station } from './replication.fixture.ts'
import { recordId } from './record-ids.ts'
import type { WorkRecordId } from './record-ids.ts'
import { recordWithHash, WORK_PROTOCOL } from './records.ts'
import type { WorkCommand } from './records.ts'
import { CENTER, newTask, REMOTE, sinkOf } from './work.fixture.ts'

const home = mkdtempSync(join(tmpdir(), 'orlend-commands-'))
const { center, remote } = openStations(home)
const [queue, inbox, desk, library] = [sinkOf('queue'), sinkOf('inbox'), sinkOf('desk'), sinkOf('library')]
const [ada, bob] = [seatOf('ada'), seatOf('bob')]

// The order of the calls on the remote numbers its facts, and the cases name them as predecessors:
// 1 to 3 create "new", "busy" and "done", 4 claims "busy", 5 cancels "done", 6 raises "ask" and 7
// resolves it. A call put in between would shift these numbers.
beforeAll(() => {
  const at = { sink: queue, basis: remote.basis() }
  const { work, run } = remote
  for (const id of ['new', 'busy', 'done']) run(work.createTask({ ...at, task: newTask(id) }))
  run(work.claimLocalTask({ ...at, taskId: 'busy', actor: ada }))
  run(work.transitionTask({ ...at, taskId: 'done', state: 'canceled' }))
  const request = { ...newTask('ask'), state: 'input-required', claimedBy: ada.seatId } as const
  // The later sink replaces the queue that comes with the spread, so the order of the properties
  // matters.
  run(work.createRequest({ ...at, sink: inbox, request, raisedBy: ada }))
  run(work.resolveRequest({ ...at, sink: inbox, requestId: 'ask', response: '', disposition: 'completed' }))
  run(
    work.publishArtifact({
      ...at,
      sink: library,
      artifact: { artifactId: 'plan', parts: [] },
      publishedBy: ada,
    }),
  )
  run(work.acceptDelivery({ ...at, receipt: receipt('busy') }))
  // The center offers this task to the remote and gets no answer here, so the claim stays pending
  // and the last case finds the task reserved.
  run(center.work.createTask({ ...at, basis: center.basis(), task: newTask('offered') }))
  run(
    center.work.reserveRemoteTaskClaim({
      sink: queue,
      taskId: 'offered',
      actor: bob,
      targetInstallationId: REMOTE,
    }),
  )
})

// Both stations are closed before the directory they were opened on is deleted.
afterAll(() => {
  center.close()
  remote.close()
  rmSync(home, { recursive: true })
})

/**
 * The delivered item takes the given sink while the command in the table keeps the queue. Passing
 * the desk is therefore enough to make the two differ.
 */
const receipt = (deliveryId: string, sink = queue) => ({
  deliveryId,
  deliveredItem: makeItemRef('task', 'busy', sink),
  actor: ada,
  acceptedAt: 'today',
})
const message = (messageId: string, taskId?: string): Message => ({
  messageId,
  role: 'user',
  parts: [],
  taskId,
})
const item = (kind: WorkItemRef['kind'], id: string, sink = queue) => makeItemRef(kind, id, sink)
/**
 * Facts about items that the remote owns have the remote at both ends of their route.
 */
const fact = (seq: string) => recordId(REMOTE, REMOTE, seq)

const describeTask = (taskId: string): WorkAction => ({
  operation: 'task.describe',
  taskId,
  message: message('m'),
})
const start = (taskId: string): WorkAction => ({ operation: 'task.transition', taskId, state: 'working' })
/**
 * The defaults agree with a command that travels from center to remote. Changing only the source
 * queue home makes the homes incoherent.
 */
const claim = (taskId: string, actor = bob, sourceQueueHome = CENTER): WorkAction => ({
  operation: 'task.claim',
  sourceQueueHome,
  sourcePredecessor: null,
  sourceTask: newTask(taskId),
  sink: queue,
  actor,
  targetHome: REMOTE,
})
/**
 * Without a task id the message goes to a mailbox, which the remote does not own.
 */
const append = (messageId: string, taskId?: string): WorkAction => ({
  operation: 'message.append',
  message: message(messageId, taskId),
  sentBy: bob,
  destination: taskId === undefined ? { kind: 'mailbox' } : { kind: 'task', itemId: taskId },
})
/**
 * Spreading an undefined task id adds nothing, so an artifact without a task has no task key at
 * all.
 */
const publish = (artifactId: string, taskId?: string): WorkAction => ({
  operation: 'artifact.publish',
  artifact: { artifactId, parts: [], ...(taskId && { task: { kind: 'task', itemId: taskId, sink: queue } }) },
  publishedBy: bob,
})
/**
 * The setup has already completed this request, so resolving it again is no legal change of state,
 * even with the right predecessor.
 */
const resolveAsk: WorkAction = {
  operation: 'request.resolve',
  requestId: 'ask',
  response: 'Yes',
  disposition: 'completed',
}

/**
 * Commands to the remote share one route, and each case needs a number of its own. The cases
 * therefore have to run one after another, in order.
 */
let sent = 0
// Most rows stop before the predecessor, which then becomes null, and go to the remote. The row
// for the center fills that place with undefined to reach the owner behind it. The stale
// predecessor for "busy" is fact 2, its creation, although the claim has since made fact 4 the
// current one.
it.each<
  [
    reason: string,
    message: string,
    item: WorkItemRef,
    action: WorkAction,
    predecessor?: WorkRecordId,
    owner?: Station,
  ]
>([
  [
    'identity-conflict',
    'task "new" already exists',
    item('task', 'new'),
    { operation: 'task.create', task: newTask('new') },
  ],
  ['missing-entity', 'task "x" does not exist', item('task', 'x'), describeTask('x'), fact('1')],
  [
    'causal-conflict',
    'task "busy" predecessor does not match its current fact',
    item('task', 'busy'),
    describeTask('busy'),
    fact('2'),
  ],
  [
    'invalid-transition',
    'cannot describe terminal task "done"',
    item('task', 'done'),
    describeTask('done'),
    fact('5'),
  ],
  [
    'invalid-transition',
    'cannot transition task "new" from submitted to working',
    item('task', 'new'),
    start('new'),
    fact('1'),
  ],
  [
    'target-mismatch',
    'task claim command homes are incoherent',
    item('task', 'x'),
    claim('x', bob, 'elsewhere'),
  ],
  ['identity-conflict', 'task "new" already exists at target', item('task', 'new'), claim('new')],
  [
    'claim-contention',
    `actor seat "${ada.seatId}" already owns active task "busy"`,
    item('task', 'x'),
    claim('x', ada),
  ],
  [
    'invalid-transition',
    'cannot resolve request "ask" from completed',
    item('request', 'ask', inbox),
    resolveAsk,
    fact('7'),
  ],
  [
    'authority-mismatch',
    'actor mailbox messages are Ruvoded Center-homed',
    item('message', 'm', desk),
    append('m'),
  ],
  ['missing-entity', 'task "x" does not exist at the message sink', item('message', 'm'), append('m', 'x')],
  [
    'identity-conflict',
    'message "busy-brief" already exists at the sink',
    item('message', 'busy-brief'),
    append('busy-brief', 'new'),
  ],
  [
    'invalid-transition',
    'artifact task "new" must be claimed before linkage',
    item('artifact', 'p', library),
    publish('p', 'new'),
  ],
  ['identity-conflict', 'artifact "plan" already exists', item('artifact', 'plan', library), publish('plan')],
  [
    'target-mismatch',
    'delivery receipt sink differs from the accepted item sink',
    item('delivery', 'd'),
    { operation: 'delivery.accepted', receipt: receipt('d', desk) },
  ],
  [
    'identity-conflict',
    'delivery "busy" already exists',
    item('delivery', 'busy'),
    { operation: 'delivery.accepted', receipt: receipt('busy') },
  ],
  [
    'claim-contention',
    'task "offered" is reserved by a pending claim',
    item('message', 'm'),
    append('m', 'offered'),
    undefined,
    center,
  ],
])('answers %s: %s', (reason, text, about, action, predecessor, owner = remote) => {
  // The center receives a single command in this table, the first on its route from the remote.
  const seq = owner === remote ? String(++sent) : '1'
  const command = recordWithHash<WorkCommand>(
    {
      protocol: WORK_PROTOCOL,
      id: recordId(owner.peer, owner.id, seq),
      recordType: 'command',
      item: about,
      operation: action.operation,
      predecessor: predecessor ?? null,
      body: action,
    },
    'today',
  )
  const report = { records: [command], acknowledge: [], hasMore: false }
  const { rejected, emitted } = owner.run(accept(owner, report))
  expect(rejected).toBe(1)
  // The array has to match in length as well, so the disposition is the one record emitted and no
  // fact goes with it.
  expect(emitted.map(({ body }) => body)).toMatchObject([{ status: 'rejected', reason, message: text }])
})
