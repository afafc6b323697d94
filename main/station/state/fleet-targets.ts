/*
 * Stores which station installation is bound to which host, and tells subscribers when a binding
 * changes. Each pair has one row: bind inserts it, remove sets its retired_at, and binding the
 * same pair again clears that mark. No row is deleted here, which is how bind can refuse a host or
 * an installation that was once part of another pair. Rows that are read pass the strict decoder,
 * and failures of the StateEngine are mapped to the tagged errors declared at the end.
 */
import { Context, Data, Effect, Layer } from 'effect'
import { STATION_HOST_ID_PATTERN } from '../../../shared/canvas/station-hosts.ts'
import { displayTimestamp, installationId } from '../../../shared/work/decoders.ts'
import { decode, matching, record } from '../../../shared/work/strict-decoder.ts'
import type { InstallationId } from '../../../shared/work/types.ts'
import { Subscribers } from '../../base/subscribers.ts'
import { StateEngine } from '../../state/index.ts'
import type { StateEngineError, StateWriter } from '../../state/index.ts'
import { registerKnownInstallation } from './enrolment.ts'

/** Which installation runs on which host, for as long as both exist. */
export class StationFleetTargetRepository extends Context.Service<
  StationFleetTargetRepository,
  StationFleetTargetRepositoryShape
>()('@orlend/StationFleetTargetRepository') {}

export interface StationFleetTargetRepositoryShape {
  /** The same pair may be bound again, also after it was removed; no other pair may use either of the two. */
  readonly bind: (
    identity: StationFleetTargetIdentity,
  ) => Effect.Effect<
    StationFleetTarget,
    | StationFleetTargetMetadataError
    | StationFleetTargetConflictError
    | StationFleetTargetHostBindingImmutableError
    | StoredTargetError
  >
  /**
   * Undefined stands both for a host that was never bound and for one whose target was removed.
   */
  readonly get: (hostId: string) => Effect.Effect<StationFleetTarget | undefined, StoredTargetError>
  /** In the order of their host ids. */
  readonly list: Effect.Effect<readonly StationFleetTarget[], StoredTargetError>
  /** With those that were removed: no host and no installation is ever used for another. */
  readonly everBound: Effect.Effect<readonly StationFleetTarget[], StoredTargetError>
  /** Answers whether there was one. */
  readonly remove: (hostId: string) => Effect.Effect<boolean, StationFleetTargetPersistenceError>
  /** Called with the host id after each commit that changed its target. Answers a way out. */
  readonly subscribeChanges: (listener: (hostId: string) => void) => () => void
}

/**
 * What reading a row can fail with. remove decodes no row, so it has only the persistence error.
 */
type StoredTargetError = StationFleetTargetCorruptRecordError | StationFleetTargetPersistenceError

export interface StationFleetTargetIdentity {
  readonly hostId: string
  readonly stationInstallationId: InstallationId
}

export interface StationFleetTarget extends StationFleetTargetIdentity {
  /**
   * When the pair was first bound. Binding it again after a removal does not change this.
   */
  readonly boundAt: string
}

export const StationFleetTargetRepositoryLive = Layer.effect(StationFleetTargetRepository)(
  Effect.gen(function* () {
    const state = yield* StateEngine
    // One set of listeners serves bind and remove. The function given here makes the text for a
    // listener that failed.
    const changes = new Subscribers<string>(
      (hostId) => `[station-fleet-targets] change listener failed for ${JSON.stringify(hostId)}:`,
    )

    return {
      bind: Effect.fnUntraced(function* (given) {
        // Decoded in spite of its type, so that a malformed host or installation id fails before
        // any transaction begins.
        const identity = decode(targetIdentity, given)
        if (!identity.ok) {
          const message = 'fleet target identity must contain a valid host and Station installation id'
          return yield* Effect.fail(
            new StationFleetTargetMetadataError({ operation: 'bind', field: 'identity', message }),
          )
        }
        // What bindTarget throws arrives as the cause of a StateEngineError. The two refusals are
        // taken out and passed on as they are, and storedTargetError sorts the rest.
        const { target, changed } = yield* state
          .transaction('station-fleet-target.bind', (db) => bindTarget(db, identity.value))
          .pipe(
            Effect.mapError((error) =>
              error.cause instanceof StationFleetTargetConflictError ||
              error.cause instanceof StationFleetTargetHostBindingImmutableError
                ? error.cause
                : storedTargetError('bind')(error),
            ),
          )
        // The transaction is over by now, so a listener that reads the targets finds the new
        // state. Binding a pair that is already live changes nothing and tells nobody.
        if (changed) changes.tell(target.hostId)
        return target
      }),

      get: (hostId) =>
        state
          .read('station-fleet-target.get', (db) => {
            // A retired row is left out here, while bindTarget searches the retired ones too.
            const row = db.get<TargetRow>(`${SELECT_TARGETS} WHERE host_id = ? AND retired_at IS NULL`, [
              hostId,
            ])
            return row && targetFromRow(row)
          })
          .pipe(Effect.mapError(storedTargetError('get'))),

      list: state
        .read('station-fleet-target.list', (db) =>
          db.all<TargetRow>(`${SELECT_TARGETS} WHERE retired_at IS NULL ORDER BY host_id`).map(targetFromRow),
        )
        .pipe(Effect.mapError(storedTargetError('list'))),

      everBound: state
        .read('station-fleet-target.list', (db) => db.all<TargetRow>(SELECT_TARGETS).map(targetFromRow))
        .pipe(Effect.mapError(storedTargetError('list'))),

      // RETIRE touches only a live row. A second removal therefore changes 0 rows, answers false,
      // tells nobody and leaves the time of the first removal in place.
      remove: (hostId) =>
        state
          .transaction('station-fleet-target.remove', (db) => db.run(RETIRE, [now(), hostId]).changes > 0)
          .pipe(
            Effect.mapError((error) => persistenceError('remove', error)),
            Effect.tap((removed) => Effect.sync(() => removed && changes.tell(hostId))),
          ),

      subscribeChanges: (listener) => changes.add(listener),
    }
  }),
)

/** Retired targets count as well: no host and no installation is ever used for another. */
function bindTarget(
  db: StateWriter,
  identity: StationFleetTargetIdentity,
): { readonly target: StationFleetTarget; readonly changed: boolean } {
  const { hostId, stationInstallationId } = identity
  // Say host a is bound to installation X. Binding a to Y fails in this branch, binding b to X
  // fails in the search by installation below, and binding a to X again succeeds.
  const ofHost = db.get<TargetRow>(`${SELECT_TARGETS} WHERE host_id = ?`, [hostId])
  if (ofHost) {
    const target = targetFromRow(ofHost)
    const bound = target.stationInstallationId
    if (bound !== stationInstallationId) {
      throw new StationFleetTargetHostBindingImmutableError({
        hostId,
        boundStationInstallationId: bound,
        rejectedStationInstallationId: stationInstallationId,
        message: `host "${hostId}" is permanently bound to installation "${bound}"; use a new host identity`,
      })
    }
    // REVIVE matches only a retired row: after a removal it changes 1 row and changed is true,
    // while for a live target it changes 0 and changed is false.
    return { target, changed: db.run(REVIVE, [hostId]).changes > 0 }
  }
  // Reached only when the host has no row at all, so whatever is found here belongs to another
  // host.
  const ofInstallation = db.get<TargetRow>(`${SELECT_TARGETS} WHERE station_installation_id = ?`, [
    stationInstallationId,
  ])
  if (ofInstallation) {
    const admitted = targetFromRow(ofInstallation)
    throw new StationFleetTargetConflictError({ admitted, rejected: identity })
  }
  // Taken once, so that the stored row and the returned target carry the same time. The
  // installation is made known before the row that names it is inserted.
  const boundAt = now()
  registerKnownInstallation(db, stationInstallationId, boundAt)
  db.run(INSERT, [hostId, stationInstallationId, boundAt])
  return { target: { ...identity, boundAt }, changed: true }
}

/**
 * A row before decoding: the same keys as a target, but each value is still plain text.
 */
type TargetRow = Readonly<Record<keyof StationFleetTarget, string>>

/**
 * Shared by both decoders, so an identity that bind accepts is judged by the same rules when it is
 * read back.
 */
const members = {
  hostId: matching(STATION_HOST_ID_PATTERN, 'a host id'),
  stationInstallationId: installationId,
}
const targetIdentity = record<StationFleetTargetIdentity>(members)
const storedTarget = record<StationFleetTarget>({ ...members, boundAt: displayTimestamp })

/**
 * Throws rather than skipping the row, so a single row that does not decode makes list and
 * everBound fail as a whole.
 */
function targetFromRow(row: TargetRow): StationFleetTarget {
  const target = decode(storedTarget, row)
  if (target.ok) return target.value
  const host = JSON.stringify(row.hostId)
  throw new StationFleetTargetCorruptRecordError({
    operation: 'decode',
    message: `stored fleet target ${host} does not satisfy the canonical Station fleet contract`,
  })
}

/**
 * Takes the operation first, so that the result can be handed to mapError. A corrupt record error
 * thrown inside a read or transaction is found in the cause and keeps its own type; everything
 * else becomes a persistence error.
 */
const storedTargetError =
  (operation: string) =>
  (error: StateEngineError): StoredTargetError =>
    error.cause instanceof StationFleetTargetCorruptRecordError
      ? error.cause
      : persistenceError(operation, error)

/**
 * Keeps the engine's message in view and the whole error as the cause.
 */
const persistenceError = (operation: string, cause: StateEngineError) =>
  new StationFleetTargetPersistenceError({ operation, message: cause.message, cause })

const now = () => new Date().toISOString()

/**
 * The aliases have to match the fields of StationFleetTarget, for the row goes to the decoder as
 * it comes. retired_at is not selected, so the targets from everBound do not show which of them
 * were removed. The callers append their own WHERE and ORDER BY.
 */
const SELECT_TARGETS = `SELECT host_id AS hostId, station_installation_id AS stationInstallationId,
  bound_at AS boundAt FROM station_fleet_targets`
/**
 * The last column is retired_at; NULL there makes the target live.
 */
const INSERT = 'INSERT INTO station_fleet_targets VALUES (?, ?, ?, NULL)'
const REVIVE =
  'UPDATE station_fleet_targets SET retired_at = NULL WHERE host_id = ? AND retired_at IS NOT NULL'
const RETIRE = 'UPDATE station_fleet_targets SET retired_at = ? WHERE host_id = ? AND retired_at IS NULL'

export class StationFleetTargetMetadataError extends Data.TaggedError('StationFleetTargetMetadataError')<{
  readonly operation: 'bind'
  readonly field: 'identity'
  readonly message: string
}> {}

/** The installation is bound to another host. */
export class StationFleetTargetConflictError extends Data.TaggedError('StationFleetTargetConflictError')<{
  /**
   * May be a target that was removed, since bindTarget searches those as well.
   */
  readonly admitted: StationFleetTarget
  readonly rejected: StationFleetTargetIdentity
}> {}

/**
 * The host has, or once had, another installation. Unlike the conflict error, this one is found by
 * looking up the host.
 */
export class StationFleetTargetHostBindingImmutableError extends Data.TaggedError(
  'StationFleetTargetHostBindingImmutableError',
)<{
  readonly hostId: string
  readonly boundStationInstallationId: InstallationId
  readonly rejectedStationInstallationId: InstallationId
  readonly message: string
}> {}

/**
 * Thrown by targetFromRow inside a read or transaction, so it reaches the caller only after
 * storedTargetError or bind has unwrapped it.
 */
export class StationFleetTargetCorruptRecordError extends Data.TaggedError(
  'StationFleetTargetCorruptRecordError',
)<{
  readonly operation: 'decode'
  readonly message: string
}> {}

export class StationFleetTargetPersistenceError extends Data.TaggedError(
  'StationFleetTargetPersistenceError',
)<{
  /**
   * The name of the repository method that failed, except that everBound reports itself as list.
   */
  readonly operation: string
  readonly message: string
  readonly cause: unknown
}> {}
