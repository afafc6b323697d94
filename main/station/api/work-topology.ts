/*
 * Works out which canvases, seats and host-to-installation map apply when a peer's report is
 * judged. A Remote takes them from its installed projection, a Command Center from its own
 * canvases and its enrolled targets. That present view is then the input for the historical ones,
 * which replace its canvases and seats by those of the projection a fact refers to. Both ways
 * share one small store of decoded portfolios, and both fail when a host would belong to two
 * installations.
 */
import { Effect } from 'effect'
import type { InstallationId } from '../../../shared/work/types.ts'
import { compileActorSeatRegistry } from '../../canvas/actor-seats.ts'
import type { Topology } from '../../canvas/actor-seats.ts'
import type { CanvasesService } from '../../canvas/canvases-service.ts'
import { decodeStationPortfolioBody } from '../../canvas/station-portfolio.ts'
import type { StationPortfolio } from '../../canvas/station-portfolio.ts'
import type { StationConfiguration } from '../../state/station-configuration.ts'
import type { WorkRecord } from '../../work/records.ts'
import type { StationProjectionBody } from '../protocol/api-records.ts'
import type { StationFleetTargetRepositoryShape } from '../state/fleet-targets.ts'
import type { StationRepositoryShape } from '../state/station-repository.ts'
import { StationApiDependencyError, StationApiInvariantError } from './types.ts'
import { projectionKey } from './work-admission.ts'
import type { StationWorkTopology } from './work-admission.ts'

interface Sources {
  readonly station: StationRepositoryShape
  readonly canvases: Pick<CanvasesService['Service'], 'authoritySnapshot'>
  readonly targets: Pick<StationFleetTargetRepositoryShape, 'list'>
}

/** Reads the canvases by which the reports of a peer are judged. */
export function workTopologies({ station, canvases, targets }: Sources) {
  const { installationId } = station
  const portfolioOf = keepPortfolios()

  // An effect, not a value: it runs anew each time it is yielded, so a newly installed projection
  // is seen by the next report. Just the decoding is saved.
  const ofRemote = Effect.gen(function* () {
    const projection = yield* station.projection
    if (projection === undefined) {
      const message = 'Remote work exchange requires an installed projection'
      return yield* invariant('projection-required', message)
    }
    return yield* portfolioOf(projection, 'installed Remote projection could not be decoded')
  })

  /** How the canvases are now. */
  const current = Effect.fnUntraced(function* (
    configuration: StationConfiguration,
    peerInstallationId: InstallationId,
  ) {
    const { role: localRole, hostId: localHostId } = configuration
    const local = { localInstallationId: installationId, peerInstallationId, localRole, localHostId }
    // The map starts with this machine, so a seat or target that gives its host id to another
    // installation is a conflict and does not replace it.
    const here = new Map([[localHostId, installationId]])
    if (localRole === 'remote') {
      const { documents, actorSeats } = yield* ofRemote
      const installationByHostId = yield* joined(here, actorSeats.map(seatHome), 'host')
      return { ...local, documents, actorSeats, installationByHostId }
    }
    const { documents } = yield* canvases.authoritySnapshot
    const enrolled = yield* targets.list
    const homes = enrolled.map(
      ({ hostId, stationInstallationId }) => [hostId, stationInstallationId] as const,
    )
    const installationByHostId = yield* joined(here, homes, 'host')
    // Being known is not enough on a Command Center: the peer's installation must be among the
    // listed targets, or the report fails before any seat is compiled.
    if (!enrolled.some(({ stationInstallationId }) => stationInstallationId === peerInstallationId)) {
      return yield* invariant('peer-identity-mismatch', 'report peer is not an active enrolled Remote')
    }
    // An agent without a seat has no say. It must not keep the others from their work.
    const actorSeats = compileActorSeatRegistry(documents, installationByHostId, () => {})
    return { ...local, documents, actorSeats, installationByHostId }
  })

  /** How they were when the peer made these facts. A projection that is not held here is left out. */
  const projected = Effect.fnUntraced(function* (
    topology: StationWorkTopology,
    records: readonly WorkRecord[],
  ) {
    const projections = new Map<string, StationWorkTopology>()
    if (topology.localRole === 'remote') return projections
    for (const record of records) {
      if (record.recordType !== 'fact' || record.basis.kind !== 'projected-intent') continue
      const key = projectionKey(record.basis)
      // Many facts can rest on the same projection, and one lookup serves them all.
      if (projections.has(key)) continue
      const projection = yield* station.projectionByReference(record.basis)
      if (projection === undefined) continue
      const { documents, actorSeats } = yield* portfolioOf(
        projection,
        'historical Station projection could not be decoded',
      )
      // A host keeps its installation for good, and one without a seat is known only from its target.
      const homes = actorSeats.map(seatHome)
      // Starts from the present map, so old seats can add hosts but not move one. If "studio"
      // belongs to A now and to B in the old projection, the whole call fails.
      const installationByHostId = yield* joined(topology.installationByHostId, homes, 'historical host')
      projections.set(key, { ...topology, documents, actorSeats, installationByHostId })
    }
    return projections
  })

  return { current, projected }
}

const seatHome = (seat: { readonly hostId: string; readonly authorityInstallationId: InstallationId }) =>
  [seat.hostId, seat.authorityInstallationId] as const

/**
 * Adds the homes to a copy, since the known map may be shared by several topologies. The same pair
 * twice is fine; a host with two different installations is an error.
 */
function joined(
  known: Topology,
  homes: readonly (readonly [hostId: string, installationId: InstallationId])[],
  what: string,
): Effect.Effect<Topology, StationApiInvariantError> {
  const topology = new Map(known)
  for (const [hostId, installationId] of homes) {
    // A host not seen before falls back to the installation being added, compares equal to it and
    // is let in.
    if ((topology.get(hostId) ?? installationId) !== installationId) {
      const message = `${what} ${JSON.stringify(hostId)} resolves to conflicting installations`
      return invariant('topology-invalid', message)
    }
    topology.set(hostId, installationId)
  }
  return Effect.succeed(topology)
}

const invariant = (reason: StationApiInvariantError['reason'], message: string) =>
  Effect.fail(new StationApiInvariantError({ operation: 'report', reason, message }))

const MOST_PORTFOLIOS = 4

/** To decode large canvases takes far longer than to judge a report by them, and most reports name the same ones. */
function keepPortfolios() {
  const known = new Map<string, StationPortfolio>()
  return ({ contentSha256, body }: StationProjectionBody, fault: string) =>
    Effect.try({
      try: () => {
        // Keyed by the hash of the content, so two projections with the same content share one
        // entry. A body that fails to decode throws before anything is stored and is tried again
        // next time.
        const portfolio = known.get(contentSha256) ?? decodeStationPortfolioBody(body)
        // A Map keeps the order of insertion, so taking the entry out and putting it back makes it
        // the newest. With A, B, C, D held, asking for A gives B, C, D, A; then E pushes out B.
        known.delete(contentSha256)
        known.set(contentSha256, portfolio)
        if (known.size > MOST_PORTFOLIOS) known.delete(known.keys().next().value!)
        return portfolio
      },
      catch: (cause) =>
        new StationApiDependencyError({ operation: 'report-topology', message: fault, cause }),
    })
}
