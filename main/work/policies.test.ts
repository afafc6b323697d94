/*
 * Tries the policies against one shared canvas, once for what they build and once for how they
 * refuse. Small helpers fill in the canvas, the usual node and fresh ids, so that a case names
 * just what matters to it. The cases can share the canvas because a policy returns a changed copy
 * and leaves the document alone. The limits on open questions need many or long requests and build
 * canvases of their own.
 */
import { describe, expect, it } from 'vitest'
import { agent, canvas, inbox, note, queue, region, seatOf, task } from '../../shared/canvas/fixtures.ts'
import type { Artifact, Message, Task } from '../../shared/work/types.ts'
import * as policies from './policies.ts'
import type { WorkIds } from './policies.ts'

/**
 * The retired key is there with the value null: its presence alone must be enough for a refusal.
 */
const retired: Task = { ...task('old', 'working', 'coder'), metadata: { claimedBy: null } }
/**
 * Kept in a constant because the canvas below needs its first message again, with two more behind
 * it.
 */
const talked = task('talked', 'working', 'coder')
const later = (messageId: string): Message => ({ messageId, role: 'agent', parts: [] })
const published: Artifact = { artifactId: 'report', parts: [{ kind: 'text', text: 'All well' }] }

/**
 * The blank label and the spaces around "Build" are meant: the cases below expect the contexts
 * "unnamed" and "Build". The inbox at x 500 belongs to the second region, while the tasks and the
 * coder belong to the first.
 */
const doc = canvas([
  region('unnamed', { label: ' ', width: 300 }),
  region('build', { label: ' Build ' }),
  agent('coder'),
  queue('tasks', [
    task('new', 'submitted'),
    task('busy', 'working', 'coder'),
    task('asks', 'input-required', 'coder'),
    task('done', 'completed'),
    { ...talked, history: [...talked.history, later('m1'), later('m2')] },
    { ...task('silent', 'submitted'), history: [] },
    retired,
  ]),
  inbox(
    'requests',
    [
      task('ask', 'input-required', 'coder'),
      task('login', 'auth-required', 'coder'),
      task('told', 'completed', 'coder'),
    ],
    { x: 500 },
  ),
  note('library', { entity: { kind: 'artifacts' }, artifacts: { items: [published] } }, { x: 5000 }),
  note('plain', undefined, { x: 5000 }),
])

/**
 * Items and messages share one counter, so a new task is "item-1" and its first message
 * "message-2". Where no item id is drawn, the message is "message-1". Each helper call starts a
 * new counter.
 */
function counting(): WorkIds {
  let count = 0
  return { id: () => `item-${++count}`, messageId: () => `message-${++count}` }
}

/**
 * The cast lets a case pass metadata that the types would not allow, such as a retired claim.
 */
const create = (nodeId: string, text: string, metadata?: object, reason?: string) =>
  policies.workTaskCreate(doc, 'factory', nodeId, text, metadata as {}, counting(), reason)
const describeTask = (taskId: string, text = 'Do better') =>
  policies.workTaskDescribe(doc, 'factory', 'tasks', taskId, text, counting())
const move = (taskId: string, state: Task['state'], text?: string) =>
  policies.workTaskTransition(doc, 'factory', 'tasks', taskId, state, text, counting())
/**
 * The spaces in the default text show that answers are trimmed.
 */
const respond = (taskId: string, disposition: Task['state'], text = ' Yes ') =>
  policies.workTaskRespond(doc, 'factory', 'tasks', taskId, text, disposition, counting())
const raise = (text: string, metadata?: object) =>
  policies.workRequestCreate(doc, 'factory', 'requests', text, metadata as {}, counting(), seatOf('coder'))
const resolve = (requestId: string, disposition: Task['state'] = 'completed', text = ' Yes ') =>
  policies.workRequestResolve(doc, 'factory', 'requests', requestId, text, disposition, counting())
/**
 * Without a context the key is still there, with the value undefined, and the policy has to fall
 * back to the region.
 */
const send = (nodeId: string, taskId?: string, contextId?: string) =>
  policies.workMessageAppend(doc, 'factory', nodeId, taskId, { ...later('mail'), contextId })
const publish = (change: Partial<Artifact>, nodeId = 'library') =>
  policies.workArtifactPublish(doc, 'factory', nodeId, { ...published, artifactId: 'next', ...change })
/**
 * The part of an artifact that links it to a task. By default it points to the queue of the same
 * canvas.
 */
const about = (itemId: string, nodeId = 'tasks', canvasName = 'factory') => ({
  task: { kind: 'task' as const, itemId, sink: { canvasName, nodeId } },
})

describe('builds', () => {
  it('a task', () => {
    // Strict equality also fails on keys that hold undefined, so this proves that a blank reason
    // leaves no `reason` key behind. Only the outer white space goes; the line break inside the
    // brief stays.
    expect(create('tasks', ' \n Paint it\nred \n', { title: 'Paint' }, ' ')).toStrictEqual({
      task: {
        id: 'item-1',
        state: 'submitted',
        history: [
          {
            messageId: 'message-2',
            role: 'user',
            parts: [{ kind: 'text', text: 'Paint it\nred' }],
            contextId: 'unnamed',
            taskId: 'item-1',
          },
        ],
        metadata: { title: 'Paint' },
      },
    })
  })

  it('a request, held by its raiser', () => {
    // The request gets its holder at once, whereas a new task has none.
    expect(raise('Which colour?').task).toMatchObject({
      state: 'input-required',
      claimedBy: seatOf('coder').seatId,
      history: [{ contextId: 'Build', taskId: 'item-1' }],
    })
  })

  it('a new brief above the same thread', () => {
    // "message-1" is the new brief in the place of the old one; "m1" and "m2" follow unchanged and
    // in order.
    expect(describeTask('talked').task.history.map(({ messageId }) => messageId)).toEqual([
      'message-1',
      'm1',
      'm2',
    ])
    // With no brief to replace, the new one becomes the whole history.
    expect(describeTask('silent').task.history).toHaveLength(1)
  })

  it('a note of the agent, where there is one', () => {
    const noted = move('busy', 'working', ' half done ').task
    expect(noted.history[1]).toMatchObject({ role: 'agent', parts: [{ text: 'half done' }], taskId: 'busy' })
    // A blank note adds nothing: the one message left is the brief.
    expect(move('busy', 'completed', ' ').task.history).toHaveLength(1)
  })

  it("the operator's answer", () => {
    const answered = respond('asks', 'working').task
    expect(answered).toMatchObject({ state: 'working', history: [{}, { role: 'user' }] })
    // Only a resolved request keeps its answer in `response` as well as in the thread.
    expect(answered).not.toHaveProperty('response')
    expect(resolve('ask').task).toMatchObject({
      state: 'completed',
      response: 'Yes',
      claimedBy: seatOf('coder').seatId,
      history: [{}, { role: 'user', taskId: 'ask' }],
    })
  })

  it('mail with a context, and messages to threads in any state', () => {
    expect(send('coder').message).toMatchObject({ contextId: 'unnamed' })
    // An empty task id counts as none, so this goes to the agent's inbox and not to a thread.
    expect(send('coder', '', ' mine ').message).toMatchObject({ contextId: 'mine' })
    expect(send('coder', '').message).not.toHaveProperty('taskId')
    // "told" is completed and still takes a message.
    expect(send('requests', 'told').message).toMatchObject({ taskId: 'told', contextId: 'Build' })
  })

  it('an artifact, whose id counts as it is written', () => {
    // The leading space makes this another id than the published "report", and it must come back
    // untrimmed.
    expect(publish({ artifactId: ' report', ...about('busy') }).artifact.artifactId).toBe(' report')
  })
})

const transition = 'illegal_transition: cannot'
const claimMetadata = 'invalid: metadata.claimedBy is retired; use Task.claimedBy'

// Several rows break two rules at once and so fix the order of the checks. A missing node wins
// over an empty brief, an empty brief over retired metadata, and an empty text over a missing
// task.
it.each<[refusal: string, operation: () => unknown]>([
  ['node_not_found: node "gone" not found', () => create('gone', '')],
  ['illegal_kind: node "plain" kind is none; expected task', () => create('plain', '')],
  ['invalid: brief must be non-empty', () => create('tasks', ' \n', { claimedBy: null })],
  [claimMetadata, () => create('tasks', 'x', { claimedBy: null })],
  ['invalid: brief must be non-empty', () => describeTask('gone', ' ')],
  ['task_not_found: task "gone" not found', () => describeTask('gone')],
  [`${transition} re-describe task "done" in terminal state completed`, () => describeTask('done')],
  [`${transition} transition task "new" from submitted to working`, () => move('new', 'working')],
  [claimMetadata, () => move('old', 'submitted')],
  ['invalid: response text must be non-empty', () => respond('gone', 'working', '')],
  [`${transition} respond to task "busy" in state working`, () => respond('busy', 'working')],
  [
    `${transition} transition task "asks" from input-required to input-required`,
    () => respond('asks', 'input-required'),
  ],
  [
    'invalid: This is no longer what the worker asks. Read its new question, then answer that.',
    () => policies.workTaskRespond(doc, 'factory', 'tasks', 'asks', 'Yes', 'working', counting(), 'earlier'),
  ],
  [claimMetadata, () => raise('x', { claimedBy: 1 })],
  ['task_not_found: task "gone" not found', () => resolve('gone')],
  [`${transition} resolve request "login" in state auth-required`, () => resolve('login')],
  [
    `${transition} transition request "ask" from input-required to submitted`,
    () => resolve('ask', 'submitted'),
  ],
  ['illegal_kind: node "tasks" kind is task; expected an actor inbox', () => send('tasks')],
  ['illegal_kind: node "coder" kind is agent; expected task|requests', () => send('coder', 'busy')],
  ['task_not_found: task "busy" not found', () => send('requests', 'busy')],
  [claimMetadata, () => send('tasks', 'old')],
  ['illegal_kind: node "tasks" kind is task; expected artifacts', () => publish({}, 'tasks')],
  ['invalid: artifactId must be non-empty', () => publish({ artifactId: ' ', parts: [] })],
  ['invalid: artifact must have at least one part', () => publish({ parts: [] })],
  [
    'invalid: artifact task reference must belong to the artifact canvas',
    () => publish(about('busy', 'gone', 'other')),
  ],
  ['node_not_found: node "gone" not found', () => publish(about('busy', 'gone'))],
  ['illegal_kind: node "requests" kind is requests; expected task', () => publish(about('ask', 'requests'))],
  ['task_not_found: task "gone" not found', () => publish(about('gone'))],
  ['invalid: task "new" must be claimed before artifact linkage', () => publish(about('new'))],
  ['invalid: artifact "report" already exists', () => publish({ artifactId: 'report' })],
])('refuses with %s', (refusal, operation) => {
  // Stays undefined when the operation does not throw, and then the first expectation fails.
  let refused: unknown
  try {
    operation()
  } catch (error) {
    refused = error
  }
  expect(refused).toBeInstanceOf(policies.WorkError)
  const { code, message } = refused as policies.WorkError
  // Code and message are compared as one string, in the form in which the table writes them.
  expect(`${code}: ${message}`).toBe(refusal)
})

// "login" waits for a sign-in and blocks like an open question. "removed" is the id of no request
// at all.
it.each([
  ['ask', true],
  ['login', true],
  ['told', false],
  ['removed', false],
])('a seat that waits for request %s is still blocked: %s', (requestId, blocked) => {
  expect(policies.requestStillBlocking(doc, { target: 'requests', requestId })).toBe(blocked)
  // Once the node is gone, the seat is free whatever the request was.
  expect(policies.requestStillBlocking(doc, { target: 'deleted', requestId })).toBe(false)
})

it('lets an agent ask again only when some of its hundred questions are answered', () => {
  // Exactly as many as the limit allows, with the ids "0" to "99". `ask` exchanges the first of
  // them.
  const asked = Array.from({ length: 100 }, (_, index) => task(`${index}`, 'input-required', 'coder'))
  // The open questions lie in another inbox than the new one, which shows that the limit holds for
  // the whole canvas and not for each node.
  const ask = (first: Task, raiser = 'coder') =>
    policies.workRequestCreate(
      canvas([inbox('requests'), inbox('others', [first, ...asked.slice(1)])]),
      'factory',
      'requests',
      'May I?',
      undefined,
      counting(),
      seatOf(raiser),
    )
  expect(() => ask(asked[0]!)).toThrow(expect.objectContaining({ code: 'too_many_questions' }))
  // Another agent has no open questions of its own and may ask.
  expect(ask(asked[0]!, 'tester').task.state).toBe('input-required')
  // One of the hundred is completed, so 99 are open and one more fits.
  expect(ask(task('0', 'completed', 'coder')).task.state).toBe('input-required')
})

it('lets an agent ask and add no more once its open questions are longer than anybody reads', () => {
  // Four of these make 800,000 characters and stay below the limit of 1,000,000 with the JSON
  // around them. Five reach it with their text alone, and the JSON takes them over it.
  const parts = [{ kind: 'text', text: 'x'.repeat(200_000) }] as const
  const long = (index: number): Task => {
    const question = task(`${index}`, 'input-required', 'coder')
    return { ...question, history: [{ ...question.history[0]!, parts }] }
  }
  const ask = (count: number, raiser = 'coder') => {
    const doc = canvas([
      inbox(
        'requests',
        Array.from({ length: count }, (_, index) => long(index)),
      ),
    ])
    const place = [doc, 'factory', 'requests'] as const
    // Adding to the thread of an open question obeys the same limit as asking, so with four
    // questions both calls must pass.
    policies.workMessageAppend(...place, '0', later('m'))
    return policies.workRequestCreate(...place, 'May I?', undefined, counting(), seatOf(raiser))
  }
  expect(ask(4).task.state).toBe('input-required')
  expect(() => ask(5)).toThrow(expect.objectContaining({ code: 'too_many_questions' }))
})
