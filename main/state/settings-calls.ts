/*
 * Builds the calls that a page may make for settings, opening at login and state backups. A
 * settings call checks its argument where it takes one, runs one service operation and answers
 * with a result object, also when the service refuses. Login item calls go to the startup provider
 * and backup calls to the recovery handlers, both made once here and shared by the calls returned.
 * An export asks for its destination on the window of the page that called.
 */
import { Effect } from 'effect'
import type { Dialogs, LoginItems, PageContents } from '../../platform/index.ts'
import type { SettingsApi } from '../../shared/ipc/page-api.ts'
import { isSettingsSectionKey } from '../../shared/settings/defaults.ts'
import type { Settings, SettingsOpResult } from '../../shared/settings/types.ts'
import type { Run } from '../base/subsystem.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { createStateRecoveryIpcHandlers } from './recovery-handlers.ts'
import type { ChooseDestination } from './recovery-handlers.ts'
import { exportStateBackup, listStateBackups } from './recovery.ts'
import { isRecord } from './settings-record.ts'
import { SettingsService } from './settings-service.ts'
import type { SettingsError, SettingsServiceShape } from './settings-service.ts'
import { createStartupProvider } from './startup-provider.ts'

interface Options {
  readonly dialogs: Pick<Dialogs, 'pickSavePath'>
  readonly loginItems: LoginItems
  readonly run: Run<SettingsService>
}

export function settingsCalls({ dialogs, loginItems, run }: Options): CallsOf<SettingsApi> {
  // The match leaves no typed failure in the effect, so a SettingsError resolves as a value
  // instead of rejecting: a refused patch becomes { ok: false, code: 'validation', message }.
  // Defects are not matched and stay with `run`.
  const settings = (operation: (service: SettingsServiceShape) => Effect.Effect<Settings, SettingsError>) =>
    run(
      Effect.flatMap(SettingsService, operation).pipe(
        Effect.match({
          onSuccess: (value): SettingsOpResult => ({ ok: true, settings: value }),
          onFailure: ({ code, message }): SettingsOpResult => ({ ok: false, code, message }),
        }),
      ),
    )
  const startup = createStartupProvider(loginItems)
  const recovery = createStateRecoveryIpcHandlers({
    listBackups: () => run(listStateBackups()),
    exportBackup: (id, destination) => run(exportStateBackup(id, destination)),
  })

  return {
    settingsGet: () => settings(({ get }) => get),
    settingsPatch: (_page, patch) =>
      isRecord(patch)
        ? settings((service) => service.patch(patch))
        : invalid('settings patch must be a plain object'),
    settingsSetStationTopology: (_page, patch) =>
      isRecord(patch)
        ? settings((service) => service.setStationTopology(patch))
        : invalid('station topology patch must be a plain object'),
    settingsReset: (_page, section) => {
      // These three values ask for a full reset, so they are sorted out before the key check.
      // Anything else must name a section.
      if (section === undefined || section === null || section === '')
        return settings((service) => service.reset())
      if (!isSettingsSectionKey(section)) return invalid('settings reset section is invalid')
      return settings((service) => service.reset(section))
    },
    loginItemGet: () => startup.get(),
    loginItemSet: (_page, openAtLogin) => startup.set(openAtLogin),
    stateBackupsList: () => recovery.list(),
    stateBackupExport: (page, id) => recovery.export(id, chooserFor(dialogs, page)),
  }
}

const invalid = (message: string): SettingsOpResult => ({ ok: false, code: 'validation', message })

/**
 * The window is bound when the page calls; the default name comes later, from the export handler.
 */
const chooserFor =
  (dialogs: Pick<Dialogs, 'pickSavePath'>, { window }: PageContents): ChooseDestination =>
  async (defaultName) => {
    const { canceled, path } = await dialogs.pickSavePath(window, {
      title: 'Export verified Orlend state backup',
      buttonLabel: 'Export backup',
      defaultName,
      filters: [{ name: 'SQLite database', extensions: ['db'] }],
      mustBeNew: true,
    })
    // Cancelling is an ordinary answer. It is tested before the path, which may be undefined then.
    if (canceled) return { outcome: 'canceled' }
    if (!path) throw new Error('save dialog returned no destination')
    return { outcome: 'selected', path }
  }
