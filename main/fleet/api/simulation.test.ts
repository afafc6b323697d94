/*
 * Plays random work on a pair of stations and checks that neither refuses what the other did and
 * that both end with the same tasks. One seeded source of numbers drives the choice of operations,
 * canvas changes and reports, so each added or moved draw changes what a seed plays. Work comes
 * first, then reports until nothing is left to tell, then the task tables are compared. The later
 * tests put a restored backup of one station in the middle.
 */
import { Effect } from 'effect'
import { expect, it } from 'vitest'
import { resolveNodeHostId } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import { makeItemRef } from '../../../shared/work/refs.ts'
import type { ActorRef, Task, TaskState } from '../../../shared/work/types.ts'
import { factory, letter } from '../../work/factory.fixture.ts'
import { randomFrom } from '../../records/replication-simulation.fixture.ts'
import { backupOf, joined, openPair } from './stations.fixture.ts'
import type { OpenStation } from './stations.fixture.ts'

const STATES: readonly TaskState[] = ['working', 'input-required', 'completed', 'canceled']
const QUEUES = ['todo', 'far']

type Pair = ReturnType<typeof joined>

/**
 * Agents and operators of both stations do whatever they are allowed to, while the canvases change under them and answers
 * get lost. A report that is refused once is refused for ever, so none may be.
 */
function workOn({ center, remote, project, centerReports, remoteReports }: Pair, random: () => number) {
  const chance = (share: number) => random() < share
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!

  const operate = async ({ run, work, repository, canvases, id }: OpenStation) => {
    const { read, intentWitness } = await run(canvases.readWithIntentWitness('factory'))
    // Each station acts only for agents placed on it. For a node on "studio" the left side is
    // false: the Ruvoded Center, where the right side is true, drops it, and the Remote keeps it.
    const agents = read.actorRefs.filter(({ nodeId }) => {
      const node = read.doc.nodes.find((candidate) => candidate.id === nodeId)!
      return (resolveNodeHostId(node) === 'local') === (id === center.id)
    })
    // With no agents left after a redraw this is undefined, whatever the type says. The operations
    // that need an actor are then left out below.
    const actor = pick(agents)
    const node = pick([...QUEUES, 'ask', 'results', 'w1', 'w2', 'away'])
    const sink = read.doc.nodes.find((candidate) => candidate.id === node)
    // The node may be missing from the canvas, or be no queue at all. The list is then empty and
    // the id becomes "none", so operations on items that do not exist are tried as well.
    const items: readonly Task[] = sink?.devev?.tasks?.items ?? sink?.devev?.requests?.items ?? []
    const item = pick(items)?.id ?? 'none'
    const deliver = (given: ActorRef) => {
      const place = { canvasName: 'factory', nodeId: node }
      const receipt = {
        deliveryId: letter('').messageId,
        deliveredItem: makeItemRef('task', item, place),
        actor: given,
        acceptedAt: 'now',
      }
      // The basis has to fit the station: the Ruvoded Center writes the canvases, the Remote works
      // from a projection of them.
      const kind = id === center.id ? 'authorial-intent' : 'projected-intent'
      return Effect.ignore(
        repository.acceptDelivery({ sink: place, basis: { kind, ...intentWitness }, receipt }),
      )
    }
    // The type admits only operations without a declared failure, which is why a delivery is
    // wrapped in Effect.ignore. The first of the two claims takes an actor from the whole canvas,
    // so one station also claims for agents of the other.
    const operation = pick<() => Effect.Effect<unknown>>([
      () => work.workTaskCreate('factory', node, 'Do it'),
      () => work.workTaskDescribe('factory', node, item, 'Do it well'),
      () => work.workTaskTransition('factory', node, item, pick(STATES), pick([undefined, 'A note'])),
      () => work.workTaskRespond('factory', node, item, 'Go on', 'working'),
      () => work.workRequestResolve('factory', node, item, 'Yes', 'completed'),
      ...(actor
        ? [
            () => work.workTaskClaim('factory', node, item, pick(read.actorRefs)),
            () => work.workTaskClaim('factory', node, item, actor),
            () => work.workMessageAppend('factory', node, pick([null, item]), letter('Hello'), actor),
            () => work.workRequestCreate('factory', node, 'May I?', undefined, actor),
            () =>
              work.workArtifactPublish(
                'factory',
                node,
                { artifactId: letter('').messageId, parts: [{ kind: 'text', text: 'Done' }] },
                actor,
              ),
            () => deliver(actor),
          ]
        : []),
    ])
    await run(operation())
  }

  /** The operator takes away edges and nodes, moves queues to another machine, and puts everything back. */
  const redraw = (): CanvasDoc => {
    // Always starts from the full factory, not from the canvas as it stands, so losses do not add
    // up over many redraws.
    const nodes = factory.nodes
      .filter(() => chance(0.9))
      .map((node) =>
        QUEUES.includes(node.id) && chance(0.3)
          ? { ...node, devev: { ...node.devev, host: pick(['studio', 'local']) } }
          : node,
      )
    // An edge may stay only while both of its ends do; beyond that, one in five goes by chance.
    const isThere = (id: string) => nodes.some((node) => node.id === id)
    const edges = factory.edges.filter(
      ({ fromNode, toNode }) => isThere(fromNode) && isThere(toNode) && chance(0.8),
    )
    return chance(0.3) ? factory : { nodes, edges }
  }

  return {
    together: async (rounds: number) => {
      for (let round = 0; round < rounds; round++) {
        await operate(pick([center, remote]))
        if (chance(0.05)) await center.run(center.canvases.write('factory', redraw()))
        if (chance(0.05)) expect(await project()).toMatchObject({ op: 'project' })
        // Picking both reports lets them run at the same time and cross each other, which calls in
        // turn would never show.
        if (chance(0.1)) {
          const reports = pick([[centerReports], [remoteReports], [centerReports, remoteReports]])
          await Promise.all(reports.map((report) => report(chance(0.3))))
        }
      }
    },
    // The same work without projections or reports, so the stations drift apart until they are
    // joined again.
    apart: async (rounds: number) => {
      for (let round = 0; round < rounds; round++) {
        await operate(pick([center, remote]))
        if (chance(0.1)) await center.run(center.canvases.write('factory', redraw()))
      }
    },
    settle: async () => {
      // An outcome may need several exchanges to come back, and a page holds only so much. After
      // ten rounds one more report must bring nothing new, and no pending command may be without
      // an answer.
      for (let round = 0; round < 10; round++) {
        await centerReports()
        await remoteReports()
      }
      expect(await centerReports()).toMatchObject({ accepted: 0, peerHasMore: false })
      for (const { run, repository } of [center, remote]) {
        const answers = (await run(repository.pendingCommands)).map(({ resolution }) => resolution)
        expect(answers).not.toContain(undefined)
      }
    },
  }
}

const tasksOf = ({ run, state }: OpenStation, home: string) =>
  run(state.read('tasks', (db) => db.all(SELECT_TASKS, [home])))

it.each([11, 12])('two stations never refuse what the other has done (seed %i)', async (seed) => {
  const pair = await openPair()
  const work = workOn(pair, randomFrom(seed))
  await work.together(500)
  await work.settle()
  const { center, remote } = pair
  // The rows contain state, seat and sequence number, so equal tasks with a different history fail
  // here too.
  expect(await tasksOf(center, remote.id)).toEqual(await tasksOf(remote, remote.id))
})

/** What happens between the restore of the Ruvoded Center and its next reports is given. */
async function liveThroughBackup(
  seed: number,
  meanwhile: (restored: Pair, work: ReturnType<typeof workOn>) => Promise<void>,
): Promise<void> {
  // Shared by the work before and after the restore. A second source from the same seed would
  // repeat the first choices instead of going on.
  const random = randomFrom(seed)
  const before = await openPair()
  const work = workOn(before, random)
  await work.together(200)
  // The backup knows the first 200 rounds. What the next 300 did is lost to the Ruvoded Center but
  // not to the Remote, which keeps running.
  const restore = await backupOf(before.center)
  await work.together(300)
  await before.center.close()

  const pair = joined(await restore(), before.remote)
  // The earlier driver still holds the closed station, so a new one is made for the new pair.
  const workAfterwards = workOn(pair, random)
  await meanwhile(pair, workAfterwards)
  await pair.connect()
  await workAfterwards.together(200)
  await pair.connect()
  await workAfterwards.settle()
  const { center, remote } = pair
  const others = await tasksOf(center, center.id)
  // The restored Ruvoded Center can have a task under its own home that the Remote still lists
  // under its home. Such tasks are taken out of what is expected.
  const isElsewhere = ({ task_id: id }: { task_id?: unknown }) => others.some(({ task_id }) => task_id === id)
  const done = await tasksOf(remote, remote.id)
  expect(await tasksOf(center, remote.id)).toEqual(done.filter((task) => !isElsewhere(task)))
}

it.each([3, 7])('nor when one of them was restored from a backup (seed %i)', (seed) =>
  liveThroughBackup(seed, (_, { apart }) => apart(50)),
)

it.each([5, 9])('nor when the cards of the other are drawn again only later (seed %i)', (seed) =>
  liveThroughBackup(seed, async ({ center, connect }, { apart }) => {
    // The restored canvas first loses the cards of "studio". The stations connect and work in that
    // state, and only then the cards return, so what was told in between has to count afterwards.
    // Edges are emptied too, as some would lead to missing nodes.
    const nodes = factory.nodes.filter((node) => resolveNodeHostId(node) !== 'studio')
    await center.run(center.canvases.write('factory', { nodes, edges: [] }))
    await connect()
    await apart(20)
    await center.run(center.canvases.write('factory', factory))
  }),
)

/**
 * May stand below its use, as it is read only when a test runs, after the module has been
 * evaluated. The order makes the lists of two stations comparable.
 */
const SELECT_TASKS = `SELECT node_id, task_id, state, actor_seat_id, fact_seq FROM work_tasks
  WHERE entity_home = ? ORDER BY task_id`
