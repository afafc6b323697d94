/*
 * Answers the page's questions about folders and about the health of the services below it. Each
 * handler builds an Effect and hands it to `run`, which supplies the services. Picking a folder
 * and reading one share the same directory read, and the doctor report gathers the checks of five
 * services into one answer.
 */
import { Effect } from 'effect'
import type { Channels, Dialogs } from '../../platform/index.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import type { DoctorReport } from '../../shared/ipc/records/application.ts'
import { CanvasesService } from '../canvas/canvases-service.ts'
import { CodexService } from '../process/doctor/codex-service.ts'
import { FolderService } from '../process/doctor/folder-service.ts'
import { TavikService } from '../process/doctor/tavik-service.ts'
import { SettingsService } from '../state/settings-service.ts'

type Services = FolderService | TavikService | CodexService | CanvasesService | SettingsService

interface Options {
  /** The channels as the trusted page sees them. */
  readonly channels: Pick<Channels, 'handle'>
  readonly dialogs: Pick<Dialogs, 'pickFolder'>
  readonly run: <A, E>(operation: Effect.Effect<A, E, Services>) => Promise<A>
}

/** Folders that the page shows, and whether everything that the application stands on works. */
export function registerDoctorIpc({ channels, dialogs, run }: Options): void {
  const readDirectory = (path: string) =>
    run(Effect.flatMap(FolderService, (folders) => folders.readDirectory(path)))

  channels.handle(IPC_CHANNELS.doctor, () => run(buildDoctorReport))
  channels.handle(IPC_CHANNELS.selectFolder, async ({ sender }) => {
    const { canceled, paths } = await dialogs.pickFolder(sender.window, { title: 'Open a local folder' })
    // Several picked paths are cut down to the first: ['/a', '/b'] opens '/a'. An empty list
    // leaves `root` undefined and is answered with `null`, like a cancelled dialog.
    const [root] = paths
    return canceled || root === undefined ? null : { root, entries: await readDirectory(root) }
  })
  channels.handle(IPC_CHANNELS.readDirectory, (_event, path) => {
    // Thrown before any Effect is built, so `FolderService` gets nothing but strings from here.
    if (typeof path !== 'string') throw new TypeError('a folder path must be text')
    return readDirectory(path)
  })
  channels.handle(IPC_CHANNELS.probeCodex, () =>
    run(Effect.flatMap(CodexService, (codex) => codex.probeAppServer)),
  )
  channels.handle(IPC_CHANNELS.tavikDryRun, () =>
    run(Effect.flatMap(TavikService, (tavik) => tavik.dryRunCodexCompile)),
  )
}

/**
 * This is a description that does no work until it is run, so every doctor call checks afresh.
 */
const buildDoctorReport = Effect.gen(function* () {
  const [folders, tavik, codex] = [yield* FolderService, yield* TavikService, yield* CodexService]
  const [canvases, settings] = [yield* CanvasesService, yield* SettingsService]
  const checks = [folders.doctor, tavik.doctor, codex.doctor, canvases.doctor, settings.doctor]
  // The checks run side by side, yet the results keep the order of `checks`. One failing Effect
  // fails the whole report, so a service in trouble has to come back as a status to be listed.
  const services = yield* Effect.all(checks, { concurrency: 'unbounded' })
  // The time is taken after the checks have finished. A service labelled 'Disk' with status
  // 'error' and detail 'full' yields the recommendation 'Disk: full'.
  return {
    checkedAt: new Date().toISOString(),
    station: yield* tavik.stationInfo,
    services,
    recommendations: services
      .filter(({ status }) => status !== 'ok')
      .map(({ label, detail }) => `${label}: ${detail}`),
  } satisfies DoctorReport
})
