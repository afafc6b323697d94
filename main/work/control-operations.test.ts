/*
 * Checks dispatchOp as one fixed agent, that of node "w1", would use it over the board of the
 * fixture. Each test opens its own services through `open`, asks operations by name, and then
 * compares the answer or refusal with what reached the work service, which the fixture lists in
 * `calls`. The tables pair an operation and its arguments with the ids, the service call or the
 * error expected. Later tests replace single gates or the service's answer to see how pausing,
 * blocking and failed storing show up to the agent.
 */
import { describe, expect, it, vi } from 'vitest'
import { agent, canvas, queue, seatIdOf, seatOf, task } from '../../shared/canvas/fixtures.ts'
import { globalStampRuntime } from '../../shared/canvas/stamp-runtime.ts'
import { changesWork, WORK_OP_NAMES } from '../../shared/canvas/work-operations.ts'
import type { WorkOpName } from '../../shared/canvas/work-operations.ts'
import type { WorkErrorCode } from '../../shared/ipc/records/canvas.ts'
import { CUT_MAIL } from '../../shared/work/delivery.ts'
import { makeTextParts } from '../../shared/work/messages.ts'
import type { Message } from '../../shared/work/types.ts'
import { dispatchOp } from './control-operations.ts'
import type { SeatGates } from './control-operations.ts'
import { board, factory, openControlServices } from './control.fixture.ts'

/**
 * The seat, the sender of mail and the occupant in a proof stamp expected below all come from this
 * caller.
 */
const caller = { canvasName: factory, nodeId: 'w1', occupant: 'agent:claude@pid:1' }
const me = seatOf('w1')
const ulid = expect.stringMatching(/^[0-9A-Z]{26}$/)

/** Asks as the agent of node "w1". */
function open(options: Parameters<typeof openControlServices>[0] = {}, gates: Partial<SeatGates> = {}) {
  const services = openControlServices(options)
  // Gates given by a test replace those of the fixture one by one; the others stay as the fixture
  // made them.
  const context = { ...services.context, gates: { ...services.context.gates, ...gates } }
  return { ...services, ask: (op: WorkOpName, args?: unknown) => dispatchOp(op, args, caller, context) }
}

/**
 * For mail that already lies on a canvas: the id is chosen by the test, so that an answer can be
 * compared in full.
 */
const letter = (messageId: string, text: string): Message => ({
  messageId,
  role: 'user',
  parts: makeTextParts(text),
})

/**
 * Matches a refusal by its body and lets further members of the body pass. A plain object given as
 * `details` must equal the whole of the details; wrap it in `objectContaining` where only some of
 * them matter.
 */
const refused = (type: string, members: object = {}) =>
  expect.objectContaining({ body: expect.objectContaining({ type, ...members }) })

// Ping and doctor are answered without the canvas, the other two from it. `own` is shared, because
// onboard has to name the same seat and the same task as capabilities.
it('shows an agent its place', async () => {
  const { ask } = open()
  expect(await ask('ping')).toEqual({ pong: true, protocol_version: 'orlend-work/v1', version: '1.2.3' })
  expect(await ask('doctor')).toMatchObject({ ok: true, socket: 'up', commands: { counts: { pending: 0 } } })
  const capabilities = await ask('capabilities')
  const own = { seat: me.seatId, task: { target: 'todo', id: 'mine', state: 'working', brief: 'Do mine' } }
  expect(capabilities).toMatchObject({
    node: { id: 'w1', kind: 'agent' },
    role: 'actor',
    ...own,
    connected: [
      { id: 'ask' },
      { id: 'results' },
      { id: 'todo', grants: expect.arrayContaining(['tasks.claim']) },
      { id: 'w2' },
    ],
  })
  // The one difference in the task is its brief: capabilities gives the first line, "Do mine", and
  // onboard the whole first letter, "Do mine\nat once".
  expect(await ask('onboard')).toMatchObject({
    nodeRef: 'orlend://canvas/factory?node=w1',
    ...own,
    task: { ...own.task, brief: 'Do mine\nat once' },
    region: null,
    capabilities: { connected: (capabilities as { connected: unknown }).connected },
  })
})

it('tells an agent all that the operator has written about its task', async () => {
  const metadata = { title: 'Paint', details: 'Only the inner side.' }
  const mine = {
    ...task('mine', 'working', 'w1'),
    metadata,
    history: [letter('1', 'Paint the door\nin red')],
  }
  // No edges are given here. The task is still found, since the task in hand is looked up on every
  // node of the canvas and not just on connected ones.
  const { ask } = open({ doc: canvas([...board.nodes.slice(0, 1), queue('todo', [mine])]) })
  const short = { target: 'todo', id: 'mine', state: 'working', brief: 'Paint the door' }
  expect(await ask('capabilities')).toMatchObject({ task: short })
  const whole = { brief: 'Paint the door\nin red', details: 'Only the inner side.' }
  expect(await ask('onboard')).toMatchObject({ task: { ...short, ...whole } })
})

// The last row passes an empty `taskId`, which counts as none: the answer is the mail of node
// "ask" itself, of which there is none, and not a refusal for an unknown thread.
describe('reads', () => {
  it.each([
    ['tasks.list', { target: 'todo' }, ['open', 'mine', 'theirs']],
    ['msg.list', { target: 'w2' }, ['m1']],
    ['msg.list', { target: 'todo', taskId: 'open' }, ['open-brief']],
    ['msg.list', { target: 'ask', taskId: 'question' }, ['question-brief']],
    ['msg.list', { target: 'ask', taskId: '' }, []],
  ] as const)('%s %o', async (op, args, ids) => {
    // Tasks carry `id` and letters `messageId`, so one comparison serves both kinds of list.
    const { items } = (await open().ask(op, args)) as { items: { id?: string; messageId?: string }[] }
    expect(items.map(({ id, messageId }) => id ?? messageId)).toEqual(ids)
  })

  // Letters are taken from the newest back. "new" fits, "long" is cut and therefore read in full
  // from the store as "whole", and "large" goes over the room of 8,000,000 characters once its
  // JSON is counted. The walk ends there, so "old" is left out too although it is empty, which
  // makes 2 older ones.
  it('tells letters in full, the newest that one answer has room for', async () => {
    const cut = { ...letter('long', 'who'), metadata: CUT_MAIL }
    const items = [letter('old', ''), letter('large', 'x'.repeat(8_000_000)), cut, letter('new', 'Hi')]
    const doc = canvas([...board.nodes.slice(0, 1), agent('w2', { messages: { items } })], board.edges)
    expect(await open({ doc }).ask('msg.list', { target: 'w2' })).toEqual({
      target: 'w2',
      items: [letter('long', 'whole'), letter('new', 'Hi')],
      left_out: '2 older ones: one answer has no room for them',
    })
  })
})

// The first publish names no proof step and must leave no stamp: the expected list has exactly one
// entry, from the second. Its evidence is the id of the artifact.
it('records which step a result proves', async () => {
  const { ask } = open()
  const publish = (metadata: object) =>
    ask('artifact.publish', { target: 'results', artifactId: 'log', parts: [], metadata })
  await publish({ commit: '4f2a91c' })
  await publish({ proofStep: 'tests', inputsHash: 'abc' })
  expect(globalStampRuntime.stampView(factory).get('results')).toMatchObject([
    { step: 'tests', inputsHash: 'abc', seat: 'w1', occupant: caller.occupant, evidenceRefs: ['log'] },
  ])
})

describe('changes', () => {
  // Hides the outer `letter`: this one describes mail as the work service receives it, signed by
  // the sender and with a new id that can only be matched by its form.
  const letter = (content: string, more: object = {}) => ({
    messageId: ulid,
    role: 'user',
    parts: [{ kind: 'text', text: content }],
    contextId: factory,
    metadata: { factoryMail: true, fromSeat: 'w1' },
    ...more,
  })
  const parts = [{ kind: 'raw', bytesBase64: 'AA==' }]
  // Each row ends with the one call that the work service must get. The rows also show how
  // arguments are tidied on the way: " hi " is trimmed and signed, a missing `taskId` becomes
  // null, and a blank `artifactId` is replaced by a new id.
  it.each([
    ['tasks.claim', { target: 'todo', task: 'open' }, ['workTaskClaim', factory, 'todo', 'open', me]],
    [
      'tasks.update',
      { target: 'todo', task: 'mine', state: 'completed', note: 'done' },
      ['workTaskTransition', factory, 'todo', 'mine', 'completed', 'done'],
    ],
    [
      'tasks.update',
      { target: 'todo', task: 'open', state: 'canceled' },
      ['workTaskTransition', factory, 'todo', 'open', 'canceled', undefined],
    ],
    [
      'msg.send',
      { target: 'w2', text: ' hi ' },
      ['workMessageAppend', factory, 'w2', null, letter('[factory mail from w1] hi'), me],
    ],
    [
      'msg.send',
      { target: 'todo', text: 'hi', taskId: 'mine' },
      [
        'workMessageAppend',
        factory,
        'todo',
        'mine',
        letter('[factory mail from w1] hi', { taskId: 'mine' }),
        me,
      ],
    ],
    [
      'request.create',
      { target: 'ask', brief: 'May I?', reason: 'why', metadata: { a: [1] } },
      ['workRequestCreate', factory, 'ask', 'May I?', { a: [1] }, me, 'why'],
    ],
    [
      'artifact.publish',
      { target: 'results', parts, artifactId: ' ', task: { target: 'todo', id: 'mine' } },
      [
        'workArtifactPublish',
        factory,
        'results',
        {
          artifactId: ulid,
          parts,
          task: { kind: 'task', itemId: 'mine', sink: { canvasName: factory, nodeId: 'todo' } },
        },
        me,
      ],
    ],
  ] as const)('%s %o', async (op, args, call) => {
    const { ask, calls } = open()
    expect(await ask(op, args)).toMatchObject({ disposition: 'applied' })
    // Compares the whole list, so a second call for the same operation would fail the test as
    // well.
    expect(calls).toEqual([call])
  })

  // The disposition that the service reports has to reach the agent unchanged, next to the members
  // of the task.
  it('says when another installation has to decide', async () => {
    const data = task('open', 'submitted')
    const { ask } = open({
      answer: () => ({ ok: true, data, doc: { nodes: [], edges: [] }, revision: 'r', disposition: 'queued' }),
    })
    expect(await ask('tasks.claim', { target: 'todo', task: 'open' })).toEqual({
      ...data,
      disposition: 'queued',
    })
  })
})

// The first table holds what is refused before the work service is asked, the last one what the
// service itself refuses.
describe('refuses', () => {
  it.each([
    [
      'a missing target',
      'tasks.list',
      undefined,
      refused('InputError', { details: expect.objectContaining({ path: 'args' }) }),
    ],
    ['an unknown member', 'tasks.list', { target: 'todo', more: 1 }, refused('InputError')],
    [
      'a path for bytes',
      'artifact.publish',
      { target: 'results', parts: [{ kind: 'raw', path: '/etc/passwd' }] },
      refused('InputError'),
    ],
    [
      'a state that there is not',
      'tasks.update',
      { target: 'todo', task: 'mine', state: 'done' },
      refused('InputError'),
    ],
    ['a node out of reach', 'tasks.list', { target: 'far' }, refused('ScopeError')],
    ['a node of another kind', 'tasks.claim', { target: 'ask', task: 'question' }, refused('ScopeError')],
    [
      'the task of another agent',
      'tasks.update',
      { target: 'todo', task: 'theirs', state: 'completed' },
      refused('ClaimConflict', {
        details: expect.objectContaining({ holder: seatIdOf('w2'), caller: seatIdOf('w1') }),
      }),
    ],
    [
      'an empty message',
      'msg.send',
      { target: 'w2', text: ' \n' },
      refused('InputError', { details: { path: 'text', retryable: false } }),
    ],
    [
      'a thread that there is not',
      'msg.list',
      { target: 'ask', taskId: 'open' },
      refused('UnknownTarget', { message: 'task "open" not found' }),
    ],
  ] as const)('%s', async (_, op, args, error) => {
    const { ask, calls } = open()
    await expect(ask(op, args)).rejects.toEqual(error)
    // A refusal must come before any change: nothing may have reached the work service.
    expect(calls).toEqual([])
  })

  // Two cases: no actor reference for the node, and two with different seat ids. Neither says for
  // whom to claim, so both are refused alike.
  it.each([[[]], [[me, { ...me, seatId: seatIdOf('w2') }]]])(
    'an agent that is not one seat: %o',
    async (actorRefs) => {
      const { ask } = open({ actorRefs })
      await expect(ask('tasks.claim', { target: 'todo', task: 'open' })).rejects.toEqual(
        refused('StaleNodeRef'),
      )
    },
  )

  // One row for each way a service code is turned into a refusal. The task id "from here to there"
  // holds both words that the states are looked up by, and still "completed" and "working" must be
  // found.
  it.each<[WorkErrorCode, string, object]>([
    ['claim_contention', 'taken', { type: 'ClaimConflict' }],
    [
      'illegal_transition',
      'cannot transition task "from here to there" from completed to working',
      { type: 'InvalidTransition', details: { from: 'completed', to: 'working', retryable: false } },
    ],
    ['task_not_found', 'gone', { type: 'UnknownTarget' }],
    ['canvas_not_found', 'gone', { type: 'StaleNodeRef' }],
    ['illegal_kind', 'no queue', { type: 'ScopeError' }],
    ['too_many_questions', 'many', { type: 'Blocked', details: { retryable: true } }],
    ['not_stored', 'database is locked', { type: 'InternalError', details: { retryable: true } }],
    ['invalid', 'not here', { type: 'InputError' }],
  ])('what the work service refuses: %s', async (code, message, body) => {
    const { ask } = open({ answer: () => ({ ok: false, code, message }) })
    await expect(ask('tasks.claim', { target: 'todo', task: 'open' })).rejects.toMatchObject({
      body: { message, ...body },
    })
  })
})

// The claim is refused in both rows; the advice depends on whether the task asked for is the one
// that "w1" already has.
it.each([
  ['mine', 'it is yours: go on with it'],
  ['open', 'you have task "mine" of "todo": end it before you take another one'],
])('tells an agent that has a task what to do when it claims "%s"', async (id, next_step) => {
  const { ask } = open({ answer: () => ({ ok: false, code: 'claim_contention', message: 'busy' }) })
  await expect(ask('tasks.claim', { target: 'todo', task: id })).rejects.toEqual(
    refused('ClaimConflict', { details: { retryable: false, next_step } }),
  )
})

it('lets a paused agent read but not work', async () => {
  const { ask, calls } = open({}, { seatPaused: () => true })
  await expect(ask('tasks.list', { target: 'todo' })).resolves.toBeDefined()
  // No arguments are passed: the pause has to be noticed before they are decoded, or this would be
  // an `InputError`. Taking the names from the list covers operations added later.
  for (const op of WORK_OP_NAMES.filter(changesWork)) await expect(ask(op)).rejects.toEqual(refused('Paused'))
  expect(calls).toEqual([])
})

// Three claims, two notes: a failed store gives false, a success gives true, and lost contention
// gives none, since it tells nothing about storing.
it('notes whether the work of an agent could be stored, and nothing of what it may not do', async () => {
  const answers: (WorkErrorCode | 'ok')[] = ['not_stored', 'claim_contention', 'ok']
  const markStored = vi.fn()
  for (const code of answers) {
    const answer = code === 'ok' ? {} : { answer: () => ({ ok: false, code, message: '' }) as const }
    // Two of the three claims are refused, and only the notes matter here, so the rejection is
    // dropped.
    await open(answer, { markStored })
      .ask('tasks.claim', { target: 'todo', task: 'open' })
      .catch(() => {})
  }
  const seat = { canvasName: factory, nodeId: 'w1' }
  expect(markStored.mock.calls).toEqual([
    [seat, false],
    [seat, true],
  ])
})

// The block must keep the trimmed brief and the id of the new request, because later refusals are
// built from it.
it('stops an agent that has asked the operator until the answer is there', async () => {
  const { ask, blocks } = open()
  expect(await ask('request.escalate', { target: 'ask', brief: ' Which one? ' })).toMatchObject({
    request: { id: 'r1' },
    disposition: 'applied',
    blocked: true,
    stop_directive: { message: 'wait for r1' },
  })
  expect(blocks.get('w1')).toMatchObject({
    canvasName: factory,
    nodeId: 'w1',
    requestId: 'r1',
    target: 'ask',
    brief: 'Which one?',
  })
  // Even a read is refused while the block stands, and the refusal names the request that is
  // waited for.
  await expect(ask('tasks.list', { target: 'todo' })).rejects.toEqual(
    refused('Blocked', {
      message: 'wait for r1',
      details: expect.objectContaining({ requestId: 'r1', target: 'ask', retryable: true }),
    }),
  )
  // Onboard is answered before the block is looked at, so a waiting agent can still learn its
  // place and task.
  await expect(ask('onboard')).resolves.toBeDefined()
  blocks.clear()
  await expect(ask('tasks.list', { target: 'todo' })).resolves.toBeDefined()
})
