/*
 * Exercises the work repository on real database files in temporary directories, from the calls
 * that change work to the records, snapshots and lists that can be read afterwards. Operations are
 * effects that do nothing until `run` executes them, and an expected failure is flipped so that
 * its error comes back as a value. Tests open an installation of their own, except for the table
 * of refusals, whose cases share two installations filled once beforehand. Record numbers are
 * checked throughout, because they show which attempts were stored and in which order.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest'
import { seatOf } from '../../shared/canvas/fixtures.ts'
import { makeItemRef } from '../../shared/work/refs.ts'
import type { Artifact, DeliveryReceipt, Message, Task, TaskState } from '../../shared/work/types.ts'
import { temporaryHome } from '../state/home.fixture.ts'
import { materializeFact } from './materialize-fact.ts'
import { insertRecord } from './record-log.ts'
import type { StateWriter } from '../state/state-engine.ts'
import type { WorkAction } from './record-bodies.ts'
import { makeFact } from './records.ts'
import type { WorkFact } from './records.ts'
import { CENTER, isWhole, newTask, openWork, REMOTE, sinkOf, storedRecords } from './work.fixture.ts'

const [queue, inbox, library, desk] = [sinkOf('queue'), sinkOf('inbox'), sinkOf('library'), sinkOf('desk')]
const [ada, bob, eve] = [seatOf('ada'), seatOf('bob'), seatOf('eve')]

/**
 * The task id is left out rather than set to undefined, so that a mailbox message has no such key.
 */
const message = (messageId: string, taskId?: string, text = 'Well?'): Message => ({
  messageId,
  role: 'agent',
  parts: [{ kind: 'text', text }],
  ...(taskId !== undefined && { taskId }),
})
/**
 * Already in an attention state and claimed by the seat that raises it, which is what creating a
 * request demands. Raising it as another seat is one of the refusals below.
 */
const newRequest = (id: string): Task => ({ ...newTask(id), state: 'input-required', claimedBy: ada.seatId })

function openTemporaryWork(local?: typeof CENTER | typeof REMOTE) {
  const installation = openWork(join(temporaryHome(), 'state', 'orlend.db'), local)
  // Registers the closing with the running test, so this helper can be used only inside a test,
  // not while the file is being collected.
  onTestFinished(installation.close)
  return installation
}

it('keeps all kinds of work, and how each came to be', () => {
  const installation = openTemporaryWork()
  const { work, run } = installation
  const basis = installation.basis()
  const at = { sink: queue, basis }
  const task = makeItemRef('task', 't', queue)

  // The history is emptied because `newTask` brings a brief of its own. The brief described next
  // is then the first message of the thread.
  run(work.createTask({ ...at, task: { ...newTask('t'), history: [] } }))
  run(work.describeTask({ ...at, taskId: 't', message: message('brief', 't') }))
  run(work.claimLocalTask({ ...at, taskId: 't', actor: ada }))
  // The claim has to come first: a task that is only submitted cannot go to working by a
  // transition, as a refusal below shows.
  run(work.transitionTask({ ...at, taskId: 't', state: 'working', message: message('half', 't') }))
  const thread = { kind: 'task', itemId: 't' } as const
  run(work.appendMessage({ ...at, message: message('hint', 't'), sentBy: bob, destination: thread }))
  // Kept for later: its value is compared with the snapshot, and its record with the sixth one in
  // the log.
  const done = run(work.transitionTask({ ...at, taskId: 't', state: 'completed' }))
  const artifact = { artifactId: 'plan', parts: [], task: { ...task, kind: 'task' } } as const
  run(work.publishArtifact({ sink: library, basis, artifact, publishedBy: ada }))
  run(work.createRequest({ sink: inbox, basis, request: newRequest('r'), raisedBy: ada }))
  const response = { response: 'Yes', disposition: 'completed', message: message('yes', 'r') } as const
  run(work.resolveRequest({ sink: inbox, basis, requestId: 'r', ...response }))
  const mail = { message: message('mail'), sentBy: bob, destination: { kind: 'mailbox' } } as const
  run(work.appendMessage({ sink: desk, basis, ...mail }))
  const deliveredItem = makeItemRef('message', 'mail', desk)
  const receipt = { deliveryId: 'mail', deliveredItem, actor: ada, acceptedAt: 'today' }
  run(work.acceptDelivery({ sink: desk, basis, receipt }))

  // The hint was sent as a separate message but belongs to the thread of the task, so it stands in
  // the history in the order of arrival.
  const history = [message('brief', 't'), message('half', 't'), message('hint', 't')]
  expect(done.value).toEqual({ id: 't', state: 'completed', claimedBy: ada.seatId, history })
  const snapshots = run(work.snapshotsForCanvas('factory'))
  // The snapshots come sorted by node, not in the order the sinks were first used, and the
  // destructuring below relies on that.
  expect(snapshots.map(({ nodeId }) => nodeId)).toEqual(['desk', 'inbox', 'library', 'queue'])
  const [onDesk, inInbox, inLibrary, inQueue] = snapshots
  // The snapshot adds the time of the end, which is not part of the task that the transition
  // returned.
  expect(inQueue!.tasks.items).toEqual([{ ...done.value, endedAt: expect.any(String) }])
  expect(inLibrary!.artifacts.items).toEqual([{ ...artifact, metadata: { handedInAt: expect.any(Number) } }])
  // A time that is none still says that the mail was delivered.
  expect(onDesk!.messages.items).toEqual([{ ...mail.message, metadata: { deliveredAt: 0 } }])
  // The first entry is the message that the new request already had, matched loosely; the answer
  // is appended after it.
  const answered = { state: 'completed', response: 'Yes', history: [{}, message('yes', 'r')] }
  expect(inInbox!.requests.items).toMatchObject([answered])
  expect(run(work.hasAcceptedDelivery(desk, 'mail'))).toBe(true)
  // The same delivery id under another sink is not found: a delivery is known by its sink and id
  // together.
  expect(run(work.hasAcceptedDelivery(queue, 'mail'))).toBe(false)
  expect(run(work.itemHome('task', 'factory', 'queue', 't'))).toBe(CENTER)
  // Tasks and requests are looked up apart, so a task is not found under its id as a request.
  expect(run(work.itemHome('request', 'factory', 'queue', 't'))).toBeUndefined()

  const records = storedRecords(installation) as readonly WorkFact[]
  expect(records.every(isWhole)).toBe(true)
  // Each change of the task names the one before it; what creates an item, messages included, names none.
  expect(records.map(({ id, predecessor }) => [id.seq, predecessor?.seq])).toEqual([
    ['1', undefined],
    ['2', '1'],
    ['3', '2'],
    ['4', '3'],
    ['5', undefined],
    ['6', '4'],
    ['7', undefined],
    ['8', undefined],
    ['9', '8'],
    ['10', undefined],
    ['11', undefined],
  ])
  // Index 5 is record 6, the completion. Its predecessor is 4 and not 5, because 5 is the hint,
  // which is an item of its own although it also joined the history.
  expect(records[5]).toEqual(done.record)
})

describe('a refusal says why and leaves no trace', () => {
  const home = mkdtempSync(join(tmpdir(), 'orlend-work-'))
  // Opened while the tests are collected, since the constants and helpers below need them at once.
  // `onTestFinished` cannot be used there, so `afterAll` does the closing.
  const center = openWork(join(home, 'center', 'orlend.db'))
  const remote = openWork(join(home, 'remote', 'orlend.db'), REMOTE)
  const { work, run } = center
  const basis = center.basis()
  const at = { sink: queue, basis }
  const to = { sink: queue, targetInstallationId: REMOTE }

  beforeAll(() => {
    // The task "new" is left submitted, while the other three are each brought into a state that
    // gets in the way of some operation below.
    for (const id of ['new', 'taken', 'done', 'offered']) run(work.createTask({ ...at, task: newTask(id) }))
    run(work.claimLocalTask({ ...at, taskId: 'taken', actor: ada }))
    run(work.transitionTask({ ...at, taskId: 'done', state: 'canceled' }))
    // From here on the seat of bob has a pending claim and the task is reserved. Both are separate
    // grounds for refusal in the table.
    run(work.reserveRemoteTaskClaim({ ...to, taskId: 'offered', actor: bob }))
    run(work.createRequest({ sink: inbox, basis, request: newRequest('r'), raisedBy: ada }))
    run(work.resolveRequest({ sink: inbox, basis, requestId: 'r', response: '', disposition: 'rejected' }))
    run(work.publishArtifact({ sink: library, basis, artifact: plan(), publishedBy: ada }))
    run(work.acceptDelivery({ ...at, receipt: receipt('new') }))
    // Gives the center a task that is homed on the remote, for the refusals that turn on
    // ownership.
    run(center.state.transaction('theirs', (db) => storeRemoteTask(db, newTask('theirs'))))
  })
  afterAll(() => {
    center.close()
    remote.close()
    rmSync(home, { recursive: true })
  })

  // Without a task id the artifact has no reference. The canvas can be changed to point at a task
  // outside the canvas of the library.
  const plan = (taskId?: string, canvasName = 'factory'): Artifact => ({
    artifactId: 'plan',
    parts: [],
    ...(taskId && { task: { kind: 'task', itemId: taskId, sink: sinkOf('queue', canvasName) } }),
  })
  // The sink goes only into the delivered item. With `desk` here and `queue` in the call, the two
  // disagree and the receipt is refused.
  const receipt = (deliveryId: string, sink = queue): DeliveryReceipt => ({
    deliveryId,
    deliveredItem: makeItemRef('task', 'new', sink),
    actor: ada,
    acceptedAt: 'today',
  })
  const publish = (artifact: Artifact) =>
    work.publishArtifact({ sink: library, basis, artifact, publishedBy: ada })
  const append = (text: Message, kind: 'task' | 'request', itemId: string) =>
    work.appendMessage({ ...at, message: text, sentBy: ada, destination: { kind, itemId } })
  const mail = { message: message('mail'), sentBy: ada, destination: { kind: 'mailbox' } } as const
  const transition = (taskId: string, state: TaskState) => work.transitionTask({ ...at, taskId, state })
  // The underscore keeps the `describe` of vitest usable in this scope.
  const describe_ = (taskId: string) => work.describeTask({ ...at, taskId, message: message('m', taskId) })
  // The default is eve because ada already has an active task and bob a pending claim. With either
  // of them, the refusal could come from the seat instead of the task.
  const claim = (taskId: string, actor = eve) => work.claimLocalTask({ ...at, taskId, actor })
  const reserve = (taskId: string, actor = eve, targetInstallationId = REMOTE) =>
    work.reserveRemoteTaskClaim({ sink: queue, targetInstallationId, taskId, actor })
  // The target defaults to the remote, which owns "theirs" but not "new", so the same action can
  // be tried with a right and a wrong owner.
  const enqueue = (taskId: string, action: WorkAction, targetInstallationId = REMOTE) =>
    work.enqueueRemoteCommand({
      sink: queue,
      targetInstallationId,
      item: makeItemRef('task', taskId, queue),
      action,
    })
  const cancel = (taskId: string) => ({ operation: 'task.transition', taskId, state: 'canceled' }) as const

  // Operations are wrapped in functions because the table is built during collection, before
  // `beforeAll` has stored anything. Each case is set up to fail on one ground: claiming "new" for
  // ada, for example, can only be refused because of her other task, as "new" itself is free.
  it.each<[reason: string, message: string, operation: () => Effect.Effect<unknown, unknown>]>([
    [
      'invalid-transition',
      'task.create requires a submitted unclaimed task',
      () => work.createTask({ ...at, task: { ...newTask('x'), state: 'completed' } }),
    ],
    [
      'identity-conflict',
      'task "new" already exists',
      () => work.createTask({ ...at, task: newTask('new') }),
    ],
    ['missing-entity', 'task "x\\"" does not exist', () => describe_('x"')],
    ['authority-mismatch', 'local installation does not own this task', () => describe_('theirs')],
    ['invalid-transition', 'cannot describe terminal task "done"', () => describe_('done')],
    [
      'invalid-transition',
      'cannot transition task "new" from submitted to working',
      () => transition('new', 'working'),
    ],
    ['authority-mismatch', 'local installation does not own this task queue', () => claim('theirs')],
    ['claim-contention', 'task "taken" is not available to start', () => claim('taken')],
    [
      'claim-contention',
      `actor seat "${ada.seatId}" already owns active task "taken"`,
      () => claim('new', ada),
    ],
    [
      'claim-contention',
      `actor seat "${bob.seatId}" already has pending claim "offered"`,
      () => claim('new', bob),
    ],
    [
      'authority-mismatch',
      'request must be attention-state work claimed by its exact raiser',
      () => work.createRequest({ sink: inbox, basis, request: newRequest('s'), raisedBy: bob }),
    ],
    [
      'identity-conflict',
      'request "r" already exists',
      () => work.createRequest({ sink: inbox, basis, request: newRequest('r'), raisedBy: ada }),
    ],
    [
      'invalid-transition',
      'cannot resolve request "r" from rejected',
      () =>
        work.resolveRequest({ sink: inbox, basis, requestId: 'r', response: '', disposition: 'completed' }),
    ],
    [
      'target-mismatch',
      'task/request message destination must equal Message.taskId',
      () => append(message('m', 'new'), 'task', 'done'),
    ],
    [
      'missing-entity',
      'request "new" does not exist at the message sink',
      () => append(message('m', 'new'), 'request', 'new'),
    ],
    [
      'authority-mismatch',
      'task message history must share its parent entity home',
      () => append(message('m', 'theirs'), 'task', 'theirs'),
    ],
    [
      'identity-conflict',
      'message "new-brief" already exists at the sink',
      () => work.appendMessage({ ...at, ...mail, message: message('new-brief') }),
    ],
    [
      'target-mismatch',
      'artifact task reference must belong to the artifact canvas',
      () => publish(plan('x', 'elsewhere')),
    ],
    ['missing-entity', 'artifact task "x" does not exist', () => publish(plan('x'))],
    [
      'authority-mismatch',
      'artifact task "theirs" is homed on another installation',
      () => publish(plan('theirs')),
    ],
    ['invalid-transition', 'artifact task "new" must be claimed before linkage', () => publish(plan('new'))],
    ['identity-conflict', 'artifact "plan" already exists', () => publish(plan('taken'))],
    [
      'target-mismatch',
      'delivery receipt sink differs from the accepted item sink',
      () => work.acceptDelivery({ ...at, receipt: receipt('x', desk) }),
    ],
    [
      'identity-conflict',
      'delivery "new" already exists',
      () => work.acceptDelivery({ ...at, receipt: receipt('new') }),
    ],

    // A task that is offered to a seat elsewhere stays as it was offered.
    ['claim-contention', 'task "offered" is reserved by a pending claim', () => describe_('offered')],
    [
      'claim-contention',
      'task "offered" is reserved by a pending claim',
      () => transition('offered', 'canceled'),
    ],
    ['claim-contention', 'task "offered" is reserved by a pending claim', () => claim('offered')],
    ['claim-contention', 'task "offered" is reserved by a pending claim', () => reserve('offered')],
    [
      'claim-contention',
      'task "offered" is reserved by a pending claim',
      () => append(message('m', 'offered'), 'task', 'offered'),
    ],

    [
      'target-mismatch',
      'remote task claim target must differ from the local installation',
      () => reserve('new', eve, CENTER),
    ],
    [
      'authority-mismatch',
      'only a locally owned submitted task may be claimed remotely',
      () => reserve('taken'),
    ],
    [
      'claim-contention',
      `actor seat "${ada.seatId}" already owns active task "taken"`,
      () => reserve('new', ada),
    ],
    [
      'target-mismatch',
      'remote command target must differ from the local installation',
      () => enqueue('theirs', cancel('theirs'), CENTER),
    ],
    ['missing-entity', 'task "x" does not exist', () => enqueue('x', cancel('x'))],
    [
      'authority-mismatch',
      'remote command target does not own the current item fact',
      () => enqueue('new', cancel('new')),
    ],

    [
      'causal-conflict',
      'authorial intent changed before the local Work mutation committed',
      () => work.createTask({ sink: sinkOf('queue', 'elsewhere'), basis, task: newTask('x') }),
    ],
    [
      'authority-mismatch',
      'Ruvoded Center local work requires an authorial intent basis',
      () => work.createTask({ ...at, basis: remote.basis(), task: newTask('x') }),
    ],
    [
      'authority-mismatch',
      'Remote local work requires a projected intent basis',
      () => remote.work.createTask({ ...at, task: newTask('x') }),
    ],
    [
      'authority-mismatch',
      'actor mailbox messages are Ruvoded Center-homed',
      () => remote.work.appendMessage({ sink: desk, basis: remote.basis(), ...mail }),
    ],
  ])('%s: %s', (reason, text, operation) => {
    // Both installations are counted, since some operations run on the remote. An equal count
    // afterwards shows that the refusal stored no record.
    const before = [center, remote].map((installation) => storedRecords(installation).length)
    // Flipping makes the error the result. If the operation succeeded after all, the flipped
    // effect would fail and `run` would throw, so a missing refusal cannot pass unnoticed.
    expect(run(Effect.flip(operation()))).toMatchObject({ _tag: 'WorkAuthorityError', reason, message: text })
    expect([center, remote].map((installation) => storedRecords(installation).length)).toEqual(before)
  })
})

it('decides only on canvases that are still current', () => {
  const { work, run, basis, saveCanvas } = openTemporaryWork()
  const old = basis()
  // Saving the canvas makes the basis taken before it outdated, although the queue is still there.
  saveCanvas()
  const create = work.createTask({ sink: queue, basis: old, task: newTask('t') })
  expect(run(Effect.flip(create))).toMatchObject({ reason: 'causal-conflict' })
  // The number is 1, so the refused attempt did not use one up.
  expect(run(work.createTask({ sink: queue, basis: basis(), task: newTask('t') })).record.id.seq).toBe('1')
})

it('changes nothing before the installation has a role', () => {
  const { work, run, state, basis } = openTemporaryWork()
  // Removes the configured role behind the back of the repository, which has been opened already.
  // The refusal shows that the role is looked up when work is changed, not just at the start.
  run(state.transaction('unset', (db) => db.run('DELETE FROM station_configuration')))
  const error = run(Effect.flip(work.createTask({ sink: queue, basis: basis(), task: newTask('t') })))
  const text = 'local Station installation must be explicitly configured before Work mutation'
  expect(error).toMatchObject({ reason: 'authority-mismatch', message: text })
})

it('throws at once when it is handed something else than work', () => {
  const { work, basis } = openTemporaryWork()
  const task = { ...newTask('t'), owner: 'me' }
  // There is no `run` here: the unknown key is found while the operation is being built, so the
  // call itself throws and no effect is returned.
  expect(() => work.createTask({ sink: queue, basis: basis(), task })).toThrow('owner: is not a known key')
})

it('ends a task however full its thread is', () => {
  const installation = openTemporaryWork()
  const { work, run } = installation
  const at = { sink: queue, basis: installation.basis(), taskId: 't' }
  // The id defaults to the size, so notes of different sizes have different ids. The text is all
  // ASCII, so a kibibyte is 1024 characters and as many bytes.
  const note = (kibibytes: number, id = String(kibibytes)) => message(id, 't', 'x'.repeat(kibibytes * 1024))
  const tell = (text: Message) =>
    work.appendMessage({ ...at, message: text, sentBy: ada, destination: { kind: 'task', itemId: 't' } })
  // 262144 bytes are 256 KiB. The sizes below are chosen around it, and the fields of the task
  // take up a little more besides the text.
  const tooLarge = 'Work record exceeds 262144 encoded bytes'

  // It would fit into a record, but not with the next change.
  const full = { ...newTask('full'), history: [note(254)] }
  expect(run(Effect.flip(work.createTask({ ...at, task: full })))).toMatchObject({
    _tag: 'WorkRepositoryError',
    operation: 'work.task.create',
    message: tooLarge,
  })
  run(work.createTask({ ...at, task: newTask('t') }))
  run(work.claimLocalTask({ ...at, actor: ada }))
  run(tell(note(100)))
  // Now 250 KiB of text are in the thread.
  run(tell(note(150)))
  // Would make 255 KiB. A message is refused by the thread with a reason of its own, before the
  // general error about the size of a record.
  expect(run(Effect.flip(tell(note(5))))).toMatchObject({
    reason: 'invalid-transition',
    message: 'task "t" has no room for another message',
  })
  // A transition with a note of 4 KiB would reach 254 KiB and fails on the size of the record,
  // whereas the same kind of step without a note goes through next.
  const noted = work.transitionTask({ ...at, state: 'working', message: note(4) })
  expect(run(Effect.flip(noted))).toMatchObject({ message: tooLarge })
  run(work.transitionTask({ ...at, state: 'input-required' }))
  const answer: Message = { ...note(2, 'answer'), role: 'user' }
  // The answer of the user brings the text to 252 KiB and still fits.
  run(work.transitionTask({ ...at, state: 'working', message: answer }))
  run(work.transitionTask({ ...at, state: 'input-required' }))
  // The last note makes 253 KiB, and the task can still be completed. Number 8 counts creation,
  // claim, two messages and four transitions; the refused attempts took no number.
  expect(run(work.transitionTask({ ...at, state: 'completed', message: note(1) })).record.id.seq).toBe('8')
})

it('pages a route in the order of its numbers, however long they are', () => {
  const installation = openTemporaryWork()
  const { work, run, state } = installation
  const at = { sink: queue, basis: installation.basis() }
  const create = (id: string) => run(work.createTask({ ...at, task: newTask(id) }))
  for (let number = 1; number <= 11; number++) create(`t${number}`)
  const nines = '9'.repeat(20)
  // The next number is 1 followed by 20 zeros. It has 21 digits, more than a 64-bit integer or a
  // JavaScript number can hold exactly, so it works only if numbers are kept and counted as text.
  run(state.transaction('skip', (db) => db.run('UPDATE work_event_sequences SET last_seq = ?', [nines])))
  create('far')

  const route = { eventHome: CENTER, entityHome: CENTER }
  // Arguments left out arrive as undefined, which lets the defaults apply: start at the first
  // record, with a page long enough for all twelve.
  const page = (after?: string, limit?: number) =>
    run(work.recordsAfter({ route, after, limit })).map(({ id }) => id.seq)
  expect(page()).toEqual([
    ...Array.from({ length: 11 }, (_, index) => String(index + 1)),
    `1${'0'.repeat(20)}`,
  ])
  // As plain text "10" sorts before "9". The page is right only because shorter numbers come
  // before longer ones.
  expect(page('9', 2)).toEqual(['10', '11'])
  expect(page('11')).toEqual([`1${'0'.repeat(20)}`])
  // Limits are rounded down and raised to at least one: 0, -5 and 1.9 all become 1, so each page
  // holds just the record after 2.
  expect([page('2', 0), page('2', -5), page('2', 1.9)]).toEqual([['3'], ['3'], ['3']])
  expect(run(work.recordsAfter({ route: { eventHome: REMOTE, entityHome: REMOTE } }))).toEqual([])
})

it('remembers what it asked other installations', () => {
  const installation = openTemporaryWork()
  const { work, run, state } = installation
  const at = { sink: queue, basis: installation.basis() }
  // A change can be asked only of the installation that owns the item, so a task of the remote has
  // to be held here first.
  run(state.transaction('theirs', (db) => storeRemoteTask(db, newTask('theirs'))))
  run(work.createTask({ ...at, task: newTask('ours') }))
  const to = { sink: queue, targetInstallationId: REMOTE }
  const claim = run(work.reserveRemoteTaskClaim({ ...to, taskId: 'ours', actor: ada }))
  const action = { operation: 'task.transition', taskId: 'theirs', state: 'canceled' } as const
  // The target owns this task, so the command is stored and waits. The local copy is not what is
  // checked here, only what was asked.
  const change = run(work.enqueueRemoteCommand({ ...to, item: makeItemRef('task', 'theirs', queue), action }))

  // Number 1 although creating "ours" was record 1 too: commands to the remote are counted on a
  // route of their own. The claim has no predecessor, but carries the task as it was offered.
  expect(claim).toMatchObject({ id: { seq: '1' }, predecessor: null, body: { sourceTask: newTask('ours') } })
  // The predecessor is the fact of the remote that created the task, so the owner can tell which
  // version the command was meant for.
  expect(change).toMatchObject({ id: { seq: '2' }, predecessor: { route: { eventHome: REMOTE }, seq: '1' } })
  // Read without a call, since it takes no arguments and is an effect already. Neither command has
  // an answer yet, so the key `resolution` is missing.
  expect(run(work.pendingCommands)).toEqual([{ command: claim }, { command: change }])
  expect(run(work.pendingClaims)).toEqual([
    { seatId: ada.seatId, home: 'remote', sink: queue, taskId: 'ours' },
  ])
  // The key joins the home of the item and the number of the command, so it does not depend on any
  // time.
  expect(run(work.sentCommands())).toEqual([
    { key: 'remote 1', command: claim },
    { key: 'remote 2', command: change },
  ])
  // Only the transition counts as a decision. The claim is just as unanswered, but its task is not
  // in the set.
  expect(run(work.decidedItems)).toEqual(new Set(['theirs']))
  expect(storedRecords(installation).every(isWhole)).toBe(true)
})

it('tells its listeners of each change, one after the other', () => {
  const { work, run, basis } = openTemporaryWork()
  // Keeps the expected complaint about the failing listener out of the test output and records it
  // for the check at the end.
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => errors.mockRestore())
  const heard: string[] = []
  const stopFirst = work.subscribeChanges((canvas, node) => heard.push(`first ${canvas}/${node}`))
  // Placed between the other two on purpose: the last one is reached only if an error in one
  // listener does not stop the round.
  work.subscribeChanges(() => {
    throw new Error('deaf')
  })
  work.subscribeChanges((canvas, node) => heard.push(`last ${canvas}/${node}`))

  const create = (id: string) => work.createTask({ sink: queue, basis: basis(), task: newTask(id) })
  run(create('t'))
  // The second creation fails because the task exists, and a failed change must not be announced.
  run(Effect.flip(create('t')))
  stopFirst()
  run(work.reserveRemoteTaskClaim({ sink: queue, taskId: 't', actor: ada, targetInstallationId: REMOTE }))
  // The creation reaches the first and the last listener, the failed one nobody, and the
  // reservation only the last, as the first has unsubscribed by then. Storing a mere command is
  // thus announced as well.
  expect(heard).toEqual(['first factory/queue', 'last factory/queue', 'last factory/queue'])
  expect(errors).toHaveBeenCalledWith('[work] change listener failed for factory/queue:', new Error('deaf'))
})

/** As if the Remote had reported it. */
function storeRemoteTask(db: StateWriter, task: Task): void {
  // A Remote works from a projected basis, not from an authorial one, so the fact has to carry
  // this kind to look like its own.
  const basis = { kind: 'projected-intent', generation: '1', contentSha256: 'a'.repeat(64) } as const
  const item = makeItemRef('task', task.id, queue)
  const body = { operation: 'task.create', task } as const
  // Built by hand because the repository creates tasks only for its own installation. The remote
  // is given as the origin, and the predecessor is null because the fact creates the item.
  const fact = makeFact(db, REMOTE, item, 'task.create', null, basis, body, 'today')
  // Both steps are needed: one puts the fact into the log, the other turns it into the task that
  // later operations look up. The caller supplies the transaction, so they take effect together.
  insertRecord(db, fact, 'today')
  materializeFact(db, fact, 'today')
}
