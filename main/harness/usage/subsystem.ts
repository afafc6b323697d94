/*
 * Connects the usage service to the application: its layer, two calls for the page, a check and a
 * start step. Each of them runs an effect of `UsageService` through the shell's `run`, and changes
 * of state go out through `push`.
 */
import { Effect, Layer } from 'effect'
import type { UsageApi } from '../../../shared/ipc/page-api.ts'
import type { OpenSubsystem, Shell } from '../../base/subsystem.ts'
import type { CallsOf } from '../../ipc/calls.ts'
import { UsageCacheLive } from './usage-cache.ts'
import { StationUsageSourcesLive, UsageService, UsageServiceLive } from './usage-service.ts'

/** How much of the agents' subscriptions is used up. */
export const usage = {
  services: UsageServiceLive.pipe(Layer.provide([StationUsageSourcesLive, UsageCacheLive])),

  open: ({ run, push }: Shell<UsageService>): OpenSubsystem => ({
    calls: {
      // Answers with the state at hand, without a new reading; `refreshUsage` waits for one.
      getUsage: () => run(Effect.flatMap(UsageService, ({ current }) => current)),
      refreshUsage: () => run(Effect.flatMap(UsageService, ({ refresh }) => refresh())),
    } satisfies CallsOf<UsageApi>,
    checks: [{ name: 'usage', run: () => run(Effect.flatMap(UsageService, ({ doctor }) => doctor)) }],
    start: [
      {
        name: 'usage',
        // Subscribing comes before starting, so the saved figures are pushed first and the first
        // reading follows.
        run: async () => {
          const service = await run(UsageService)
          await run(service.subscribe((state) => push('usageChanged', state)))
          await run(service.start())
        },
        failure: { message: '[usage] failed to start:' },
      },
    ],
  }),
}
