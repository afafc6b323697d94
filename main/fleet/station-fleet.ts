import { Context, Effect, Layer } from 'effect'
import { TheApplication } from '../base/subsystem.ts'
import { ownDiagnostics } from '../station/index.ts'
import { startFleet } from './start-fleet.ts'
import type { FleetServices } from './start-fleet.ts'

/** The Remotes of this installation, connected for as long as it is a Ruvoded Center. */
export class StationFleet extends Context.Service<StationFleet, Awaited<ReturnType<typeof startFleet>>>()(
  '@orlend/StationFleet',
) {}

export const StationFleetLive = Layer.effect(StationFleet)(
  Effect.gen(function* () {
    const services = yield* Effect.context<FleetServices>()
    const { version } = yield* TheApplication
    return yield* Effect.promise(() =>
      startFleet({ run: Effect.runPromiseWith(services), diagnostics: ownDiagnostics(version) }),
    )
  }),
)
