/*
 * Carries out the repository over the state engine: reads go through one helper, writes through
 * another that runs a transaction, and both turn what is thrown into typed failures. Pairing,
 * configuring and installing first compare the request with this installation's own id, and reach
 * the database only when that passes. Archiving, installing and the status facts share one
 * remembered active projection, so its canvases are not hashed again for each of them. Forgetting
 * old projections goes by a counter that lives as long as the service does.
 */
import { Effect, Layer } from 'effect'
import { messageOf } from '../../../shared/message-of.ts'
import { StationPortfolioError, selectProjectionHead } from '../../canvas/index.ts'
import { setHostsSnapshot } from '../../hosts/index.ts'
import { StateEngine, StateEngineError, selectStationConfiguration } from '../../state/index.ts'
import type { StateReader, StateWriter } from '../../state/index.ts'
import type { RouteCursor } from '../../records/index.ts'
import { ensureInstallation } from '../installation.ts'
import { STATION_API_PROTOCOL } from '../protocol/api-records.ts'
import { assertOneHost, configureStation, pairStation, registrationOf, selectPairing } from './enrolment.ts'
import {
  StationConfigurationError,
  StationIdentityMismatchError,
  StationPairingConflictError,
  StationPairingTopologyError,
  StationPersistenceError,
  StationProjectionIntegrityError,
  StationSelfPairingError,
} from './failures.ts'
import {
  ActiveProjection,
  archiveProjection,
  assertPortfolio,
  assertWhole,
  disownProjections,
  hasProjection,
  installProjection,
  referenceTo,
  selectProjection,
} from './projection-versions.ts'
import { forgetOldProjections } from './old-projections.ts'
import { StationRepository } from './station-repository.ts'
import type { StationFacts } from './station-repository.ts'

/**
 * The installation id is settled while the layer is built, so the checks below compare against one
 * fixed value and need no database.
 */
export const StationRepositoryLive = Layer.effect(StationRepository)(
  Effect.gen(function* () {
    const state = yield* StateEngine
    const installationId = yield* ensureInstallation

    // What these three run refuses by throwing one of the failures that stand after it.
    const read = <A, Refusals extends RefusalClasses>(
      operation: string,
      body: (db: StateReader) => A,
      ...refusals: Refusals
    ) => Effect.mapError(state.read(`station.${operation}`, body), refusalOr(operation, refusals))

    // The clock is read once, inside the transaction, so whatever the body writes in one run bears
    // the same time. A class left out of the refusals does not get lost: it comes out as a
    // StationPersistenceError.
    const change = <A, Refusals extends RefusalClasses>(
      operation: string,
      body: (db: StateWriter, now: string) => A,
      ...refusals: Refusals
    ) =>
      Effect.mapError(
        state.transaction(`station.${operation}`, (db) => body(db, new Date().toISOString())),
        refusalOr(operation, refusals),
      )

    /** Whatever needs no database is looked at before. */
    const check = <Refusals extends RefusalClasses>(
      operation: string,
      body: () => void,
      ...refusals: Refusals
    ) => Effect.try({ try: body, catch: refusalOr(operation, refusals) })

    // Throws, and therefore has to run inside `check`, which lists the mismatch among its
    // refusals. The operation is only passed on into the failure, to say which request went to the
    // wrong installation.
    const assertMeant = (
      operation: StationIdentityMismatchError['operation'],
      receivedInstallationId: string,
    ) => {
      if (receivedInstallationId === installationId) return
      const localInstallationId = installationId
      throw new StationIdentityMismatchError({ operation, localInstallationId, receivedInstallationId })
    }

    // One instance for the whole service. It compares what it remembers with the head at each
    // read, so a head that was moved by other means is noticed, and the body is then read and
    // hashed anew.
    const activeProjection = new ActiveProjection()

    // What an earlier run of the application has left is looked through first.
    let newProjections = Infinity

    return {
      installationId,
      pairing: read('pairing', selectPairing),
      configuration: read('configuration', selectStationConfiguration),
      projectionHead: read('projection-head', selectProjectionHead),
      // Undefined has two meanings here: no such generation with that hash, or canvases that are
      // forgotten. A body that does not fit its hash is a failure instead.
      projectionByReference: (reference) =>
        read(
          'projection-by-reference',
          (db) => selectProjection(db, reference),
          StationProjectionIntegrityError,
        ),
      // Looks up the name alone and hashes no body, so it has no integrity failure to list.
      knowsProjection: (reference) => read('knows-projection', (db) => hasProjection(db, reference)),
      disownProjections: change('disown-projections', disownProjections),

      // With 4 active and `above` at 7 the answer is 8, even for unchanged canvases, because 4 is
      // not above 7. With 9 active, unchanged canvases keep 9 and others get 10. The flush comes
      // after the transaction and before the caller sees the number; if it fails, the caller gets
      // a failure and no number to send.
      archiveProjection: (projection, above = '0') =>
        change(
          'archive-projection',
          (db, now) => archiveProjection(db, activeProjection, projection, above, now),
          StationProjectionIntegrityError,
        ).pipe(
          // A number that was sent may never be given to other canvases.
          Effect.tap(Effect.mapError(state.flush, refusalOr('archive-projection', []))),
        ),

      // Suspended so that the counter moves each time the effect is run, not once when it is
      // built.
      forgetOldProjections: (isNeeded = () => false) =>
        Effect.suspend(() => {
          // Infinity plus one is still Infinity, so the first run goes through. After that the
          // counter starts at 0: the next 19 runs do nothing, and the twentieth reaches 20 and
          // goes through again. It is reset before the work, so a pass that breaks off is not
          // repeated at once.
          if (++newProjections < WORTH_THE_WHILE) return Effect.void
          newProjections = 0
          return forgetOldProjections(state, isNeeded)
        }),
      pair: (request) => {
        const { commandCenterInstallationId, stationInstallationId } = request
        // The order matters: once the request is known to be meant for this installation, finding
        // the same id as command center means that it would be paired with itself.
        const assertOther = () => {
          assertMeant('pair', stationInstallationId)
          if (commandCenterInstallationId === installationId) {
            throw new StationSelfPairingError({ installationId })
          }
        }
        // The check is a step of its own, so a refused request opens no transaction. The two lists
        // of classes differ because each names what its own step can throw.
        return check('pair', assertOther, StationIdentityMismatchError, StationSelfPairingError).pipe(
          Effect.andThen(
            change(
              'pair',
              (db, now) => pairStation(db, request, now),
              StationPairingConflictError,
              StationPairingTopologyError,
            ),
          ),
          Effect.map((pairedAt) => ({
            protocol: STATION_API_PROTOCOL,
            op: 'pair',
            commandCenterInstallationId,
            stationInstallationId,
            pairedAt,
          })),
        )
      },

      // The answer repeats the request, but its host is taken from the hosts that configuring
      // resulted in.
      configureRemote: (request) => {
        const assertFits = () => {
          assertOneHost(request)
          assertMeant('configure', request.installationId)
        }
        return check('configure', assertFits, StationConfigurationError, StationIdentityMismatchError).pipe(
          Effect.andThen(
            change('configure', (db, now) => configureStation(db, request, now), StationConfigurationError),
          ),
          Effect.map(({ configuredAt, hosts }) => {
            // Done only after the transaction has succeeded, so a refused or failed configuration
            // leaves the snapshot of hosts as it was.
            setHostsSnapshot(hosts)
            return { ...request, host: registrationOf(hosts, request.host.id), configuredAt }
          }),
        )
      },

      installProjection: (request) => {
        const { stationInstallationId, projection } = request
        // From cheap to costly: first the address, then the hash over the body, then decoding it.
        // A body damaged on its way is therefore reported as an integrity failure, not as a
        // portfolio that cannot be decoded.
        const assertSound = () => {
          assertMeant('project', stationInstallationId)
          assertWhole(projection)
          assertPortfolio(projection.body)
        }
        // The integrity failure stands in both lists: here it concerns the body that came in, in
        // the transaction the one already held, which may be hashed when it is read for
        // comparison. An offer that is stale or in conflict is no failure; it comes back as the
        // decision, beside the projection that stays active.
        return check(
          'install-projection',
          assertSound,
          StationIdentityMismatchError,
          StationProjectionIntegrityError,
          StationPortfolioError,
        ).pipe(
          Effect.andThen(
            change(
              'install-projection',
              (db, now) => installProjection(db, activeProjection, projection, now),
              StationProjectionIntegrityError,
            ),
          ),
          Effect.map((installed) => ({
            protocol: STATION_API_PROTOCOL,
            op: 'project',
            stationInstallationId,
            ...installed,
          })),
        )
      },

      statusFacts: read(
        'status-facts',
        (db) => statusFacts(db, installationId, activeProjection),
        StationProjectionIntegrityError,
      ),

      // The two lists look in opposite directions: received cursors are picked by the home of the
      // events, acknowledgements by the peer that gave them.
      cursorsWith: (peer) =>
        read('cursors', (db) => ({
          received: db.all<RouteCursor>(`${SELECT_RECEIVED} WHERE event_home = ? ${IN_ORDER}`, [peer]),
          acknowledged: db.all<RouteCursor>(
            `SELECT ${CURSOR} FROM station_peer_ack_cursors WHERE peer_installation_id = ? ${IN_ORDER}`,
            [peer],
          ),
        })),
    }
  }),
)

/** The schema is touched to forget projections, so it is done for several at once. */
const WORTH_THE_WHILE = 20

/**
 * Facts that do not exist are left out instead of being set to undefined, since spreading
 * undefined adds nothing.
 */
function statusFacts(
  db: StateReader,
  installationId: string,
  activeProjection: ActiveProjection,
): StationFacts {
  const pairing = selectPairing(db)
  const configured = selectStationConfiguration(db)
  // Goes through the remembered projection, so asking for the status often does not read megabytes
  // each time. When the head has changed, this is where a damaged body makes the status fail.
  const projection = activeProjection.read(db)
  return {
    installationId,
    ...(pairing && { pairing }),
    ...configured,
    ...(projection && { projection: referenceTo(projection) }),
    receivedThrough: db.all<RouteCursor>(`${SELECT_RECEIVED} ${IN_ORDER}`),
    peerAcknowledgedThrough: db
      .all<RouteCursor & { peerInstallationId: string }>(
        `SELECT peer_installation_id AS peerInstallationId, ${CURSOR}
          FROM station_peer_ack_cursors ORDER BY peer_installation_id, event_home, entity_home`,
      )
      .map(({ peerInstallationId, ...acknowledgement }) => ({ peerInstallationId, acknowledgement })),
  }
}

/**
 * `never` as arguments admits classes with any constructor. Since the list is inferred from the
 * call, the failure type names just the classes given there.
 */
type RefusalClasses = readonly (abstract new (...args: never) => unknown)[]

const refusalOr =
  <Refusals extends RefusalClasses>(operation: string, refusals: Refusals) =>
  (error: unknown): InstanceType<Refusals[number]> | StationPersistenceError => {
    // A throw inside a database body arrives as the cause of a StateEngineError, one from `check`
    // arrives bare. Only the unwrapped error can be compared with the classes.
    const thrown = error instanceof StateEngineError ? error.cause : error
    const isRefusal = refusals.some((kind) => thrown instanceof kind)
    if (isRefusal) return thrown as InstanceType<Refusals[number]>
    const message = messageOf(error)
    // Keeps the outer error as the cause, so what the engine said about it is not lost.
    return new StationPersistenceError({ operation, message, cause: error })
  }

/**
 * Rows are taken as RouteCursor without decoding, so these aliases must match its field names.
 */
const CURSOR = 'event_home AS eventHome, entity_home AS entityHome, through_sequence AS through'
/**
 * Ends before any WHERE, because the status wants the cursors of all homes and `cursorsWith` those
 * of one.
 */
const SELECT_RECEIVED = `SELECT ${CURSOR} FROM station_received_cursors`
const IN_ORDER = 'ORDER BY event_home, entity_home'
