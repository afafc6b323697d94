/*
 * Answers the requests that a peer station sends and prepares and takes in the reports exchanged
 * with it. Each report first needs a topology, which says what is shared with the peer; a batch is
 * then judged record by record against it and stored, and the cursors read afterwards tell the
 * peer how far it was heard. Requests and responses take the same way through acceptBatch. The
 * state is flushed before a request is answered or a new report leaves. Between calls only the
 * memory of which cards were looked through is kept here.
 */
import { Effect, Layer, Semaphore } from 'effect'
import type { InstallationId } from '../../../shared/work/types.ts'
import { CanvasesService } from '../../canvas/index.ts'
import type { ProjectedActorSeatRegistry } from '../../canvas/index.ts'
import { farSeats } from '../../harness/index.ts'
import { PausePlane } from '../../kernel/index.ts'
import { StateEngine } from '../../state/index.ts'
import { WorkRepository, decideReportBatchAdmission } from '../../records/index.ts'
import type { ReportBatch, RouteCursor, WorkFact } from '../../records/index.ts'
import {
  STATION_API_PROTOCOL,
  StationFleetTargetRepository,
  StationPersistenceError,
  StationRepository,
  reportResponseSwapsDirection,
} from '../../station/index.ts'
import type {
  ProjectRequest,
  ReportRequest,
  StationApiResponse,
  StationFacts,
  StationReadiness,
  StatusResponse,
} from '../../station/index.ts'
import { pageStationReport, ROUTE_PAGE_LIMIT } from './report-paging.ts'
import { StationApiInvariantError, StationApiService } from './types.ts'
import type { StationApiFailure, StationApiPeer } from './types.ts'
import { authorizeCommand, authorizeFact, authorizeNotedFact, cardsOfPeer } from './work-admission.ts'
import type { StationWorkTopology } from './work-admission.ts'
import { workTopologies } from './work-topology.ts'

export const StationApiLive = Layer.effect(StationApiService)(
  Effect.gen(function* () {
    const state = yield* StateEngine
    const station = yield* StationRepository
    const work = yield* WorkRepository
    const canvases = yield* CanvasesService
    const pause = yield* PausePlane
    const topologies = workTopologies({ station, canvases, targets: yield* StationFleetTargetRepository })
    const { installationId } = station

    /**
     * A peer never forgets what it has heard. If this installation did, in a power failure, the two would refuse each
     * other for ever: so nothing leaves that is not safe on the disk.
     */
    const onceSafe = <A>(answer: Effect.Effect<A, StationApiFailure>): Effect.Effect<A, StationApiFailure> =>
      Effect.tap(answer, () =>
        Effect.mapError(
          state.flush,
          (cause) => new StationPersistenceError({ operation: 'flush', message: cause.message, cause }),
        ),
      )

    /** The canvases shared with a peer with which this installation may exchange reports. */
    const topologyFor = Effect.fnUntraced(function* (peer: InstallationId) {
      // A Remote has one possible peer, the Ruvoded Center it is paired with, and that is settled
      // here. In the other role the peer is passed on as it is, and the lookup of the topology has
      // to deal with it.
      const stored = yield* station.configuration
      if (stored === undefined) {
        const message = 'report exchange requires a configured installation role'
        return yield* refuse('report', 'configuration-required', message)
      }
      if (stored.configuration.role === 'remote') {
        const pairing = yield* station.pairing
        if (pairing === undefined) {
          const message = 'Remote report exchange requires a paired Ruvoded Center'
          return yield* refuse('report', 'pairing-required', message)
        }
        if (pairing.commandCenterInstallationId !== peer) {
          const message = 'report peer does not match the paired Ruvoded Center'
          return yield* refuse('report', 'peer-identity-mismatch', message)
        }
      }
      return yield* topologies.current(stored.configuration, peer)
    })

    // Kept in memory only. After a start the first look at a peer goes through each canvas that
    // has cards of it.
    const lookedThrough = new Map<InstallationId, LookedThrough>()

    /** What a machine has told of a canvas without a card of it counts as soon as it has one there. */
    const takeInNoted = (topology: StationWorkTopology) => {
      const { peerInstallationId: peer, localRole, documents, actorSeats } = topology
      // Fetched and stored without a yield in between, so two reports of one peer share the same
      // semaphore.
      const last: LookedThrough = lookedThrough.get(peer) ?? {
        alone: Semaphore.makeUnsafe(1),
        cards: new Map(),
      }
      lookedThrough.set(peer, last)
      // Compares the object, not its content: the same registry means that no new cards can have
      // appeared since the last complete look. A Remote takes in nothing this way.
      if (localRole === 'remote' || last.actorSeats === actorSeats) return Effect.void
      const look = Effect.gen(function* () {
        const cards = new Map<string, string>()
        for (const canvasName of documents.keys()) {
          const ids = cardsOfPeer(topology, canvasName).map(({ id }) => id)
          // Cards "w1" and "w2" give "w1 w2". If "w2" goes, the text becomes "w1" and the canvas
          // is looked through again; if nothing changes it is skipped. A canvas without cards is
          // skipped too, but its empty text is kept, so cards that come back count as new.
          const here = ids.join(' ')
          const authorizeFact = (fact: WorkFact) => authorizeNotedFact(topology, fact)
          const isNew = here !== '' && here !== last.cards.get(canvasName)
          if (isNew) yield* work.takeInNoted({ peer, canvasName, authorizeFact })
          cards.set(canvasName, here)
        }
        // Written only after the loop. If one canvas fails, the old memory stays and the next call
        // repeats them all; noting the registry earlier would make that call return at once and
        // leave the rest out.
        last.cards = cards
        last.actorSeats = actorSeats
      })
      // A caller that had to wait compares with the cards the one before it has noted, because
      // they are read inside the effect. Canvases already done are therefore not looked through
      // twice.
      return last.alone.withPermits(1)(look)
    }

    // Expects a sender that was checked already: the peer is taken from the topology, and the
    // batch itself does not name one.
    const acceptBatch = Effect.fnUntraced(function* (topology: StationWorkTopology, batch: ReportBatch) {
      const { peerInstallationId: peer } = topology
      // In the order in which it was done.
      yield* takeInNoted(topology)
      // Looked up for the whole batch beforehand, since the check of each fact needs them.
      const projections = yield* topologies.projected(topology, batch.records)
      const { received } = yield* station.cursorsWith(peer)
      return yield* work.acceptRecords({
        senderInstallationId: peer,
        records: batch.records,
        peerAcknowledgements: batch.acknowledge,
        authorizeCommand: (command) => authorizeCommand(topology, command),
        authorizeFact: (fact) => authorizeFact(topology, projections, fact),
        // Judges the answer that this batch would call for: the new records with the cursors known
        // before and those added now. An answer too large or otherwise not admitted must show
        // here, while the batch can still be rejected, and not when the peer receives it.
        admitResponse: ({ emitted, acknowledge }) => {
          const answer = { records: emitted, acknowledge: [...received, ...acknowledge], hasMore: false }
          const { _tag } = decideReportBatchAdmission(answer)
          return _tag === 'admitted'
            ? { _tag }
            : { _tag: 'rejected', message: `mandatory report response violates ${_tag}` }
        },
      })
    })

    /** What this installation wrote on one route and the peer has not acknowledged. */
    const unacknowledged = (entityHome: InstallationId, acknowledged: readonly RouteCursor[]) =>
      work.recordsAfter({
        route: { eventHome: installationId, entityHome },
        after: acknowledged.find((cursor) => cursor.entityHome === entityHome)?.through,
        limit: ROUTE_PAGE_LIMIT,
      })

    // This installation is always the sender. An answer made with the peer as target thus swaps
    // the direction of the request, which the other side checks.
    const reportTo = (targetInstallationId: InstallationId, batch: ReportBatch): ReportRequest => ({
      protocol: STATION_API_PROTOCOL,
      op: 'report',
      senderInstallationId: installationId,
      targetInstallationId,
      batch,
    })

    const handleReport = Effect.fnUntraced(function* (request: ReportRequest, session: StationApiPeer) {
      const { senderInstallationId, targetInstallationId, batch, seats } = request
      // An enrolled session brings its own id, which counts more than what the request claims; a
      // difference is refused below. On the other kind of session the claimed sender is used, and
      // on a Remote topologyFor has compared it with the pairing.
      const peer = session.kind === 'enrolled-remote' ? session.installationId : senderInstallationId
      const topology = yield* topologyFor(peer)
      if (senderInstallationId !== peer || targetInstallationId !== installationId) {
        const message = 'report sender/target do not match this admitted peer session'
        return yield* refuse('report', 'report-direction-mismatch', message)
      }
      const isRemote = topology.localRole === 'remote'
      // Both sides must agree: a Remote needs the session opened by the Ruvoded Center, the
      // Ruvoded Center an enrolled one. The two crossed cases are refused.
      if (isRemote !== (session.kind === 'command-center-route')) {
        const message = isRemote
          ? 'Remote accepts reports only on its Ruvoded Center-opened session'
          : 'Ruvoded Center accepts reports only from an enrolled Remote session'
        return yield* refuse('report', 'peer-role-mismatch', message)
      }
      // Also when its work is refused: an agent may wait for the operator.
      if (!isRemote) farSeats.hear(peer, seatsPlacedOn(peer, topology), seats)
      const { emitted } = yield* acceptBatch(topology, batch)
      // Has to be read after the batch was accepted. Only then do the cursors include what just
      // came in, and what the peer acknowledged with it is not sent again.
      const { received, acknowledged } = yield* station.cursorsWith(peer)
      // The route of a Remote has no gaps: the outcomes of the commands wait for their turn behind all that it did before.
      const answer = isRemote ? yield* unacknowledged(installationId, acknowledged) : emitted
      // Only as much as fits goes out. The rest is marked by hasMore and is found again, as the
      // peer has not acknowledged it.
      return reportTo(peer, pageStationReport(received, answer))
    })

    const handleProject = Effect.fnUntraced(function* (request: ProjectRequest) {
      const stored = yield* station.configuration
      if (stored?.configuration.role !== 'remote') {
        const message = 'projection install requires a Remote installation'
        return yield* refuse('project', 'local-role-mismatch', message)
      }
      if ((yield* station.pairing) === undefined) {
        const message = 'projection install requires a paired Ruvoded Center'
        return yield* refuse('project', 'pairing-required', message)
      }
      // Nothing runs yet, this only describes the install. After it succeeds the pause state
      // follows; old projections are then removed in a detached fiber, so the answer does not wait
      // for that and does not fail with it.
      const installed = station
        .installProjection(request)
        .pipe(Effect.tap(pause.follow), Effect.tap(Effect.forkDetach(station.forgetOldProjections())))
      // Gets the install itself and not its result, so that it can surround the change.
      return yield* canvases.announceChangesOf(installed)
    })

    const handleStatus = Effect.fnUntraced(function* (readiness: StationReadiness) {
      const known = yield* station.statusFacts
      // Taken apart so that the spread below sends neither the pairing nor the acknowledgements of
      // other peers.
      const { pairing, peerAcknowledgedThrough, ...facts } = known
      // A station without a role passes and still gets an answer, so its state can be asked before
      // it is set up.
      if (facts.configuration?.role === 'command-center') {
        const message = 'a Remote may not initiate Station status against Ruvoded Center'
        return yield* refuse('status', 'local-role-mismatch', message)
      }
      // Acknowledgements are narrowed down to the paired Ruvoded Center. Without a pairing the
      // comparison is with undefined and the list is empty.
      const status: StatusResponse = {
        protocol: STATION_API_PROTOCOL,
        op: 'status',
        state: stateOf(known, readiness),
        ...facts,
        peerAcknowledgedThrough: peerAcknowledgedThrough
          .filter(({ peerInstallationId }) => peerInstallationId === pairing?.commandCenterInstallationId)
          .map(({ acknowledgement }) => acknowledgement),
        readiness,
        observedAt: new Date().toISOString(),
      }
      return status
    })

    return {
      handle: (request, readiness, peer) => {
        const { op } = request
        // Reports travel both ways; everything else changes or reveals the station itself and is
        // left to the Ruvoded Center.
        if (op !== 'report' && peer.kind !== 'command-center-route') {
          return refuse(op, 'peer-role-mismatch', `${op} may be initiated only by Ruvoded Center`)
        }
        const answer = (): Effect.Effect<StationApiResponse, StationApiFailure> => {
          switch (request.op) {
            case 'pair':
              return station.pair(request)
            case 'configure':
              return station.configureRemote(request)
            case 'project':
              return handleProject(request)
            case 'report':
              return handleReport(request, peer)
            case 'status':
              return handleStatus(readiness)
          }
        }
        // Surrounds each kind of request, so a new one added to the switch is flushed as well. If
        // the flush fails, the peer gets a persistence failure instead of the answer.
        return onceSafe(answer())
      },

      meet: ({ installationId: peer, receivedThrough }) => work.countOnFrom(peer, receivedThrough),

      // Lets cards count that were drawn since the last report, without waiting for the peer to
      // send another.
      takeInNoted: (peer) => Effect.flatMap(topologyFor(peer), takeInNoted),

      prepareReport: (peer, knownToPeer) =>
        onceSafe(
          Effect.gen(function* () {
            const { localRole } = yield* topologyFor(peer)
            const { received, acknowledged } = yield* station.cursorsWith(peer)
            // Only a Remote tells facts of its own route here. Commands, on the route whose
            // entities live with the peer, are looked up in both roles. Paging then takes from the
            // two by turns: facts F1, F2 and command C1 go out as F1, C1, F2.
            const facts = localRole === 'remote' ? yield* unacknowledged(installationId, acknowledged) : []
            const commands = yield* unacknowledged(peer, acknowledged)
            // A peer that says what it knows is not told more than that. Without such a list all
            // received cursors go out as they are.
            const acknowledge = knownToPeer ? received.flatMap(upTo(knownToPeer)) : received
            return reportTo(peer, pageStationReport(acknowledge, facts, commands))
          }),
        ),

      acceptReportResponse: Effect.fnUntraced(function* (peer, request, response) {
        const topology = yield* topologyFor(peer)
        // Three things have to hold: the request was sent from here, it went to this peer, and the
        // response runs exactly the other way. Otherwise a late or foreign response could be taken
        // for this one.
        const isAnswer =
          request.senderInstallationId === installationId &&
          request.targetInstallationId === peer &&
          reportResponseSwapsDirection(request, response)
        if (!isAnswer) {
          const message = 'report response does not correlate to the exact peer request'
          return yield* refuse('report-response', 'report-response-mismatch', message)
        }
        const { batch } = response
        // Checked before anything is stored, so one command makes the whole response fail and none
        // of its records is kept.
        if (batch.records.some(({ recordType }) => recordType === 'command')) {
          const message = 'Station commands are carried only in Ruvoded Center-initiated report requests'
          return yield* refuse('report-response', 'report-response-command', message)
        }
        // The canvases may have changed since the peer told of its seats.
        if (topology.localRole !== 'remote') farSeats.hear(peer, seatsPlacedOn(peer, topology))
        // Counted for the caller, who also learns from peerHasMore whether another report is
        // worthwhile.
        const { accepted, idempotent, rejected } = yield* acceptBatch(topology, batch)
        const { received: receivedThrough } = yield* station.cursorsWith(peer)
        return { accepted, idempotent, rejected, receivedThrough, peerHasMore: batch.hasMore }
      }),
    }
  }),
)

/** How a peer stood when what it had told was last looked through for what counts by now. */
interface LookedThrough {
  /** One that has told much keeps only its own reports waiting. */
  readonly alone: Semaphore.Semaphore
  /** The same object as long as neither canvases nor machines have changed. */
  actorSeats?: ProjectedActorSeatRegistry
  /** Its cards on each canvas. */
  cards: ReadonlyMap<string, string>
}

/**
 * Gives the lower of two cursors of a route. If the peer knows "9" and "10" was received, "9" is
 * told; compared as text, "10" would come first and be told instead. A route that the peer does
 * not know gives an empty list and drops out in flatMap.
 */
const upTo = (known: readonly RouteCursor[]) => (cursor: RouteCursor) => {
  const told = known.find((one) => one.eventHome === cursor.eventHome && one.entityHome === cursor.entityHome)
  return told ? [BigInt(told.through) < BigInt(cursor.through) ? told : cursor] : []
}

/**
 * The bindings of seats whose authority is the given station. They go along with what a peer tells
 * of its seats, so that its word can be held against where the canvases place them.
 */
const seatsPlacedOn = (station: InstallationId, { actorSeats }: StationWorkTopology): ReadonlySet<string> =>
  new Set(
    actorSeats
      .filter(({ authorityInstallationId }) => authorityInstallationId === station)
      .map(({ bindingId }) => bindingId),
  )

/** A station works once it has a role and, on a Remote, canvases. */
function stateOf(
  { configuration, pairing, projection }: StationFacts,
  readiness: StationReadiness,
): StatusResponse['state'] {
  // The order matters. Without a role only the pairing tells the states apart, and a Remote
  // without a projection is "configured" even when all parts are ready.
  if (configuration === undefined) return pairing === undefined ? 'unenrolled' : 'paired'
  if (configuration.role === 'remote' && projection === undefined) return 'configured'
  // One part that is not ready is enough: database true and session false give "degraded".
  return Object.values(readiness).every(Boolean) ? 'ready' : 'degraded'
}

/**
 * Gives an effect that fails and does not throw. Inside a generator it needs "return yield*":
 * without the yield nothing fails, and the return lets the compiler narrow what was checked.
 */
const refuse = (operation: string, reason: StationApiInvariantError['reason'], message: string) =>
  Effect.fail(new StationApiInvariantError({ operation, reason, message }))
