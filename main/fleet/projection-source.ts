import type { Run } from '../base/subsystem.ts'
import { CanvasesService, compileStationPortfolioBody } from '../canvas/index.ts'
import { PausePlane } from '../kernel/index.ts'
import { StationFleetTargetRepository, StationRepository } from '../station/index.ts'
import type { StationProjectionBody } from '../station/index.ts'
import { invariant } from './failures.ts'

type ProjectionServices = CanvasesService | PausePlane | StationFleetTargetRepository | StationRepository

/**
 * What every Remote should show: all canvases, and what of them plays. Made once for all Remotes whenever something has
 * changed.
 */
export class ProjectionSource {
  readonly #run: Run<ProjectionServices>
  #last: { readonly key: string; readonly projection: Promise<StationProjectionBody> } | undefined

  constructor(run: Run<ProjectionServices>) {
    this.#run = run
  }

  async current(): Promise<StationProjectionBody> {
    const run = this.#run
    const [station, canvases, pause, fleet] = await Promise.all([
      run(StationRepository),
      run(CanvasesService),
      run(PausePlane),
      run(StationFleetTargetRepository),
    ])
    const configuration = (await run(station.configuration))?.configuration
    if (configuration?.role !== 'command-center') throw invariant('command-center-role-required')
    const witness = await run(canvases.activeIntentWitness)
    const homes = new Map([
      [configuration.hostId, station.installationId],
      ...(await run(fleet.list)).map(
        ({ hostId, stationInstallationId }) => [hostId, stationInstallationId] as const,
      ),
    ])

    const play = (await run(canvases.list)).map(({ name }) => pause.stateFor(name))
    const key = JSON.stringify([witness.generation, witness.contentSha256, play, ...homes])
    if (this.#last?.key === key) return this.#last.projection
    const compile = async () => {
      const { documents, generation, intentSha256 } = await run(canvases.authoritySnapshot)
      return run(
        station.archiveProjection({
          scope: 'full',
          sourceCanvasGeneration: generation,
          sourceIntentSha256: intentSha256,
          body: compileStationPortfolioBody(documents, homes, pause.stateFor),
          createdAt: new Date().toISOString(),
        }),
      )
    }
    const projection = compile()
    this.#last = { key, projection }
    projection.catch(() => {
      this.#last = undefined
    })
    return projection
  }
}
