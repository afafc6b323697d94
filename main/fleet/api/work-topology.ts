/*
 * Gathers what authorizeCommand and authorizeFact need to judge a peer: canvases, seats and the
 * installation of each host. Control starts with current, which reads how things are now; its
 * result goes into projected, which adds the older canvases that the facts name. Both share a
 * small store of decoded portfolios, and current also keeps the last compiled seats. These live as
 * long as the object that workTopologies returns, so making a new one for each report would lose
 * them. Hosts that resolve to two installations fail the whole reading.
 */
import { Effect } from 'effect'
import type { InstallationId } from '../../../shared/work/types.ts'
import { compileActorSeatRegistry, decodeStationPortfolioBody, knownPortfolio } from '../../canvas/index.ts'
import type {
  CanvasDocuments,
  CanvasesService,
  ProjectedActorSeatRegistry,
  ProjectionHead,
  StationPortfolio,
  Topology,
} from '../../canvas/index.ts'
import type { StationConfiguration } from '../../state/index.ts'
import type { WorkRecord } from '../../records/index.ts'
import type { StationFleetTargetRepositoryShape, StationRepositoryShape } from '../../station/index.ts'
import { StationApiDependencyError, StationApiInvariantError } from './types.ts'
import { projectionBasisKey } from './work-admission.ts'
import type { StationWorkTopology } from './work-admission.ts'

interface Sources {
  readonly station: StationRepositoryShape
  readonly canvases: Pick<CanvasesService['Service'], 'authoritySnapshot'>
  readonly targets: Pick<StationFleetTargetRepositoryShape, 'list'>
}

/** Reads the canvases by which the reports of a peer are judged. */
export function workTopologies({ station, canvases, targets }: Sources) {
  const { installationId } = station
  const seatsOf = keepSeats()
  const portfolios = new Map<string, StationPortfolio>()

  /** To decode large canvases takes far longer than to judge a report by them, and most reports name the same ones. */
  const portfolioOf = Effect.fnUntraced(function* (reference: ProjectionHead, fault: string) {
    // The digest of the content is part of the key, so a changed projection never meets an old
    // entry.
    const key = projectionBasisKey(reference)
    const known = portfolios.get(key)
    if (known !== undefined) return known
    const projection = yield* station.projectionByReference(reference)
    // An absent projection is not remembered, so the next call asks the station again.
    if (projection === undefined) return undefined
    const portfolio = yield* Effect.try({
      try: () => decodeStationPortfolioBody(projection.body),
      catch: (cause) =>
        new StationApiDependencyError({ operation: 'report-topology', message: fault, cause }),
    })
    portfolios.set(key, portfolio)
    // A map keeps the order of insertion, so the fifth portfolio pushes out the one decoded first,
    // even if that was used a moment ago.
    if (portfolios.size > MOST_PORTFOLIOS) portfolios.delete(portfolios.keys().next().value!)
    return portfolio
  })

  /** How the canvases are now. */
  const current = Effect.fnUntraced(function* (
    configuration: StationConfiguration,
    peerInstallationId: InstallationId,
  ) {
    const { role: localRole, hostId: localHostId } = configuration
    const local = { localInstallationId: installationId, peerInstallationId, localRole, localHostId }
    // The station's own host goes in first, so a seat or target that gives it to another
    // installation is a conflict.
    const here = new Map([[localHostId, installationId]])
    if (localRole === 'remote') {
      const head = yield* station.projectionHead
      const fault = 'installed Remote projection could not be decoded'
      // Without a head nothing is decoded. A portfolio already known by its digest spares the
      // decoding, and a head whose projection cannot be found ends in the same failure as no head.
      const portfolio = head && (knownPortfolio(head.contentSha256) ?? (yield* portfolioOf(head, fault)))
      if (portfolio === undefined) {
        const message = 'Remote work exchange requires an installed projection'
        return yield* invariant('projection-required', message)
      }
      // A Remote learns of other hosts only through their seats. A host without one stays out of
      // the map, and sinkAuthority then counts it as the peer's.
      const installationByHostId = yield* joined(here, portfolio.actorSeats.map(seatHome), 'host')
      return { ...local, ...portfolio, installationByHostId }
    }
    // Canvases and digest come from one snapshot, because the digest stands for these canvases in
    // the key of the kept seats.
    const { documents, intentSha256 } = yield* canvases.authoritySnapshot
    const enrolled = yield* targets.list
    const homes = enrolled.map(
      ({ hostId, stationInstallationId }) => [hostId, stationInstallationId] as const,
    )
    const installationByHostId = yield* joined(here, homes, 'host')
    if (!enrolled.some(({ stationInstallationId }) => stationInstallationId === peerInstallationId)) {
      return yield* invariant('peer-identity-mismatch', 'report peer is not an active enrolled Remote')
    }
    const actorSeats = seatsOf(intentSha256, documents, installationByHostId)
    return { ...local, documents, actorSeats, installationByHostId }
  })

  /** How they were when the peer made these facts. A projection that was never made here is left out. */
  const projected = Effect.fnUntraced(function* (
    topology: StationWorkTopology,
    records: readonly WorkRecord[],
  ) {
    const projections = new Map<string, StationWorkTopology | 'forgotten'>()
    // A Remote refuses facts with such a basis before it looks them up, so it needs no old
    // canvases.
    if (topology.localRole === 'remote') return projections
    // Generations are compared as numbers: as text, "10" would come before "9". Without a head the
    // last one is 0.
    const last = BigInt((yield* station.projectionHead)?.generation ?? 0)
    for (const record of records) {
      if (record.recordType !== 'fact' || record.basis.kind !== 'projected-intent') continue
      const key = projectionBasisKey(record.basis)
      if (projections.has(key)) continue
      const fault = 'historical Station projection could not be decoded'
      const portfolio = yield* portfolioOf(record.basis, fault)
      if (portfolio === undefined) {
        // With 7 as the last generation, an absent 5 is forgotten and its facts are still judged
        // by other means, whereas 9 is left out and its facts are rejected.
        if (BigInt(record.basis.generation) <= last) projections.set(key, 'forgotten')
        continue
      }
      // A host keeps its installation for good, and one without a seat is known only from its target.
      const installationByHostId = yield* joined(
        topology.installationByHostId,
        portfolio.actorSeats.map(seatHome),
        'historical host',
      )
      // The order matters: the old canvases and seats replace those of today, while roles and
      // installations stay.
      projections.set(key, { ...topology, ...portfolio, installationByHostId })
    }
    return projections
  })

  return { current, projected }
}

const MOST_PORTFOLIOS = 4

const seatHome = (seat: { readonly hostId: string; readonly authorityInstallationId: InstallationId }) =>
  [seat.hostId, seat.authorityInstallationId] as const

function joined(
  known: Topology,
  homes: readonly (readonly [hostId: string, installationId: InstallationId])[],
  what: string,
): Effect.Effect<Topology, StationApiInvariantError> {
  // The copy keeps the caller's map as it was, which matters because projected joins onto the same
  // topology for each basis.
  const topology = new Map(known)
  for (const [hostId, installationId] of homes) {
    // An unknown host is compared with the new installation itself and passes, and so does a
    // repeated pair. Only a second, different installation for the same host fails, at the first
    // one met.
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

/** An agent that cannot be seated has no say, and must not keep the others from their work. */
function keepSeats() {
  let known: { readonly key: string; readonly seats: ProjectedActorSeatRegistry } | undefined
  return (intentSha256: string, documents: CanvasDocuments, hosts: Topology): ProjectedActorSeatRegistry => {
    // The hosts are part of the key because the same canvases give other seats when a host gets an
    // installation. The same hosts in another order only cost one more compilation.
    const key = JSON.stringify([intentSha256, ...hosts])
    if (known?.key !== key) known = { key, seats: compileActorSeatRegistry(documents, hosts, () => {}) }
    return known.seats
  }
}
