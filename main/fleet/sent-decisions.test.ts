/*
 * Checks what becomes of decisions the center takes about work on another machine, from waiting to
 * be sent until they arrive or are refused. `openTask` prepares a pair with one task known to
 * both; each test then changes one side or both, and the next `connect` lets them exchange what
 * happened. `sent` and `all` show what is still listed for the machine.
 */
import { expect, it } from 'vitest'
import { canvas } from '../../shared/canvas/fixtures.ts'
import type { TaskState } from '../../shared/work/types.ts'
import { done, factory } from '../work/factory.fixture.ts'
import { sentWorkCalls } from '../work/sent-work.ts'
import { openPair } from './api/stations.fixture.ts'
import type { OpenStation } from './api/stations.fixture.ts'

/** A task on the Remote, in the hands of its agent, of which the Ruvoded Center knows. */
async function openTask() {
  const pair = await openPair()
  const { center, remote, connect } = pair
  const { id } = await done(remote.work.workTaskCreate('factory', 'far', 'Paint the door'))
  await connect()
  const move = ({ work }: OpenStation, state: TaskState, note?: string) =>
    done(work.workTaskTransition('factory', 'far', id, state, note))
  // Looks at the first task only, so it suits tests in which the canvas node has a single one.
  const stateIn = async ({ run, repository }: OpenStation) =>
    (await run(repository.readSnapshot('factory', 'far'))).tasks.items[0]!.state
  // Without `told`, refusals stay out of the list. With it, they are included except for the ids
  // it names, so an empty array asks for every refusal not yet told.
  const all = (told?: readonly string[]) => sentWorkCalls(center.run).workSent(undefined as never, told)
  const sent = async (told?: readonly string[]) =>
    (await all(told)).map(({ hostId, isRemoved, state, refusal }) => ({
      hostId,
      isRemoved,
      state,
      why: refusal?.why,
    }))
  return { ...pair, id, move, stateIn, all, sent }
}

it('a cancel also reaches a task that has changed meanwhile', async () => {
  const { center, remote, connect, id, move, stateIn, sent } = await openTask()
  await move(center, 'canceled')
  // `toEqual` passes over undefined properties, so this also states that the entry has no
  // `isRemoved` and no `why`.
  expect(await sent()).toEqual([{ hostId: 'studio', state: 'canceled' }])
  await done(remote.work.workTaskDescribe('factory', 'far', id, 'Paint the door green'))
  await connect()
  expect(await stateIn(remote)).toBe('canceled')
  expect(await stateIn(center)).toBe('canceled')
  expect(await sent([])).toEqual([])
})

it('what a machine refuses can be told, until somebody has told it, whatever the clocks say', async () => {
  const { center, remote, connect, move, stateIn, all, sent } = await openTask()
  await move(center, 'canceled')
  // Both sides now hold a different end for the same task. The machine that owns the work wins,
  // and the center takes over `completed`.
  await move(remote, 'completed')
  await connect()
  expect(await stateIn(center)).toBe('completed')
  const why = 'it had changed there in the meantime'
  expect(await sent()).toEqual([])
  expect(await sent([])).toEqual([{ hostId: 'studio', state: 'canceled', why }])
  const told = (await all([])).map(({ id }) => id)
  expect(await sent(told)).toEqual([])
})

it.each([
  ['its queue', () => canvas(factory.nodes.filter(({ id }) => id !== 'far'))],
  ['its canvas', undefined],
])('a new task that finds %s deleted is known to have no form any more', async (_, left) => {
  const { center, connect, all } = await openTask()
  await done(center.work.workTaskCreate('factory', 'far', 'Mend the gate'))
  const { write, remove } = center.canvases
  // Both cases take away the place the new task belongs to before the machine has heard of it: one
  // drops the node `far`, the other the whole canvas.
  await center.run<unknown, unknown>(left ? write('factory', left()) : remove('factory'))
  await connect()
  expect(await all([])).toMatchObject([{ refusal: { title: 'Mend the gate' }, isWithoutCard: true }])
})

it('what is decided about the work of a machine that was removed reaches it when it is added again', async () => {
  const { center, remote, connect, move, stateIn, sent } = await openTask()
  await center.run(center.targets.remove('studio'))
  await move(center, 'canceled')
  expect(await sent()).toEqual([{ hostId: 'studio', isRemoved: true, state: 'canceled' }])
  // The same host id and installation id are bound again, which lets the waiting cancel find its
  // machine.
  await center.run(center.targets.bind({ hostId: 'studio', stationInstallationId: remote.id }))
  await connect()
  expect(await stateIn(remote)).toBe('canceled')
  expect(await sent([])).toEqual([])
})
