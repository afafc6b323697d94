import { hash } from 'node:crypto'
import type { InstallationId } from '../../shared/work/types.ts'
import type { Run } from '../base/subsystem.ts'
import { PAUSED_CANVAS } from '../../shared/canvas/factory-pause.ts'
import { resolveNodeHostId } from '../../shared/canvas/station-hosts.ts'
import {
  CanvasesService,
  STATION_PORTFOLIO_MAX_CANVASES,
  compileStationPortfolioBody,
} from '../canvas/index.ts'
import type { CanvasDocuments } from '../canvas/index.ts'
import { PausePlane } from '../kernel/index.ts'
import { connectedStations, StationFleetTargetRepository, StationRepository } from '../station/index.ts'
import type { StationFleetTargetIdentity, StationProjectionBody } from '../station/index.ts'
import { invariant } from './failures.ts'
import { ShownProjections } from './shown-projections.ts'
import { UndecidedMachines } from './undecided-machines.ts'
import type { Shown, WaysToRemotes } from './undecided-machines.ts'

type ProjectionServices = CanvasesService | PausePlane | StationFleetTargetRepository | StationRepository

/**
 * What every Remote should show: all canvases, and what of them plays. Made once for all Remotes whenever something has
 * changed.
 */
export class ProjectionSource {
  readonly undecided: UndecidedMachines
  readonly #run: Run<ProjectionServices>
  readonly #shown = new ShownProjections()
  readonly #resting = new Set<InstallationId>()
  /** The canvases that play in what was last made for a machine. */
  readonly #playing = new Map<InstallationId, ReadonlySet<string>>()
  /** What was last made of which canvases for an undecided machine. */
  readonly #made = new Map<InstallationId, string>()
  #last: { readonly key: string; readonly projection: Promise<StationProjectionBody> } | undefined

  constructor(run: Run<ProjectionServices>, remotes: WaysToRemotes) {
    this.#run = run
    this.undecided = new UndecidedMachines(run, remotes)
  }

  /** Numbered above what the Remote shows from before a backup was restored here. */
  async currentFor(remote: InstallationId, above = '0'): Promise<StationProjectionBody> {
    const run = this.#run
    const [station, canvases, pause] = await Promise.all([
      run(StationRepository),
      run(CanvasesService),
      run(PausePlane),
    ])
    const { ownHostId, homes } = await this.#topology()
    const witness = await run(canvases.activeIntentWitness)

    const pauseOf = this.#resting.has(remote) ? () => PAUSED_CANVAS : pause.stateFor
    const names = (await run(canvases.list)).map(({ name }) => name)
    const play = names.map((name) => pauseOf(name))
    this.#playing.set(remote, new Set(names.filter((_, index) => play[index]!.playing)))
    const key = JSON.stringify([witness.generation, witness.contentSha256, play, ...homes])
    const known = this.#last?.key === key ? await this.#last.projection : undefined
    if (known && BigInt(known.generation) > BigInt(above)) return known
    const compile = async () => {
      const { documents, generation, intentSha256 } = await run(canvases.authoritySnapshot)
      return run(
        station.archiveProjection(
          {
            scope: 'full',
            sourceCanvasGeneration: generation,
            sourceIntentSha256: intentSha256,
            body: compileStationPortfolioBody(asManyAsFit(documents, ownHostId), homes, pauseOf),
            createdAt: new Date().toISOString(),
          },
          above,
        ),
      )
    }
    const projection = compile()
    this.#last = { key, projection }
    projection.catch(() => {
      this.#last = undefined
    })
    return projection
  }

  /**
   * What a machine gets in place of the canvases as they are, as long as the operator has not decided what becomes of the
   * cards that only it has. It is not archived: what was done with them is judged like all that was forgotten.
   */
  async insteadFor(
    target: StationFleetTargetIdentity,
    shown: Shown,
    desired: Shown,
  ): Promise<Pick<StationProjectionBody, 'body' | 'contentSha256'> | 'as they are' | undefined> {
    const kept = await this.undecided.keptOn(target, shown)
    if (kept === undefined || kept === 'as they are') return kept
    const machine = target.stationInstallationId
    const isResting = this.#resting.has(machine)
    const madeInto = (contentSha256: string) => [isResting, desired.contentSha256, contentSha256].join(' ')
    // To write large canvases anew for each report would hold up everything else.
    if (this.#made.get(machine) === madeInto(shown.contentSha256)) return 'as they are'
    const { ownHostId, homes } = await this.#topology()
    const pauseOf = isResting ? () => PAUSED_CANVAS : kept.pauseOf
    const body = compileStationPortfolioBody(asManyAsFit(kept.documents, ownHostId), homes, pauseOf)
    const contentSha256 = hash('sha256', body)
    this.#made.set(machine, madeInto(contentSha256))
    kept.given.add(contentSha256)
    return { body, contentSha256 }
  }

  async #topology() {
    const [station, fleet] = [
      await this.#run(StationRepository),
      await this.#run(StationFleetTargetRepository),
    ]
    const configuration = (await this.#run(station.configuration))?.configuration
    if (configuration?.role !== 'command-center') throw invariant('command-center-role-required')
    const remotes = (await this.#run(fleet.list)).map(
      ({ hostId, stationInstallationId }) => [hostId, stationInstallationId] as const,
    )
    const homes = new Map([[configuration.hostId, station.installationId], ...remotes])
    return { ownHostId: configuration.hostId, homes }
  }

  /** To a machine that is about to leave, everything is paused. Fails for one that has to keep what it shows. */
  rest(remote: InstallationId, isLeaving: boolean): void {
    if (isLeaving && this.undecided.isUnread(remote)) {
      throw new Error('decide first, under Notify, what becomes of its agents')
    }
    if (isLeaving) this.#resting.add(remote)
    else this.#resting.delete(remote)
  }

  sent(remote: InstallationId, generation: string): void {
    this.#shown.sent(remote, generation)
  }

  /** The Remote shows it, and has told all that it did before. Older ones may be forgotten then. */
  async caughtUp(remote: InstallationId, generation: string): Promise<void> {
    this.#shown.caughtUp(remote, generation)
    connectedStations.setPlaying(remote, this.#playing.get(remote) ?? new Set())
    const [station, fleet] = [
      await this.#run(StationRepository),
      await this.#run(StationFleetTargetRepository),
    ]
    const remotes = (await this.#run(fleet.list)).map(({ stationInstallationId }) => stationInstallationId)
    await this.#run(station.forgetOldProjections((one) => this.#shown.isNeeded(remotes, one)))
  }
}

/** When there are more canvases than a Remote takes, those on which nothing stands on another machine stay here. */
const asManyAsFit = (documents: CanvasDocuments, ownHostId: string): CanvasDocuments =>
  documents.size <= STATION_PORTFOLIO_MAX_CANVASES
    ? documents
    : new Map(
        [...documents].filter(([, { nodes }]) => nodes.some((node) => resolveNodeHostId(node) !== ownHostId)),
      )
