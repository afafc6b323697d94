import { Effect, Layer } from 'effect'
import type { FramletApi } from '../../../shared/ipc/page-api.ts'
import type { DoctorReport } from '../../../shared/ipc/records/application.ts'
import { type OpenSubsystem, type Shell, TheApplication } from '../../app/subsystem.ts'
import { CanvasesService } from '../../canvas/canvases-service.ts'
import { UsageService } from '../../harness/usage/usage-service.ts'
import type { CallsOf } from '../../ipc/calls.ts'
import { KernelService } from '../../kernel/kernel.ts'
import { SnapshotsService } from '../../kernel/snapshots-service.ts'
import { SettingsService } from '../../state/settings-service.ts'
import { CodexService } from './codex-service.ts'
import { FolderService } from './folder-service.ts'
import { TavikService } from './tavik-service.ts'

type Services =
  | FolderService
  | TavikService
  | CodexService
  | CanvasesService
  | SnapshotsService
  | KernelService
  | UsageService
  | SettingsService

/** Folders that the page shows, and whether everything that the application stands on works. */
export const doctor = {
  services: Layer.mergeAll(
    FolderService.layer,
    CodexService.layer,
    Layer.unwrap(Effect.map(TheApplication, TavikService.layerOf)),
  ),

  open: ({ run, platform: { dialogs } }: Shell<Services>): OpenSubsystem => {
    const readDirectory = (path: string) =>
      run(Effect.flatMap(FolderService, (folders) => folders.readDirectory(path)))

    const calls: CallsOf<FramletApi> = {
      doctor: () => run(buildDoctorReport),
      selectFolder: async ({ window }) => {
        const { canceled, paths } = await dialogs.pickFolder(window, { title: 'Open a local folder' })
        const [root] = paths
        return canceled || root === undefined ? null : { root, entries: await readDirectory(root) }
      },
      readDirectory: (_page, path) => {
        if (typeof path !== 'string') throw new TypeError('a folder path must be text')
        return readDirectory(path)
      },
      probeCodex: () => run(Effect.flatMap(CodexService, (codex) => codex.probeAppServer)),
      tavikDryRun: () => run(Effect.flatMap(TavikService, (tavik) => tavik.dryRunCodexCompile)),
    }
    return { calls }
  },
}

const buildDoctorReport = Effect.gen(function* () {
  const [folders, tavik, codex] = [yield* FolderService, yield* TavikService, yield* CodexService]
  const [canvases, snapshots] = [yield* CanvasesService, yield* SnapshotsService]
  const [kernel, usage, settings] = [yield* KernelService, yield* UsageService, yield* SettingsService]
  const checks = [
    folders.doctor,
    tavik.doctor,
    codex.doctor,
    canvases.doctor,
    snapshots.doctor,
    Effect.sync(() => kernel.doctor),
    usage.doctor,
    settings.doctor,
  ]
  const services = yield* Effect.all(checks, { concurrency: 'unbounded' })
  return {
    checkedAt: new Date().toISOString(),
    station: yield* tavik.stationInfo,
    services,
    recommendations: services
      .filter(({ status }) => status !== 'ok')
      .map(({ label, detail }) => `${label}: ${detail}`),
  } satisfies DoctorReport
})
