/*
 * Answers the page's requests for the current or refreshed usage and broadcasts each state that
 * the service reports. Registering also starts the service.
 */
import { Effect } from 'effect'
import type { Channels } from '../../platform/index.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import { UsageService } from '../harness/usage/usage-service.ts'
import type { Broadcast } from './broadcast.ts'

interface Options {
  /** The channels as the trusted page sees them. */
  readonly channels: Pick<Channels, 'handle'>
  readonly broadcast: Broadcast
  readonly run: <A, E>(operation: Effect.Effect<A, E, UsageService>) => Promise<A>
}

/** How much of the agents' subscriptions is used up. */
export function registerUsageIpc({ channels, broadcast, run }: Options): void {
  channels.handle(IPC_CHANNELS.getUsage, () => run(Effect.flatMap(UsageService, ({ current }) => current)))
  channels.handle(IPC_CHANNELS.refreshUsage, () =>
    run(Effect.flatMap(UsageService, ({ refresh }) => refresh())),
  )

  const pushAndStart = Effect.gen(function* () {
    const usage = yield* UsageService
    // Subscribing comes before the start, so that a state reported while starting is not missed.
    yield* usage.subscribe((state) => broadcast(IPC_CHANNELS.usageChanged, state))
    yield* usage.start()
  })
  // Registration does not wait for the start. A failure is logged, and the two handlers stay
  // registered.
  run(pushAndStart).catch((error: unknown) => console.error('[usage] failed to start:', error))
}
