/*
 * Registers a handler for each settings, login item and backup channel, and pushes changed
 * settings out through `broadcast`. Requests are checked for shape, run against the service and
 * answered with a result object, where a refusal by the service is a value and not a rejection.
 * Pushing is separate from answering: it hangs on one subscription to the service, so a change is
 * broadcast whichever caller made it.
 */
import { Effect } from 'effect'
import type { ChannelEvent, Channels, Dialogs, LoginItems } from '../../platform/index.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import { isSettingsSectionKey } from '../../shared/settings/defaults.ts'
import type { Settings, SettingsOpResult } from '../../shared/settings/types.ts'
import { createStateRecoveryIpcHandlers } from './recovery-handlers.ts'
import type { ChooseDestination } from './recovery-handlers.ts'
import { exportStateBackup, listStateBackups } from './recovery.ts'
import { SettingsService } from './settings-service.ts'
import type { SettingsError, SettingsServiceShape } from './settings-service.ts'
import { createStartupProvider } from './startup-provider.ts'

export interface SettingsIpcOptions {
  /** The channels as the trusted page sees them. */
  readonly channels: Pick<Channels, 'handle'>
  readonly broadcast: (channel: typeof IPC_CHANNELS.settingsChanged, settings: Settings) => void
  readonly dialogs: Pick<Dialogs, 'pickSavePath'>
  readonly loginItems: LoginItems
  /**
   * The promise type has no place for E, so a typed failure can't be seen by the caller. That is
   * why the settings operations turn theirs into values before they get here.
   */
  readonly run: <A, E>(operation: Effect.Effect<A, E, SettingsService>) => Promise<A>
}

export function registerSettingsIpc({
  channels,
  broadcast,
  dialogs,
  loginItems,
  run,
}: SettingsIpcOptions): void {
  // Fetches the service, runs the operation on it and folds both outcomes into one type. A failure
  // keeps its code and message; its other properties are dropped.
  const settings = (operation: (service: SettingsServiceShape) => Effect.Effect<Settings, SettingsError>) =>
    run(
      Effect.flatMap(SettingsService, operation).pipe(
        Effect.match({
          onSuccess: (value): SettingsOpResult => ({ ok: true, settings: value }),
          onFailure: ({ code, message }): SettingsOpResult => ({ ok: false, code, message }),
        }),
      ),
    )

  channels.handle(IPC_CHANNELS.settingsGet, () => settings(({ get }) => get))
  // Null, arrays and primitives are answered here and never reach the service. An empty object
  // passes and counts as a patch without changes.
  channels.handle(IPC_CHANNELS.settingsPatch, (_event, patch) =>
    isObject(patch)
      ? settings((service) => service.patch(patch))
      : invalid('settings patch must be a plain object'),
  )
  channels.handle(IPC_CHANNELS.settingsSetStationTopology, (_event, patch) =>
    isObject(patch)
      ? settings((service) => service.setStationTopology(patch))
      : invalid('station topology patch must be a plain object'),
  )
  channels.handle(IPC_CHANNELS.settingsReset, (_event, section) => {
    // Undefined, null and the empty string stand for all sections. They must be caught before the
    // key check, which is there for named sections.
    if (section === undefined || section === null || section === '')
      return settings((service) => service.reset())
    if (!isSettingsSectionKey(section)) return invalid('settings reset section is invalid')
    return settings((service) => service.reset(section))
  })

  const startup = createStartupProvider(loginItems)
  channels.handle(IPC_CHANNELS.loginItemGet, () => startup.get())
  channels.handle(IPC_CHANNELS.loginItemSet, (_event, openAtLogin) => startup.set(openAtLogin))

  const recovery = createStateRecoveryIpcHandlers({
    listBackups: () => run(listStateBackups()),
    exportBackup: (id, destination) => run(exportStateBackup(id, destination)),
  })
  channels.handle(IPC_CHANNELS.stateBackupsList, () => recovery.list())
  channels.handle(IPC_CHANNELS.stateBackupExport, (event, id) =>
    recovery.export(id, chooserFor(dialogs, event)),
  )

  // Subscribing needs the service, so it goes through `run` like any operation. The value that
  // `subscribe` returns is not kept: the push is never ended from here.
  const pushChanges = Effect.gen(function* () {
    const service = yield* SettingsService
    service.subscribe((changed) => broadcast(IPC_CHANNELS.settingsChanged, changed))
  })
  // Nothing waits for the subscription. If it fails, the handlers registered above go on answering
  // and the failure is only logged.
  run(pushChanges).catch((error: unknown) => console.error('[orlend:settings] changes are not pushed', error))
}

/**
 * `typeof` gives 'object' for null and for arrays too, hence the two further tests.
 */
const isObject = (value: unknown) => typeof value === 'object' && value !== null && !Array.isArray(value)

const invalid = (message: string): SettingsOpResult => ({ ok: false, code: 'validation', message })

/**
 * Takes the window from the event, so the dialog belongs to the page that asked, and returns the
 * function that the export handler calls with a default file name.
 */
const chooserFor =
  (dialogs: Pick<Dialogs, 'pickSavePath'>, { sender }: ChannelEvent): ChooseDestination =>
  async (defaultName) => {
    const { canceled, path } = await dialogs.pickSavePath(sender.window, {
      title: 'Export verified Orlend state backup',
      buttonLabel: 'Export backup',
      defaultName,
      filters: [{ name: 'SQLite database', extensions: ['db'] }],
    })
    if (canceled) return { outcome: 'canceled' }
    // Not cancelled and yet no path is an outcome that can't be answered sensibly, so it throws
    // instead of passing for a cancellation.
    if (!path) throw new Error('save dialog returned no destination')
    return { outcome: 'selected', path }
  }
