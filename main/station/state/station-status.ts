/*
 * Keeps small facts about this station as JSON rows: one for its kernel and one for each host that
 * was deployed to. Two builders bring raw snapshots and deployment results within the limits; the
 * service then checks each record again before it opens a transaction. A deployment record is
 * merged with the one before it when both concern the same endpoint. Reading decodes the rows with
 * the same decoders, so what may be written and what can be read are bound to one contract.
 */
import { Context, Data, Effect, Layer } from 'effect'
import { STATION_HOST_ID_PATTERN } from '../../../shared/canvas/station-hosts.ts'
import { displayTimestamp } from '../../../shared/work/decoders.ts'
import {
  boundedText,
  decode,
  decoded,
  Fault,
  flag,
  list,
  matching,
  oneOf,
  optional,
  record,
  rule,
} from '../../../shared/work/strict-decoder.ts'
import type { Decoder } from '../../../shared/work/strict-decoder.ts'
import type { KernelSnapshot, PulseRecord } from '../../../shared/ipc/records/factory.ts'
import { StateEngine } from '../../state/index.ts'
import type { StateEngineError, StateReader, StateWriter } from '../../state/index.ts'

/** What the doctor report knows of this station's kernel and of the last deployment to each Remote. */
export class StationStatusService extends Context.Service<
  StationStatusService,
  {
    readonly read: Effect.Effect<StationStatusDocument, StationStatusStoreError>
    /**
     * Replaces the kernel record as a whole; nothing of the one before is kept.
     */
    readonly recordKernel: (kernel: StationKernelRecord) => Effect.Effect<void, StationStatusStoreError>
    /**
     * May store something other than what it is given, since "previous" is resolved against the
     * stored record.
     */
    readonly recordDeployment: (
      deployment: StationDeployRecord,
    ) => Effect.Effect<void, StationStatusStoreError>
  }
>()('@orlend/StationStatusService') {}

export interface StationStatusDocument {
  readonly version: 2
  readonly kernel?: StationKernelRecord
  /** By host id. */
  readonly deployments?: Readonly<Record<string, StationDeployRecord>>
}

/**
 * The builder below sets the three `lastFire` fields together or leaves them all out, when the log
 * has no pulse with a usable time.
 */
export interface StationKernelRecord {
  readonly observedAt: string
  readonly armedRegionCount: number
  readonly lastFireAt?: string
  readonly lastFireKind?: 'watcher' | 'timer' | 'manual'
  readonly lastFireDry?: boolean
  readonly fault?: string
  readonly orphanedArmingCount: number
}

export interface StationDeployRecord {
  readonly at: string
  readonly hostId: string
  readonly endpoint: string
  readonly ok: boolean
  readonly outcome: 'ready' | 'failed' | 'indeterminate'
  /** "previous": as the receipt before said. */
  readonly packageState: 'present' | 'previous' | 'unknown'
  /**
   * "previous" can also stay in a stored record, when there was no earlier one for the same
   * endpoint to take the role from.
   */
  readonly role: 'remote' | 'previous' | 'unknown'
  readonly version: string
  readonly lastSeen?: string
  readonly configurationOk: boolean
  readonly detail: string
  readonly stages: readonly string[]
}

/**
 * An operation that ends in ".input" tells that the record was refused before the database was
 * touched.
 */
export class StationStatusStoreError extends Data.TaggedError('StationStatusStoreError')<{
  readonly operation: string
  readonly message: string
  readonly cause?: unknown
}> {}

/**
 * These limits are used twice: the builders cut to them and the decoders refuse what exceeds them.
 * Lowering one also makes rows unreadable that were stored under the higher one.
 */
const MAX_FAULT = 1024
const MAX_DETAIL = 4096
const MAX_STAGE = 512
const MAX_STAGES = 32

/**
 * Zero is allowed. Strings, fractions, NaN and Infinity fail already at `isInteger`, so the
 * comparison sees only whole numbers.
 */
const count: Decoder<number> = (value) => {
  if (!Number.isInteger(value) || (value as number) < 0) throw new Fault('expected a whole number')
  return value as number
}

const kernelRecord = record<StationKernelRecord>({
  observedAt: displayTimestamp,
  armedRegionCount: count,
  lastFireAt: optional(displayTimestamp),
  lastFireKind: optional(oneOf('watcher', 'timer', 'manual')),
  lastFireDry: optional(flag),
  fault: optional(boundedText(0, MAX_FAULT)),
  orphanedArmingCount: count,
})

/**
 * The length of the list is a rule on the whole record, because `list` here only looks at each
 * stage by itself.
 */
const deployRecord = record<StationDeployRecord>(
  {
    at: displayTimestamp,
    hostId: matching(STATION_HOST_ID_PATTERN, 'a host id'),
    endpoint: boundedText(1, 255),
    ok: flag,
    outcome: oneOf('ready', 'failed', 'indeterminate'),
    packageState: oneOf('present', 'previous', 'unknown'),
    role: oneOf('remote', 'previous', 'unknown'),
    version: boundedText(1, 128),
    lastSeen: optional(displayTimestamp),
    configurationOk: flag,
    detail: boundedText(0, MAX_DETAIL),
    stages: list(boundedText(0, MAX_STAGE)),
  },
  ({ stages }) => rule(stages.length <= MAX_STAGES, `has more than ${MAX_STAGES} stages`),
)

export const StationStatusLive = Layer.effect(StationStatusService)(
  Effect.gen(function* () {
    const state = yield* StateEngine
    return {
      read: Effect.mapError(state.read('station-status.read', readDocument), storeError('read')),

      recordKernel: (given) =>
        admit('record-kernel', kernelRecord, given).pipe(
          Effect.flatMap((kernel) =>
            state.transaction('station-status.record-kernel', (db) => upsertFact(db, 'kernel', '', kernel)),
          ),
          Effect.mapError(storeError('record-kernel')),
        ),

      // The earlier record is read in the transaction that writes the new one, so no other
      // recording can come between the two.
      recordDeployment: (given) =>
        admit('record-deployment', deployRecord, given).pipe(
          Effect.flatMap((deployment) =>
            state.transaction('station-status.record-deployment', (db) => {
              const { hostId } = deployment
              const previous = readDocument(db).deployments?.[hostId]
              upsertFact(db, 'deployment', hostId, withPrevious(deployment, previous))
            }),
          ),
          Effect.mapError(storeError('record-deployment')),
        ),
    }
  }),
)

/**
 * A pure conversion, apart from the default time. An empty fault is left out, and a long one is
 * cut so that the decoder will take it.
 */
export function kernelRecordFromSnapshot(
  { canvases, pulseLog, fault, orphanedArming = [] }: KernelSnapshot,
  observedAt = new Date().toISOString(),
): StationKernelRecord {
  // A region may be listed as false; only those that are true are counted, over all canvases.
  const armed = Object.values(canvases).flatMap((canvas) => Object.values(canvas.armed).filter(Boolean))
  // Does not rely on the order of the log. Times that are not finite have to go first: no
  // comparison with NaN holds, and `toISOString` would throw on it. Of pulses at the same time the
  // earlier entry wins, because a later one must be strictly newer to replace it.
  const latest = pulseLog
    .filter(({ at }) => Number.isFinite(at))
    .reduce<PulseRecord | undefined>((last, pulse) => (last && last.at >= pulse.at ? last : pulse), undefined)
  return {
    observedAt,
    armedRegionCount: armed.length,
    ...(latest && {
      lastFireAt: new Date(latest.at).toISOString(),
      lastFireKind: latest.kind as StationKernelRecord['lastFireKind'],
      lastFireDry: latest.dry,
    }),
    ...(fault && { fault: fault.slice(0, MAX_FAULT) }),
    orphanedArmingCount: orphanedArming.length,
  }
}

/**
 * A result may come without time, version or stages. The time is then now, the version "unknown",
 * and the list of stages empty.
 */
type DeployResult = Omit<StationDeployRecord, 'at' | 'version' | 'stages'> &
  Partial<Pick<StationDeployRecord, 'at' | 'version' | 'stages'>>

/** Throws when the result names no valid host or endpoint. */
export const deployRecordFromResult = ({ lastSeen, ...result }: DeployResult): StationDeployRecord =>
  decoded(deployRecord, {
    ...result,
    at: result.at ?? new Date().toISOString(),
    version: result.version?.trim() || 'unknown',
    ...(lastSeen && { lastSeen }),
    detail: result.detail.slice(0, MAX_DETAIL),
    stages: (result.stages ?? []).slice(-MAX_STAGES).map((stage) => stage.slice(0, MAX_STAGE)),
  })

/** What a deployment left alone is still as the last receipt of the same machine says. */
function withPrevious(next: StationDeployRecord, previous?: StationDeployRecord): StationDeployRecord {
  // Also covers the first deployment, where there is no endpoint to compare. A host that is
  // reached at another endpoint counts as another machine, whose receipt says nothing about this
  // one.
  if (previous?.endpoint !== next.endpoint) return next
  const { packageState, version, lastSeen, role } = previous
  // Package and role are resolved apart from each other. Version and last sighting go with the
  // package: after "present" with 1.2.3, a "previous" is stored as "present" with 1.2.3. Since the
  // resolved values are stored, a second "previous" in a row still finds them. Without an earlier
  // sighting, the one in the new record stays.
  return {
    ...next,
    ...(next.packageState === 'previous' && { packageState, version, ...(lastSeen && { lastSeen }) }),
    ...(next.role === 'previous' && { role }),
  }
}

interface FactRow {
  readonly kind: 'kernel' | 'deployment'
  readonly hostId: string
  readonly json: string
}

/**
 * Kernel and deployments are left out when there are no rows for them, so an empty table gives a
 * document with just its version. One row that does not decode makes the whole reading fail.
 */
function readDocument(db: StateReader): StationStatusDocument {
  const rows = db.all<FactRow>(SELECT_FACTS)
  const kernel = rows.find(({ kind }) => kind === 'kernel')
  const deployments = rows.filter(({ kind }) => kind === 'deployment')
  return {
    version: 2,
    ...(kernel && { kernel: factFrom(kernelRecord, kernel) }),
    ...(deployments.length > 0 && {
      deployments: Object.fromEntries(
        deployments.map((row) => [row.hostId, factFrom(deployRecord, row)] as const),
      ),
    }),
  }
}

/**
 * Throws instead of answering with a failure, because it runs inside database bodies. Text that is
 * no JSON throws in `parse` already; both end as a store error of the operation that was reading.
 */
function factFrom<Fact>(decoder: Decoder<Fact>, { json }: FactRow): Fact {
  const fact = decode(decoder, JSON.parse(json))
  if (fact.ok) return fact.value
  throw new Error('SQLite station observation facts violate the shared contract')
}

/**
 * The type of the argument promises nothing about lengths or patterns, so the record is decoded
 * all the same. What goes on to the database is the decoded value, not the given one.
 */
function admit<Fact>(
  operation: string,
  decoder: Decoder<Fact>,
  given: Fact,
): Effect.Effect<Fact, StationStatusStoreError> {
  const fact = decode(decoder, given)
  if (fact.ok) return Effect.succeed(fact.value)
  const message = 'station observation transition violates the shared contract'
  return Effect.fail(new StationStatusStoreError({ operation: `${operation}.input`, message }))
}

/**
 * A refusal by `admit` passes unchanged, since wrapping it again would lose the ".input" in its
 * operation.
 */
const storeError = (operation: string) => (error: StateEngineError | StationStatusStoreError) =>
  error instanceof StationStatusStoreError
    ? error
    : new StationStatusStoreError({ operation, message: error.message, cause: error })

/**
 * `JSON.stringify` drops fields that are undefined, so an optional field without a value is simply
 * absent when the row is read back.
 */
function upsertFact(db: StateWriter, kind: FactRow['kind'], hostId: string, fact: object): void {
  db.run(UPSERT_FACT, [kind, hostId, JSON.stringify(fact), new Date().toISOString()])
}

/**
 * The aliases must match the fields of FactRow, because the rows are not decoded themselves, only
 * the JSON in them.
 */
const SELECT_FACTS = `SELECT kind, host_id AS hostId, record_json AS json FROM station_status_facts
  ORDER BY kind, host_id`
/**
 * When the row exists already, its kind and host id stay, and the record and its time are
 * replaced.
 */
const UPSERT_FACT = `INSERT INTO station_status_facts (kind, host_id, record_json, updated_at) VALUES (?, ?, ?, ?)
  ON CONFLICT DO UPDATE SET record_json = excluded.record_json, updated_at = excluded.updated_at`
