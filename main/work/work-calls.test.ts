/*
 * Exercises the operator's calls against a real factory in a temporary home, with only the
 * settings replaced. The tests follow a task from creation through claim and answer, and check
 * that refusals come back as results instead of rejected promises. Each test opens its own
 * factory, but the authoring gate is shared by the module and has to be restored by the test that
 * closes it.
 */
import { Effect } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import type { StationRole } from '../../shared/settings/types.ts'
import type { TaskState } from '../../shared/work/types.ts'
import { mainAuthoringGate } from '../canvas/authoring-gate.ts'
import { temporaryHome } from '../state/home.fixture.ts'
import { SettingsService } from '../state/settings-service.ts'
import { openFactory } from './factory.fixture.ts'
import { workCalls } from './work-calls.ts'

async function openCalls() {
  const factory = await openFactory(temporaryHome())
  onTestFinished(factory.close)
  // One mutable object that the settings read anew on every get, so a test can change the role
  // between two calls.
  const station = { role: 'command-center' as StationRole }
  const settings = {
    get: Effect.sync(() => ({ ...defaultSettings(), station })),
  } as unknown as SettingsService['Service']
  const calls = workCalls((operation) =>
    factory.run(Effect.provideService(operation, SettingsService, settings)),
  )
  return { calls, station, actor: factory.actor }
}
/**
 * The calls ignore their page argument, so undefined will do.
 */
const page = undefined as never

test('the operator gives a task to an agent by the node of the agent', async () => {
  const { calls, actor } = await openCalls()
  const created = await calls.workTaskCreate(page, 'factory', 'todo', 'Do it', { urgent: true })
  if (!created.ok) throw new Error(created.message)
  const claim = (agent: string) => calls.workTaskClaim(page, 'factory', 'todo', created.data.id, agent)
  expect(await claim('todo')).toEqual({
    ok: false,
    code: 'invalid',
    message: 'actor "todo" does not identify exactly one compiled actor seat in the current projection',
  })
  const { seatId } = actor('w1')
  expect(await claim('w1')).toMatchObject({
    data: { state: 'working', claimedBy: seatId, metadata: { urgent: true } },
  })
})

test('a task that waited for the operator goes on with an answer, also without a word of his', async () => {
  const { calls, actor } = await openCalls()
  const created = await calls.workTaskCreate(page, 'factory', 'todo', 'Do it')
  if (!created.ok) throw new Error(created.message)
  const { id } = created.data
  const move = (state: TaskState) => calls.workTaskTransition(page, 'factory', 'todo', id, state)
  await calls.workTaskClaim(page, 'factory', 'todo', id, 'w1')
  await move('input-required')
  // No note was given, so the answer falls back to "Go on." and is addressed to the seat that
  // holds the task.
  expect(await move('working')).toMatchObject({
    data: {
      state: 'working',
      history: [{}, { role: 'user', parts: [{ text: 'Go on.' }], metadata: { toSeat: actor('w1').seatId } }],
    },
  })
  // The length is still 2: this move is a plain transition and adds no message to the history.
  expect(await move('completed')).toMatchObject({ data: { history: { length: 2 } } })
})

test('whatever goes wrong is a result that the operator can read', async () => {
  const { calls, station } = await openCalls()
  const create = (metadata?: object) =>
    calls.workTaskCreate(page, 'factory', 'todo', 'Do it', metadata as never)
  const refusal = (message: unknown) => ({ ok: false, code: 'invalid', message })
  expect(await create([])).toEqual(refusal(expect.stringContaining('metadata')))

  // Makes the gate refuse authoring. Draining and recovering with the same epoch opens it again;
  // without that, the last check would meet the gate's refusal instead of the one for a remote.
  const { epoch } = mainAuthoringGate.beginPrecommit()
  expect(await create()).toEqual(refusal(expect.stringMatching(/refused ipc.work.task-create$/)))
  await mainAuthoringGate.drain(epoch)
  mainAuthoringGate.recover(epoch)

  station.role = 'remote'
  expect(await create()).toEqual(refusal('Operator work authoring is available only on the Ruvoded Center.'))
})
