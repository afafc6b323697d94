/*
 * Runs the real canvas, work and record services over a database in a folder that the caller
 * gives. On an empty database it first sets up the station and writes the canvas "factory". If the
 * folder was used before, that is skipped, so opening it again after `close` plays a restart.
 * Operations answer with a result that may be a refusal, which `done` turns into an error.
 */
import { join } from 'node:path'
import { Effect, Layer, ManagedRuntime } from 'effect'
import { agent, canvas, edge, inbox, note, queue } from '../../shared/canvas/fixtures.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type { WorkCallResult } from '../../shared/ipc/records/canvas.ts'
import type { ActorRef, Message } from '../../shared/work/types.ts'
import { givePast } from '../../test/harness/past.ts'
import { CanvasesLive } from '../canvas/canvases-live.ts'
import { CanvasesService } from '../canvas/canvases-service.ts'
import { makeStateEngineLive, StateEngine } from '../state/state-engine.ts'
import { writeStationConfiguration } from '../state/station-configuration.ts'
import { ensureInstallation } from '../station/installation.ts'
import { StationLivePeerRegistry } from '../station/live-peers.ts'
import type { LivePeers } from '../station/live-peers.ts'
import { WorkLive } from './work-live.ts'
import { WorkRepository, WorkRepositoryLive } from '../records/work-repository.ts'
import { WorkService } from './work-service.ts'

/**
 * Tests name the terminals by these binding ids, such as "b-w2" for agent "w2".
 */
const seat = (id: string) => ({ terminal: { bindingId: `b-${id}`, harness: 'claude' } }) as const

/** Two agents beside each other with everything that they work on, and a queue and an agent on another machine. */
export const factory: CanvasDoc = canvas(
  [
    agent('w1', seat('w1')),
    agent('w2', seat('w2')),
    agent('away', { ...seat('away'), host: 'studio' }),
    queue('todo'),
    note('far', { entity: { kind: 'task' }, host: 'studio' }),
    inbox('ask'),
    note('results', { entity: { kind: 'artifacts' } }),
  ],
  [
    ...['w2', 'away'].map((id) => edge('w1', id, { ports: ['msg.list', 'msg.send'] })),
    ...['todo', 'far', 'ask', 'results'].map((id) => edge('w1', id)),
    ...['todo', 'ask', 'results'].flatMap((id) => [edge('w2', id), edge('away', id)]),
  ],
)

/** The work service of a Ruvoded Center over a real database, with a canvas "factory". */
export async function openFactory(home: string, peers?: LivePeers) {
  givePast(join(home, 'orlend.db'))
  // A layer feeds those above it. With `provideMerge` its services can also be had from `run`, as
  // the state engine and the canvases are below, whereas the peers given by a caller reach
  // `WorkLive` alone.
  const runtime = ManagedRuntime.make(
    WorkLive.pipe(
      Layer.provide(peers ? Layer.succeed(StationLivePeerRegistry)(peers) : Layer.empty),
      Layer.provideMerge(CanvasesLive),
      Layer.provideMerge(WorkRepositoryLive),
      Layer.provideMerge(makeStateEngineLive(join(home, 'orlend.db'))),
    ),
  )
  // Bound, because it is handed out and called without its runtime.
  const run = runtime.runPromise.bind(runtime)
  const state = await run(StateEngine)
  const canvases = await run(CanvasesService)
  const installationId = await run(ensureInstallation)
  // Without a canvas the database is new. Otherwise its settings and its mail must stay as they
  // were before the restart.
  if ((await run(canvases.list)).length === 0) {
    await run(
      state.transaction('configure', (db) => {
        const center = { role: 'command-center', hostId: 'local', supervisedPreferred: false } as const
        writeStationConfiguration(db, center, 'now')
        db.run("INSERT INTO station_known_installations VALUES ('studio-1', 'now')")
        // Brings in the host "studio", on which the canvas places "away" and "far", along with the
        // installation "studio-1".
        db.run("INSERT INTO station_fleet_targets VALUES ('studio', 'studio-1', 'now', NULL)")
      }),
    )
    await run(canvases.write('factory', factory))
  }
  // Read once at the opening: `actor` does not find an agent that is added to a canvas later.
  const actorRefs = await run(canvases.activeActorRefs)
  const actor = (nodeId: string): ActorRef => actorRefs.find((ref) => ref.nodeId === nodeId)!
  return {
    run,
    state,
    canvases,
    installationId,
    actor,
    work: await run(WorkService),
    repository: await run(WorkRepository),
    // Ends the services of this runtime. The folder may be deleted or opened again after that.
    close: () => runtime.dispose(),
  }
}

export type OpenFactory = Awaited<ReturnType<typeof openFactory>>

/** What the operation answered; throws its refusal. */
export async function done<Item>(operation: Effect.Effect<WorkCallResult<Item>>): Promise<Item> {
  // A refusal is an ordinary value with `ok: false`, so the effect itself succeeds. Without the
  // check below a test would go on with an operation that changed nothing.
  const result = await Effect.runPromise(operation)
  if (!result.ok) throw new Error(`${result.code}: ${result.message}`)
  return result.data
}

/**
 * Counts on for as long as the module is loaded, so letters keep different ids even when a test
 * opens its factory twice.
 */
let letters = 0
/**
 * An empty or absent `taskId` is left out altogether instead of being set to undefined.
 */
export const letter = (text: string, taskId?: string): Message => ({
  messageId: `letter-${++letters}`,
  role: 'user',
  parts: [{ kind: 'text', text }],
  ...(taskId && { taskId }),
})
