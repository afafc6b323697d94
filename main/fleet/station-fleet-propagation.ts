/*
 * Makes the handle of startFleet available as an Effect service, giving it a runner that carries
 * the services of the surrounding context.
 */
import { Context, Effect, Layer } from 'effect'
import { TheApplication } from '../base/subsystem.ts'
import { ownDiagnostics } from '../station/index.ts'
import { startFleet } from './start-fleet.ts'
import type { FleetServices } from './start-fleet.ts'

/** The Remotes of this installation, connected for as long as it is a Ruvoded Center. */
export class StationFleetPropagation extends Context.Service<
  StationFleetPropagation,
  Awaited<ReturnType<typeof startFleet>>
>()('@orlend/StationFleetPropagation') {}

export const StationFleetPropagationLive = Layer.effect(StationFleetPropagation)(
  Effect.gen(function* () {
    const services = yield* Effect.context<FleetServices>()
    const { version } = yield* TheApplication
    // A rejected start becomes a defect here, so it does not show in the error type of the layer.
    return yield* Effect.promise(() =>
      startFleet({ run: Effect.runPromiseWith(services), diagnostics: ownDiagnostics(version) }),
    )
  }),
)
