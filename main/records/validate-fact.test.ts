/*
 * Checks what a station refuses when facts and dispositions arrive from its peer. One group sends
 * the center facts that break a rule about ownership, state or identity; the next lets the remote
 * answer real commands and then alters one answer; the last test sends a message the other way.
 * Both groups use the same two stations, so the data set up at the start, the numbers on the
 * routes and the order of the tests all matter. Each expected text is the message of the failed
 * accept call.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { seatOf } from '../../shared/canvas/fixtures.ts'
import { makeItemRef } from '../../shared/work/refs.ts'
import type { Message, SinkRef, Task } from '../../shared/work/types.ts'
import { inState, startedBy } from './item-changes.ts'
import { canonicalLocalWorkAuthority, commitLocalFact } from './local-facts.ts'
import type { WorkAction, WorkResult } from './record-bodies.ts'
import { recordId } from './record-ids.ts'
import { recordWithHash, WORK_PROTOCOL } from './records.ts'
import type { WorkFact, WorkRecord } from './records.ts'
import { accept, exchange, forged, openStations, reportOf } from './replication.fixture.ts'
import type { Station } from './replication.fixture.ts'
import { currentIdentity, loadTask } from './work-snapshots.ts'
import type { Lane } from './work-snapshots.ts'
import { CENTER, newTask, REMOTE, sinkOf } from './work.fixture.ts'

const home = mkdtempSync(join(tmpdir(), 'orlend-facts-'))
const { center, remote } = openStations(home)
const [queue, studio, inbox, desk] = [sinkOf('queue'), sinkOf('studio'), sinkOf('inbox'), sinkOf('desk')]
const [ada, bob, eve] = [seatOf('ada'), seatOf('bob'), seatOf('eve')]
/**
 * Borrows the first message of a new task, whose id is built from the task id: "busy" gives
 * "busy-brief". That is how a case can collide with a brief that already exists.
 */
const brief = (id: string, taskId?: string): Message => ({ ...newTask(id).history[0]!, taskId })

// The remote writes four facts: two creations, the claim of "busy" and the request. The first
// group therefore numbers its own fact 5. The exchange at the end gives the center its copies,
// without which the cases would have nothing to contradict.
beforeAll(() => {
  const here = { sink: queue, basis: center.basis() }
  // These two tasks belong to the center. "ours" is never offered to anyone, while "offered" is
  // reserved for the remote in the second group.
  for (const id of ['ours', 'offered']) center.run(center.work.createTask({ ...here, task: newTask(id) }))
  const there = { sink: studio, basis: remote.basis() }
  for (const id of ['new', 'busy']) remote.run(remote.work.createTask({ ...there, task: newTask(id) }))
  remote.run(remote.work.claimLocalTask({ ...there, taskId: 'busy', actor: ada }))
  const request = { ...newTask('ask'), state: 'input-required', claimedBy: ada.seatId } as const
  remote.run(remote.work.createRequest({ ...there, sink: inbox, request, raisedBy: ada }))
  exchange(remote, center)
})

afterAll(() => {
  center.close()
  remote.close()
  rmSync(home, { recursive: true })
})

/**
 * Flip swaps failure and success, so the error becomes the value that is read here. If the station
 * accepts the records, the run itself fails and so does the test.
 */
const refusalOf = (station: Station, records: readonly WorkRecord[]) =>
  station.run(Effect.flip(accept(station, { records, acknowledge: [], hasMore: false }))).message

/**
 * Reads the copy held by the center, as that is what an incoming fact is compared with. The item
 * must exist.
 */
const known = (lane: Lane, sink: SinkRef, itemId: string) =>
  center.run(center.state.read('known', (db) => loadTask(db, lane, sink, itemId)!))

// All cases share the number 5, the next on the route of the remote. That works because each of
// them is refused and so none takes the number.
describe('a Ruvoded Center refuses what a Remote cannot have done', () => {
  /** The next fact of the Remote. */
  const fact = (item: WorkFact['item'], body: WorkResult, predecessor: WorkFact['predecessor'] = null) =>
    recordWithHash<WorkFact>(
      {
        protocol: WORK_PROTOCOL,
        id: recordId(REMOTE, REMOTE, '5'),
        recordType: 'fact',
        item,
        operation: body.operation,
        predecessor,
        basis: remote.basis(),
        body,
      },
      'today',
    )
  // Takes the predecessor from the current row, so the fact follows on correctly and only the body
  // that the callback makes can be at fault.
  const change = (lane: Lane, sink: SinkRef, itemId: string, make: (task: Task) => WorkResult) => {
    const { row, task } = known(lane, sink, itemId)
    return fact(makeItemRef(lane, itemId, sink), make(task), currentIdentity(row))
  }
  const transition = (task: Task): WorkResult => ({ operation: 'task.transition', task })
  // With the remote as previous home this is a claim within one installation. Another previous
  // home makes it an adoption, where a task moves to a new owner.
  const claim = (task: Task, claimedBy = bob, previousHome = REMOTE): WorkResult => ({
    operation: 'task.claim',
    task: startedBy(task, claimedBy),
    claimedBy,
    previousHome,
  })
  // The center owns "ours" and has no claim pending on it. Naming "elsewhere" fails on the origin,
  // and naming the center gets past that and fails for want of a claim.
  const adoption = (previousHome: string) =>
    fact(makeItemRef('task', 'ours', queue), claim(newTask('ours'), bob, previousHome))
  const append = (
    message: Message,
    sink: SinkRef,
    destination: { kind: 'mailbox' } | { kind: 'task'; itemId: string },
  ) =>
    fact(makeItemRef('message', message.messageId, sink), {
      operation: 'message.append',
      message,
      sentBy: ada,
      destination,
    })

  // The rows hold functions, not facts, because the table is built while tests are being
  // collected, before beforeAll has filled the stations that they read from. In the row about the
  // predecessor, fact 2 created "busy" but fact 3 claimed it, so 2 is out of date.
  it.each<[message: string, fact: () => WorkFact]>([
    [
      'task "new" already exists',
      () => fact(makeItemRef('task', 'new', studio), { operation: 'task.create', task: newTask('new') }),
    ],
    [
      'task "busy" predecessor does not match its current fact',
      () =>
        forged(change('task', studio, 'busy', transition), { predecessor: recordId(REMOTE, REMOTE, '2') }),
    ],
    [
      'task fact sender does not own the material task',
      () => change('task', queue, 'ours', (task) => transition(inState(task, 'canceled'))),
    ],
    [
      'task.describe fact changed state outside the brief',
      () =>
        change('task', studio, 'busy', (task) => ({
          operation: 'task.describe',
          task: { ...task, metadata: {} },
        })),
    ],
    [
      'task.transition fact is not one legal state transition',
      () => change('task', studio, 'busy', (task) => transition({ ...task, response: 'Yes' })),
    ],
    [
      'task.transition fact is not one legal state transition',
      () =>
        change('task', studio, 'busy', (task) =>
          transition({ ...task, history: [...task.history, brief('a'), brief('b')] }),
        ),
    ],
    [
      'request.resolve fact is not one legal retained-claimant resolution',
      () =>
        change('request', inbox, 'ask', (request) => ({
          operation: 'request.resolve',
          request: inState(request, 'completed'),
        })),
    ],
    [
      'same-home task claim must atomically start one submitted task',
      () => change('task', studio, 'new', (task) => claim({ ...task, history: [] })),
    ],
    [
      `actor seat "${ada.seatId}" already owns active task "busy"`,
      () => change('task', studio, 'new', (task) => claim(task, ada)),
    ],
    ['first task adoption does not originate from this installation', () => adoption('elsewhere')],
    ['first task adoption has no matching pending claim', () => adoption(CENTER)],
    ['mailbox facts cannot originate from a Remote', () => append(brief('mail'), desk, { kind: 'mailbox' })],
    [
      'message "busy-brief" already exists at the sink',
      () => append(brief('busy', 'new'), studio, { kind: 'task', itemId: 'new' }),
    ],
    [
      'artifact task "new" must be claimed before linkage',
      () => {
        // "new" has been created but not claimed, so no actor holds it and an artifact cannot be
        // linked to it.
        const task = { kind: 'task', itemId: 'new', sink: studio } as const
        const artifact = { artifactId: 'plan', parts: [], task }
        return fact(makeItemRef('artifact', 'plan', sinkOf('library')), {
          operation: 'artifact.publish',
          artifact,
          publishedBy: ada,
        })
      },
    ],
    [
      'delivery fact sink differs from its delivered item',
      () => {
        // The delivered task lies in the studio while the record is filed under the queue.
        const deliveredItem = makeItemRef('task', 'busy', studio)
        const receipt = { deliveryId: 'd', deliveredItem, actor: ada, acceptedAt: 'today' }
        return fact(makeItemRef('delivery', 'd', queue), { operation: 'delivery.accepted', receipt })
      },
    ],
  ])('%s', (message, make) => {
    expect(refusalOf(center, [make()])).toBe(message)
  })
})

describe('an answer has to be what was asked for', () => {
  // Filled once and shared by the tests below, which copy or slice it and leave the records
  // themselves as they are.
  let answers: readonly WorkRecord[]

  // The center queues five commands and reserves a claim, and the remote answers all of them in
  // one go. Those answers are kept back from the center, so its commands are still open when the
  // tests begin. Every command is one that the remote can apply, which gives each a fact followed
  // by a disposition.
  beforeAll(() => {
    const enqueue = (
      sink: SinkRef,
      kind: 'task' | 'request' | 'message',
      itemId: string,
      action: WorkAction,
    ) =>
      center.run(
        center.work.enqueueRemoteCommand({
          sink,
          targetInstallationId: REMOTE,
          item: makeItemRef(kind, itemId, sink),
          action,
        }),
      )
    enqueue(studio, 'task', 'more', { operation: 'task.create', task: newTask('more') })
    enqueue(studio, 'task', 'new', {
      operation: 'task.describe',
      taskId: 'new',
      message: brief('better', 'new'),
    })
    // The command carries a message, and the altered answer leaves it out: the state in that
    // answer is right, but the history lacks the message.
    enqueue(studio, 'task', 'busy', {
      operation: 'task.transition',
      taskId: 'busy',
      state: 'canceled',
      message: brief('why', 'busy'),
    })
    enqueue(inbox, 'request', 'ask', {
      operation: 'request.resolve',
      requestId: 'ask',
      response: 'Yes',
      disposition: 'completed',
    })
    const destination = { kind: 'task', itemId: 'new' } as const
    // The borrowed message gets the id "hint" because the item of the command is named so.
    enqueue(studio, 'message', 'hint', {
      operation: 'message.append',
      message: { ...brief('x', 'new'), messageId: 'hint' },
      sentBy: bob,
      destination,
    })
    // Names bob as the actor. The altered claim further down names eve, in the task as well as in
    // the claimant, so it is coherent in itself and differs only from what was asked.
    center.run(
      center.work.reserveRemoteTaskClaim({
        sink: queue,
        taskId: 'offered',
        actor: bob,
        targetInstallationId: REMOTE,
      }),
    )
    // Each command yields two records here, so six commands give twelve, starting at number 5 on
    // the route of the remote.
    answers = remote.run(accept(remote, reportOf(center))).emitted
  })

  /** The answers up to the first one of its kind, and that one with another body. */
  function changed(operation: WorkAction['operation'], recordType: 'fact' | 'disposition', body: object) {
    // Both the operation and the type are needed, since a fact and its disposition share the
    // operation.
    const index = answers.findIndex(
      (record) => record.operation === operation && record.recordType === recordType,
    )
    const honest = answers[index] as WorkFact
    // The answers ahead of the altered one go along unchanged, so the numbers on the route carry
    // on from what the center already has. For the description that means the fact and disposition
    // of the creation come first, then the altered fact.
    return [
      ...answers.slice(0, index),
      forged(honest, { body: { ...honest.body, ...body } as WorkFact['body'] }),
    ]
  }
  // Differs from the commanded task only by the reason that its row adds.
  const more = newTask('more')
  const started = startedBy(newTask('offered'), eve)

  // A row gives just the fields to replace, as the rest of the body is taken from the real answer.
  // Everything else about the record stays plausible, and the refusal has to come from comparing
  // it with the stored command or fact.
  it.each<[message: string, ...Parameters<typeof changed>]>([
    [
      'task creation fact differs from the exact pending command',
      'task.create',
      'fact',
      { task: { ...more, reason: 'Why not' } },
    ],
    [
      'task description fact differs from the exact pending command',
      'task.describe',
      'fact',
      { task: newTask('new') },
    ],
    [
      'task transition fact omits the exact commanded message',
      'task.transition',
      'fact',
      { task: inState(startedBy(newTask('busy'), ada), 'canceled') },
    ],
    [
      'request resolution fact differs from the exact pending command',
      'request.resolve',
      'fact',
      { request: { ...newTask('ask'), state: 'completed', claimedBy: ada.seatId, response: 'No' } },
    ],
    ['message append fact differs from the exact pending command', 'message.append', 'fact', { sentBy: eve }],
    [
      'task claim fact differs from the exact pending command',
      'task.claim',
      'fact',
      { task: started, claimedBy: eve },
    ],
    [
      'disposition command reference is not coherent',
      'task.create',
      'disposition',
      { commandSha256: '0'.repeat(64) },
    ],
    [
      'applied disposition fact does not carry the exact command basis',
      'task.create',
      'disposition',
      { factSha256: '0'.repeat(64) },
    ],
  ])('%s', (message, operation, recordType, body) => {
    expect(refusalOf(center, changed(operation, recordType, body))).toBe(message)
  })

  it('to a command that is still open', () => {
    // The first answer is the fact that creates "more".
    const [fact] = answers as [WorkFact]
    // Numbers 5 and 6 are that fact and its disposition, so 7 is next on the route. The copy still
    // names the same command as its basis, but the disposition sent before it has closed that
    // command.
    const again = forged(fact, { id: recordId(REMOTE, REMOTE, '7') })
    const message = 'fact does not name its exact unresolved local command'
    expect(refusalOf(center, [...answers.slice(0, 2), again])).toBe(message)
  })

  // Changes the center for good by cancelling the offered task, so it has to stay behind the tests
  // that rely on the reservation.
  it('about a task that is still as it was offered', () => {
    const { row, task } = known('task', queue, 'offered')
    const times = { originAt: 'today', receivedAt: 'today' }
    const item = makeItemRef('task', 'offered', queue)
    const body = { operation: 'task.transition', task: inState(task, 'canceled') } as const
    // Follows the current row, which makes this a proper local change. It is committed directly to
    // the state and not through the work service.
    const fact = { item, body, predecessor: currentIdentity(row), basis: center.basis(), ...times }
    center.run(
      center.state.transaction('cancel', (db) => commitLocalFact(db, canonicalLocalWorkAuthority(db), fact)),
    )
    // The answers are the real ones here. What no longer fits is the task at the center, which is
    // canceled while the reservation still holds it as submitted.
    expect(refusalOf(center, answers)).toBe('first task adoption does not match its reserved source snapshot')
  })
})

// The message is a genuine one, recorded by the center in its own mailbox. The remote refuses it
// all the same, because it never sent a command that this fact could answer.
it('a Remote takes no message of which it knows nothing', () => {
  const message = brief('mail')
  const mail = { message, sentBy: ada, destination: { kind: 'mailbox' } } as const
  const { record } = center.run(center.work.appendMessage({ sink: desk, basis: center.basis(), ...mail }))
  expect(refusalOf(remote, [record])).toBe('Ruvoded Center message fact has no exact local pending command')
})
