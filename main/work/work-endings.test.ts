import { Effect } from 'effect'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { WorkPlace } from '../../shared/ipc/records/canvas.ts'
import { temporaryHome } from '../state/home.fixture.ts'
import { done, openFactory } from './factory.fixture.ts'
import type { OpenFactory } from './factory.fixture.ts'
import { workEndings } from './work-endings.ts'

let factory: OpenFactory
let connected: boolean
const letGo = vi.fn()
/**
 * Answers the same letGo each time, so the tests can tell when the nodes are released.
 */
const rest = vi.fn(async (_nodes: readonly unknown[]) => letGo)
let endings: ReturnType<typeof workEndings>

beforeEach(async () => {
  // Sessions with the other machine merely run the operation here, so nothing over there ever
  // confirms a cancellation.
  factory = await openFactory(temporaryHome(), {
    require: (hostId, installationId) => Effect.succeed({ hostId, installationId }),
    withSession: (_peer, operation) => operation,
  })
  connected = true
  vi.clearAllMocks()
  // Reads the variable on each call, so a test can cut the connection later. The short patience
  // makes the unconfirmed case give up after 300 ms.
  endings = workEndings({ run: factory.run, rest, isLive: () => connected, patienceMs: 300 })
})
afterEach(() => factory.close())

/** Has an agent take a new task, and answers its id. */
async function begin(brief: string, agent = 'w1'): Promise<string> {
  const { id } = await done(factory.work.workTaskCreate('factory', 'todo', brief))
  await done(factory.work.workTaskClaim('factory', 'todo', id, factory.actor(agent)))
  return id
}
const states = async () =>
  (await factory.run(factory.repository.readSnapshot('factory', 'todo'))).tasks.items.map(
    ({ state }) => state,
  )

test.each<[string, WorkPlace]>([
  ['a queue', { canvas: 'factory', nodeIds: ['todo', 'w1'] }],
  ['a canvas', { canvas: 'factory' }],
])(
  'the tasks in work of %s are named and canceled before it goes, and it rests meanwhile',
  async (_, place) => {
    await begin('Fix the login')
    // Nobody claims this one, so it is neither named nor canceled and stays "submitted".
    await done(factory.work.workTaskCreate('factory', 'todo', 'Later'))
    expect(await endings.tasksAt(place)).toEqual(['Fix the login'])
    expect(await endings.end(place)).toEqual({ ok: true })
    expect((await states()).toSorted()).toEqual(['canceled', 'submitted'])
    expect(rest.mock.calls[0]![0]).toContainEqual({ canvasName: 'factory', nodeId: 'todo' })
    // Removing the nodes is what the page would do next. The endings notice that the queue is gone
    // and release it.
    await factory.run(
      factory.canvases.mutate('factory', ({ edges }) => ({ nodes: [], edges: edges.slice(0, 0) })),
    )
    await vi.waitFor(() => expect(letGo).toHaveBeenCalledOnce())
  },
)

test('nothing else is named', async () => {
  await begin('Fix the login')
  expect(await endings.tasksAt({ canvas: 'factory', nodeIds: ['ask', 'w1'] })).toEqual([])
})

describe('a task on another machine', () => {
  beforeEach(() => begin('Over there', 'away'))
  const queue = { canvas: 'factory', nodeIds: ['todo'] }

  test('keeps its queue until that machine has confirmed', async () => {
    expect(await endings.tasksAt(queue)).toEqual(['Over there'])
    expect(await endings.end(queue)).toEqual({
      ok: false,
      message: '“studio” has not confirmed that its tasks in work are canceled. Nothing was deleted.',
    })
    // Giving up has to release the queue too, since it was put to rest before the cancellation was
    // asked for.
    expect(letGo).toHaveBeenCalledOnce()
  })

  test('cannot be canceled while that machine is away, unless it was removed', async () => {
    connected = false
    expect(await endings.end(queue)).toEqual({
      ok: false,
      message: expect.stringMatching(/^“studio” is out of reach.* Nothing was deleted\./),
    })
    // The refusal comes before anything is put to rest.
    expect(rest).not.toHaveBeenCalled()
    // Once its target is retired, the machine has no host among the homes. Its task is then
    // skipped, and nothing holds the queue back.
    await factory.run(
      factory.state.transaction('remove', (db) =>
        db.run("UPDATE station_fleet_targets SET retired_at = 'now'"),
      ),
    )
    expect(await endings.end(queue)).toEqual({ ok: true })
  })
})
