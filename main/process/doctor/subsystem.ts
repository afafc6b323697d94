/*
 * Joins three services into one layer and opens a subsystem that answers the page's calls and
 * offers named checks. A call that needs a service takes it from the Effect context, and `run`
 * turns the effect into a promise. The report gets its service results from `checkAll` and asks a
 * service directly only for the station.
 */
import { Effect, Layer } from 'effect'
import type { FramletApi } from '../../../shared/ipc/page-api.ts'
import { type OpenSubsystem, type Shell, TheApplication } from '../../base/subsystem.ts'
import type { CallsOf } from '../../ipc/calls.ts'
import { CodexService } from './codex-service.ts'
import { FolderService } from './folder-service.ts'
import { TavikService } from './tavik-service.ts'

type Services = FolderService | TavikService | CodexService

/** Folders that the page shows, and whether everything that the application stands on works. */
export const doctor = {
  services: Layer.mergeAll(
    FolderService.layer,
    CodexService.layer,
    Layer.unwrap(Effect.map(TheApplication, TavikService.layerOf)),
  ),

  open: ({ run, checkAll, platform: { dialogs } }: Shell<Services>): OpenSubsystem => {
    const readDirectory = (path: string) =>
      run(Effect.flatMap(FolderService, (folders) => folders.readDirectory(path)))

    const calls: CallsOf<FramletApi> = {
      doctor: async () => {
        // When this rejects, the whole call rejects: the page gets no partial report.
        const services = await checkAll()
        // Every status but 'ok' turns into a recommendation, so a warning labelled 'Tavik' reads
        // 'Tavik: ' and then its detail.
        return {
          checkedAt: new Date().toISOString(),
          station: await run(Effect.flatMap(TavikService, ({ stationInfo }) => stationInfo)),
          services,
          recommendations: services
            .filter(({ status }) => status !== 'ok')
            .map(({ label, detail }) => `${label}: ${detail}`),
        }
      },
      selectFolder: async ({ window }) => {
        const { canceled, paths } = await dialogs.pickFolder(window, { title: 'Open a local folder' })
        // An empty list gives undefined here and counts as cancelled, so no folder is read without
        // a path.
        const [root] = paths
        return canceled || root === undefined ? null : { root, entries: await readDirectory(root) }
      },
      readDirectory: (_page, path) => {
        // The declared type proves nothing about a value at run time. This throws at once instead
        // of returning a rejected promise, because the method is not async.
        if (typeof path !== 'string') throw new TypeError('a folder path must be text')
        return readDirectory(path)
      },
      probeCodex: () => run(Effect.flatMap(CodexService, (codex) => codex.probeAppServer)),
      tavikDryRun: () => run(Effect.flatMap(TavikService, (tavik) => tavik.dryRunCodexCompile)),
    }
    const checks = [
      { name: 'folder', run: () => run(Effect.flatMap(FolderService, ({ doctor }) => doctor)) },
      { name: 'tavik', run: () => run(Effect.flatMap(TavikService, ({ doctor }) => doctor)) },
      { name: 'codex', run: () => run(Effect.flatMap(CodexService, ({ doctor }) => doctor)) },
    ] as const
    return { calls, checks }
  },
}
