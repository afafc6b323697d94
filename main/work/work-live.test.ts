/*
 * Drives the work operations end to end against one factory that is opened on a temporary
 * directory, and compares the results, the canvases and the stored state. Tasks, claims and queued
 * commands pile up from test to test, so the order matters: the first test expects to find its
 * task alone on the node, and a later one counts a single pending command. The removal of the
 * station's role comes after the tests that still need one. The last table calls a check directly
 * and needs no factory.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { Effect } from 'effect'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { agent } from '../../shared/canvas/fixtures.ts'
import { findNode } from '../../shared/canvas/work-target.ts'
import type { WorkCallResult } from '../../shared/ipc/records/canvas.ts'
import { stripRuntimeWorkProjection } from '../../shared/work/canvas-projection.ts'
import { LockPatience, openConnection } from '../state/index.ts'
import { done, letter, openFactory } from './factory.fixture.ts'
import type { OpenFactory } from './factory.fixture.ts'
import { requireReachableMailbox } from './work-board.ts'
import type { WorkStation } from './work-station.ts'

/**
 * Tests open a second connection, and once a second factory, on this same directory, so they meet
 * the same database.
 */
const home = mkdtempSync('/tmp/wl-')
let factory: OpenFactory
let work: OpenFactory['work']
beforeAll(async () => {
  factory = await openFactory(home)
  work = factory.work
})
afterAll(async () => {
  await factory.close()
  rmSync(home, { recursive: true })
})

/**
 * Hands back the whole result. A refused call still succeeds as an Effect, so refusals arrive here
 * as values with ok: false and do not reject the promise.
 */
const answer = <Item>(operation: Effect.Effect<WorkCallResult<Item>>) => Effect.runPromise(operation)
const newTask = (text = 'Do it', nodeId = 'todo') => done(work.workTaskCreate('factory', nodeId, text))
/**
 * Reads only the first part of each message, which is enough because the messages here have one
 * text part each.
 */
const texts = (task: { readonly history: readonly { readonly parts: readonly object[] }[] }) =>
  task.history.map(({ parts }) => (parts[0] as { text: string }).text)

it('takes a task from the operator to its end', async () => {
  const actor = factory.actor('w1')
  const { id } = await newTask(' Build it ')
  // Describing replaces the brief instead of adding to the thread: the history further down starts
  // with 'Build it well', and 'Build it' is gone.
  await done(work.workTaskDescribe('factory', 'todo', id, 'Build it well'))
  expect(await done(work.workTaskClaim('factory', 'todo', id, actor))).toMatchObject({
    state: 'working',
    claimedBy: actor.seatId,
  })
  await done(work.workMessageAppend('factory', 'todo', id, letter('half way', id), actor))
  // The note becomes a message of the thread, and so does the answer that follows, which also
  // takes the task back to working.
  await done(work.workTaskTransition('factory', 'todo', id, 'input-required', 'Which colour?'))
  await done(work.workTaskRespond('factory', 'todo', id, 'Blue', 'working'))
  const artifact = {
    artifactId: 'a1',
    parts: [],
    task: { kind: 'task', itemId: id, sink: { canvasName: 'factory', nodeId: 'todo' } },
  } as const
  const parts = [{ kind: 'text', text: 'blue' }] as const
  await done(work.workArtifactPublish('factory', 'results', { ...artifact, parts }, actor))

  // The note is nothing but blanks, so the transition adds no message: the history stays at four
  // texts.
  const last = await answer(work.workTaskTransition('factory', 'todo', id, 'completed', '  '))
  expect(last).toMatchObject({ ok: true, disposition: 'applied', data: { id, state: 'completed' } })
  // Only narrows the type; a refusal has already failed the expectation above.
  if (!last.ok) return
  expect(texts(last.data)).toEqual(['Build it well', 'half way', 'Which colour?', 'Blue'])
  // The item on the canvas must equal the returned one, but the time of its end differs from run
  // to run, so only its type is checked.
  const listed = { ...last.data, endedAt: expect.any(String) }
  expect(findNode(last.doc, 'todo')!.devev!.tasks!.items).toEqual([listed])
  expect(findNode(last.doc, 'results')!.devev!.artifacts!.items).toMatchObject([{ artifactId: 'a1' }])
})

it('takes a request from an agent to its answer', async () => {
  const raiser = factory.actor('w2')
  const { id } = await done(
    work.workRequestCreate('factory', 'ask', 'May I?', undefined, raiser, 'It costs money'),
  )
  await done(work.workMessageAppend('factory', 'ask', id, letter('It is cheap', id), raiser))
  // The answer is trimmed and kept twice, as the response and as the last message. The reason
  // given at creation stays in a field of its own and never enters the thread.
  const resolved = await done(work.workRequestResolve('factory', 'ask', id, ' Yes ', 'completed'))
  expect(resolved).toMatchObject({ state: 'completed', response: 'Yes', reason: 'It costs money' })
  expect(texts(resolved)).toEqual(['May I?', 'It is cheap', 'Yes'])
})

describe('work on another machine', () => {
  it('waits there for its owner', async () => {
    const created = await answer(work.workTaskCreate('factory', 'far', 'Over there'))
    expect(created).toMatchObject({ ok: true, disposition: 'queued', data: { state: 'submitted' } })
    // The queued answer carries the task as built here, but the canvas does not list it, since
    // this installation has stored only a command.
    expect(created.ok && findNode(created.doc, 'far')!.devev?.tasks).toBeUndefined()
    const { counts, pending } = await Effect.runPromise(work.commandStatus)
    expect(counts).toEqual({ pending: 1, applied: 0, rejected: 0 })
    expect(pending[0]!.command.body).toMatchObject({ operation: 'task.create' })
  })

  it('is offered to an agent only while its machine is connected', async () => {
    const { id } = await newTask()
    // Takes the factory as an argument, so that the same claim on the same task can be tried
    // without a live session and then with one.
    const offer = ({ work, actor }: OpenFactory) =>
      answer(work.workTaskClaim('factory', 'todo', id, actor('away')))
    const message = 'Remote Station does not have a live session'
    expect(await offer(factory)).toEqual({ ok: false, code: 'invalid', message })
    // The session is asked for before anything is reserved, so the refused offer leaves no claim
    // behind.
    expect(await Effect.runPromise(factory.repository.pendingClaims)).toEqual([])

    // A second factory on the same database whose registry accepts every peer and runs the
    // operation as it is.
    const connected = await openFactory(home, {
      require: (hostId, installationId) => Effect.succeed({ hostId, installationId }),
      withSession: (_peer, operation) => operation,
    })
    expect(await offer(connected)).toMatchObject({ disposition: 'queued', data: { id, state: 'submitted' } })
    // The first offer left the task submitted but reserved it, so the second one meets that
    // reservation.
    expect(await offer(connected)).toMatchObject({ code: 'claim_contention' })
    await connected.close()
  })
})

/**
 * Both tasks exist before the first claim, which gives "w2" an active task. The second claim is
 * returned without being run; the table runs it and expects the refusal.
 */
const busy = async () => {
  const [first, second] = [await newTask(), await newTask()]
  await done(work.workTaskClaim('factory', 'todo', first.id, factory.actor('w2')))
  return work.workTaskClaim('factory', 'todo', second.id, factory.actor('w2'))
}
const raise = (by: string, to = 'ask') =>
  work.workRequestCreate('factory', to, 'May I?', undefined, factory.actor(by))
/**
 * With null in place of a task id the letter is meant for the inbox of the node.
 */
const mail = (from: string, to: string) =>
  work.workMessageAppend('factory', to, null, letter('hello'), factory.actor(from))

// Each row holds the code, the message and the call that provokes them. Some calls first prepare
// what they need, such as a fresh task that cannot go from submitted to working without a claim.
// The oversized brief has 300,000 letters, which alone exceed the 262,144 bytes allowed.
it.each<[code: string, message: string | RegExp, operation: () => unknown]>([
  [
    'invalid',
    'canvas "nowhere" is not in the active portfolio',
    () => work.workTaskCreate('nowhere', 'todo', 'x'),
  ],
  ['node_not_found', 'node "gone" not found', () => work.workTaskCreate('factory', 'gone', 'x')],
  ['illegal_kind', /expected task$/, () => work.workTaskCreate('factory', 'ask', 'x')],
  ['task_not_found', 'task "t" not found', () => work.workTaskDescribe('factory', 'todo', 't', 'x')],
  [
    'illegal_transition',
    /from submitted to working$/,
    async () => work.workTaskTransition('factory', 'todo', (await newTask()).id, 'working'),
  ],
  ['claim_contention', /already owns active task/, busy],
  [
    'invalid',
    'Work record exceeds 262144 encoded bytes',
    () => work.workTaskCreate('factory', 'todo', 'x'.repeat(300_000)),
  ],
  [
    'invalid',
    /completed or rejected/,
    async () => work.workRequestResolve('factory', 'ask', (await done(raise('w1'))).id, 'Go on', 'working'),
  ],
  ['invalid', /^missing edge between "w2" and "far"|is not visible from "w2"/, () => mail('w2', 'far')],
  [
    'invalid',
    'request.create must originate on the installation that owns actor "away"',
    () => raise('away'),
  ],
  [
    'invalid',
    'agent "away" runs on host "studio"; mail reaches only agents on the Ruvoded Center',
    () => mail('w1', 'away'),
  ],
  [
    'invalid',
    'actor "w1" does not identify exactly one compiled actor seat in the current projection',
    () => {
      // Mixes two seats: everything says "w1" except the seat id, which belongs to "w2".
      const actor = { ...factory.actor('w1'), seatId: factory.actor('w2').seatId }
      return work.workArtifactPublish('factory', 'results', { artifactId: 'a', parts: [] }, actor)
    },
  ],
])('refuses as %s: %s', async (code, message, operation) => {
  // A row may give an Effect or a promise of one; await accepts both.
  const refusal = await answer((await operation()) as Effect.Effect<WorkCallResult>)
  // stringMatching turns a plain string into a pattern too, so it may match just a part of the
  // message.
  expect(refusal).toEqual({ ok: false, code, message: expect.stringMatching(message) })
})

it('does not blame the call when another program has locked the database', async () => {
  const other = openConnection(join(home, 'orlend.db'))
  // Takes the write lock without writing anything, so others can still read but cannot write.
  other.exec('BEGIN IMMEDIATE')
  const create = work.workTaskCreate('factory', 'todo', 'x')
  const message = 'database is locked'
  expect(await answer(Effect.provideService(create, LockPatience, 10))).toEqual({
    ok: false,
    code: 'not_stored',
    message,
  })
  // Closing rolls back the open transaction and frees the lock; the new task then proves that the
  // refused call did no lasting harm.
  other.close()
  await newTask()
})

it('does not ask to try again what the database never takes', async () => {
  const sql = (text: string) =>
    Effect.runPromise(factory.state.transaction('test', (db) => void db.run(text)))
  // A TEMP trigger exists only on the connection that made it, so it has to be created through the
  // factory's own state.
  await sql(
    `CREATE TEMP TRIGGER never BEFORE INSERT ON work_tasks BEGIN SELECT RAISE(ABORT, 'not like this'); END`,
  )
  const refusal = await answer(work.workTaskCreate('factory', 'todo', 'x'))
  // Dropped before the expectation, so that a failure there does not leave the trigger in the way
  // of later tests.
  await sql('DROP TRIGGER never')
  expect(refusal).toEqual({ ok: false, code: 'invalid', message: 'not like this' })
})

it('decides anew what waited behind a save of the canvas', async () => {
  const other = openConnection(join(home, 'orlend.db'))
  other.exec('BEGIN IMMEDIATE')
  const { doc } = await factory.run(factory.canvases.read('factory'))
  // Moving each node makes the save a real change, so a decision based on the canvas before it is
  // out of date.
  const moved = { ...doc, nodes: doc.nodes.map((node) => ({ ...node, x: node.x + 1 })) }
  // Started but not awaited, because it cannot finish while the lock is held. It has to start
  // before the task is created to be ahead of it.
  const saved = factory.run(factory.canvases.write('factory', stripRuntimeWorkProjection(moved)))
  const created = newTask('Still to be done')
  // Leaves both calls time to get as far as the lock before it is released.
  await setTimeout(100)
  other.close()
  await saved
  expect(await created).toMatchObject({ state: 'submitted' })
})

it('changes nothing on a station without a role', async () => {
  const remove = factory.state.transaction('test', (db) => db.run('DELETE FROM station_configuration'))
  await Effect.runPromise(remove)
  expect(await answer(work.workTaskCreate('factory', 'todo', 'x'))).toEqual({
    ok: false,
    code: 'invalid',
    message: 'station role is not configured; choose Ruvoded Center or Remote before mutating work',
  })
  // Reading the status needs no role, and the command queued for the other machine is still
  // pending.
  expect((await Effect.runPromise(work.commandStatus)).counts.pending).toBeGreaterThan(0)
})

it.each([
  ['command-center', 'local', undefined],
  ['command-center', 'studio', 'refused'],
  // Those of the Ruvoded Center, which knows best.
  ['remote', 'local', undefined],
  ['remote', 'studio', 'refused'],
] as const)('on a %s mail to an agent on "%s" is %s', (role, host, refusal) => {
  const target = agent('reader', { host, terminal: { bindingId: 'b', harness: 'claude' } })
  // Puts the remote station on "studio", so its last row concerns an agent on the station's own
  // host. It is refused all the same: what counts is the Ruvoded Center, not the sender's machine.
  const hostId = role === 'remote' ? 'studio' : 'local'
  const configuration = { role, hostId } as WorkStation['configuration']
  const send = () => requireReachableMailbox(target, { configuration })
  if (refusal) expect(send).toThrow('mail reaches only agents on the Ruvoded Center')
  else send()
})
