/*
 * Makes the state database and the settings available to the application, with their calls, their
 * health checks and the work to start. The settings layer is built on the engine's, and
 * provideMerge keeps the engine itself on offer, which the backups need. Services are fetched
 * through run when a check or a start step executes, not when the subsystem is opened.
 */
import { Layer } from 'effect'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { checkBackups, startDailyBackups } from './daily-backups.ts'
import { settingsCalls } from './settings-calls.ts'
import { SettingsLive, SettingsService } from './settings-service.ts'
import { StateEngine, StateEngineLive } from './state-engine.ts'

/** The one database, and the settings in it. */
export const state = {
  services: SettingsLive.pipe(Layer.provideMerge(StateEngineLive)),

  open: ({ run, push, platform }: Shell<SettingsService | StateEngine>): OpenSubsystem => {
    // Does nothing until the backups have started, so detach can be called even when that step
    // failed or has not run.
    let stopBackups = () => {}
    return {
      calls: settingsCalls({ run, dialogs: platform.dialogs, loginItems: platform.loginItems }),
      checks: [
        { name: 'settings', run: async () => run((await run(SettingsService)).doctor) },
        { name: 'backups', run: async () => checkBackups((await run(StateEngine)).info.path) },
      ],
      start: [
        {
          name: 'settings',
          run: async () =>
            (await run(SettingsService)).subscribe((changed) => push('settingsChanged', changed)),
        },
        {
          name: 'backups',
          run: async () => {
            stopBackups = startDailyBackups(await run(StateEngine))
          },
          failure: { message: '[orlend:state] no backups will be made:' },
        },
      ],
      detach: () => stopBackups(),
    }
  },
}
