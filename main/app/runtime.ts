/*
 * Assembles the services of the main process as Effect layers and wraps them in one
 * ManagedRuntime. The state engine lies at the bottom, settings and work repository stand on it,
 * and canvases and usage stand on those.
 */
import { Layer, ManagedRuntime } from 'effect'
import type { Application } from '../../platform/index.ts'
import { CanvasesLive } from '../canvas/canvases-live.ts'
import { UsageCacheLive } from '../harness/usage/usage-cache.ts'
import { StationUsageSourcesLive, UsageServiceLive } from '../harness/usage/usage-service.ts'
import { CodexService } from '../process/doctor/codex-service.ts'
import { FolderService } from '../process/doctor/folder-service.ts'
import { TavikService } from '../process/doctor/tavik-service.ts'
import { SettingsLive } from '../state/settings-service.ts'
import { StateEngineLive } from '../state/state-engine.ts'
import { WorkRepositoryLive } from '../work/work-repository.ts'

export type AppRuntime = ReturnType<typeof createAppRuntime>

/** Every service of the main process. Nothing is built before the first use, and each service only once. */
export function createAppRuntime(app: Application) {
  // provideMerge feeds the state engine to both repositories and also keeps it in the result;
  // plain provide would hide it from the layers above.
  const repositories = Layer.mergeAll(SettingsLive, WorkRepositoryLive).pipe(
    Layer.provideMerge(StateEngineLive),
  )
  // With provide, the sources and the cache serve usage alone and do not appear in the runtime.
  const usage = UsageServiceLive.pipe(Layer.provide([StationUsageSourcesLive, UsageCacheLive]))
  const overRepositories = Layer.mergeAll(CanvasesLive, usage).pipe(Layer.provideMerge(repositories))
  return ManagedRuntime.make(
    Layer.mergeAll(overRepositories, FolderService.layer, CodexService.layer, TavikService.layerOf(app)),
  )
}
