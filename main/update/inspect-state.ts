import { basename } from 'node:path'
import { Effect, Layer } from 'effect'
import type { InstallationId } from '../../shared/work/types.ts'
import { CanvasesLive, CanvasesService } from '../canvas/index.ts'
import {
  KernelStateRepository,
  KernelStateRepositoryLive,
  SchedulerRepository,
  SchedulerRepositoryLive,
} from '../kernel/index.ts'
import { SettingsLive, SettingsService, StateEngine, makeStateEngineLive } from '../state/index.ts'
import { StationRepository, StationRepositoryLive } from '../station/index.ts'
import { WorkRepository, WorkRepositoryLive } from '../records/index.ts'
import { STATE_UPDATE_PREFLIGHT_PROTOCOL, type StateUpdatePreflightReceipt } from './receipt.ts'
import type { StateUpdateCandidate } from './state-candidate.ts'

const PAGE = 256

/** Brings the copy to the schema of this version and reads all that is stored in it. Fails when anything cannot be read. */
export function inspectStateUpdateCandidate(
  candidate: StateUpdateCandidate,
): Promise<StateUpdatePreflightReceipt> {
  const services = Layer.mergeAll(
    CanvasesLive.pipe(Layer.provideMerge(WorkRepositoryLive)),
    KernelStateRepositoryLive,
    SchedulerRepositoryLive,
    SettingsLive,
    StationRepositoryLive,
  ).pipe(Layer.provideMerge(makeStateEngineLive(candidate.databasePath)))
  return Effect.runPromise(readAll(candidate).pipe(Effect.provide(services)))
}

const readAll = Effect.fnUntraced(function* ({ id, backup }: StateUpdateCandidate) {
  const state = yield* StateEngine
  yield* state.checked
  const canvases = yield* CanvasesService
  const work = yield* WorkRepository
  const kernel = yield* KernelStateRepository
  const scheduler = yield* SchedulerRepository
  yield* (yield* SettingsService).get

  const names = yield* canvases.list
  const actors = yield* canvases.activeActorRefs
  const { installationId, configuration } = yield* (yield* StationRepository).statusFacts
  const pending = yield* work.pendingCommands
  const armed = yield* kernel.listArmedRegions
  yield* kernel.readDebugPulseRing

  let workSnapshotCount = 0
  for (const { name } of names) workSnapshotCount += (yield* work.snapshotsForCanvas(name)).length

  const routes = yield* state.read('preflight.routes', (db) => db.all<Route>(SELECT_ROUTES))
  for (const route of routes) {
    let records = yield* work.recordsAfter({ route, limit: PAGE })
    while (records.length === PAGE) {
      records = yield* work.recordsAfter({ route, limit: PAGE, after: records.at(-1)!.id.seq })
    }
  }

  const timers = yield* state.read('preflight.timers', (db) => db.all<Timer>(SELECT_TIMERS))
  for (const { home, key } of timers) yield* scheduler.readIntervalState(home, key)

  const receipt: StateUpdatePreflightReceipt = {
    protocol: STATE_UPDATE_PREFLIGHT_PROTOCOL,
    candidateId: id,
    source: backup ? 'installed' : 'fresh',
    sourceSchemaVersion: backup?.schemaVersion ?? 0,
    targetSchemaVersion: state.info.schemaVersion,
    targetSchemaSha256: state.info.schemaSha256,
    ...(backup && { backupFile: basename(backup.path) }),
    installationId,
    role: configuration?.role ?? 'unenrolled',
    canvasCount: names.length,
    actorSeatCount: actors.length,
    workSnapshotCount,
    pendingCommandCount: pending.length,
    armedRegionCount: armed.length,
    schedulerCursorCount: timers.length,
    ...(names.length > 0 && { activeIntent: yield* canvases.activeIntentWitness }),
    ready: true,
  }
  return receipt
})

interface Route {
  readonly eventHome: InstallationId
  readonly entityHome: InstallationId
}

interface Timer {
  readonly home: string
  readonly key: string
}

const SELECT_ROUTES = `SELECT DISTINCT event_home AS eventHome, entity_home AS entityHome FROM work_events
  ORDER BY event_home, entity_home`
const SELECT_TIMERS = `SELECT home_station AS home, timer_key AS key FROM scheduler_interval_state
  ORDER BY home_station, timer_key`
