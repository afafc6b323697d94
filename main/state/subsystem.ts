import { Layer } from 'effect'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { settingsCalls } from './settings-calls.ts'
import { SettingsLive, SettingsService } from './settings-service.ts'
import { StateEngineLive } from './state-engine.ts'

/** The one database, and the settings in it. */
export const state = {
  services: SettingsLive.pipe(Layer.provideMerge(StateEngineLive)),

  open: ({ run, push, platform }: Shell<SettingsService>): OpenSubsystem => ({
    calls: settingsCalls({ run, dialogs: platform.dialogs, loginItems: platform.loginItems }),
    checks: [{ name: 'settings', run: async () => run((await run(SettingsService)).doctor) }],
    start: [
      {
        name: 'settings',
        run: async () =>
          (await run(SettingsService)).subscribe((changed) => push('settingsChanged', changed)),
      },
    ],
  }),
}
