/*
 * Stores the armed regions and a short list of pulses in the database of the state engine. Callers
 * get effects: reads and transactions run through the engine, and its errors are turned into one
 * of two tagged errors. Pulses are written as flat rows and are decoded again when read, so a
 * damaged row fails the whole read instead of passing on half a record. The question about disk
 * space goes past the database to the file system, and a failure there counts as room.
 */
import { statfs } from 'node:fs/promises'
import { dirname } from 'node:path'
import { Context, Data, Effect, Layer } from 'effect'
import type { PulseRecord } from '../../shared/ipc/records/factory.ts'
import { boundedText, decode, list, oneOf } from '../../shared/work/strict-decoder.ts'
import { StateEngine } from '../state/index.ts'
import type { StateEngineError } from '../state/index.ts'
import { PULSE_KINDS } from './pulses.ts'

export class KernelStatePersistenceError extends Data.TaggedError('KernelStatePersistenceError')<{
  readonly operation: string
  readonly message: string
  readonly cause: unknown
}> {}

export class KernelStateCorruptError extends Data.TaggedError('KernelStateCorruptError')<{
  readonly message: string
}> {}

type Failure = KernelStatePersistenceError | KernelStateCorruptError

/**
 * Both names together are the key: the same regionId on two canvases gives two rows.
 */
export interface ArmedRegion {
  readonly canvasName: string
  readonly regionId: string
}

export const DEBUG_PULSE_RING_SIZE = 20
/**
 * With blocks of 4096 bytes, 977 free ones (4,001,792 bytes) are enough and 976 (3,997,696) are
 * not.
 */
const ROOM_BYTES = 4_000_000

/**
 * What the kernel keeps over a restart: the armed regions, the pulses that nobody has heard yet, and its newest ones for
 * whoever looks into the file.
 */
export class KernelStateRepository extends Context.Service<
  KernelStateRepository,
  {
    readonly listArmedRegions: Effect.Effect<readonly ArmedRegion[], Failure>
    readonly setRegionArmed: (
      canvasName: string,
      regionId: string,
      armed: boolean,
    ) => Effect.Effect<void, Failure>
    readonly replaceDebugPulseRing: (records: readonly PulseRecord[]) => Effect.Effect<void, Failure>
    readonly readDebugPulseRing: Effect.Effect<readonly PulseRecord[], Failure>
    /** Whether the disk has room for what agents write. A small write may still find a place on a full one. */
    readonly hasRoom: Effect.Effect<boolean>
  }
>()('@orlend/KernelStateRepository') {}

export const KernelStateRepositoryLive = Layer.effect(KernelStateRepository)(
  Effect.gen(function* () {
    const state = yield* StateEngine
    // An error whose cause is the KernelStateCorruptError thrown by pulseFromRow keeps its own
    // tag. Everything else becomes a persistence error that names the operation.
    const named =
      (operation: string) =>
      ({ message, cause }: StateEngineError): Failure =>
        cause instanceof KernelStateCorruptError
          ? cause
          : new KernelStatePersistenceError({ operation, message, cause })

    return {
      listArmedRegions: state
        .read('kernel-state.list-armed-regions', (db) => db.all<ArmedRegion>(SELECT_ARMED))
        .pipe(Effect.mapError(named('list armed regions'))),

      setRegionArmed: (canvasName, regionId, armed) =>
        state
          .transaction('kernel-state.set-region-armed', (db) => {
            // Arming twice is no error: ARM then only renews armed_at. Disarming a region that has
            // no row deletes nothing.
            if (armed) db.run(ARM, [canvasName, regionId, new Date().toISOString()])
            else db.run(DISARM, [canvasName, regionId])
          })
          .pipe(Effect.mapError(named(`${armed ? 'arm' : 'disarm'} ${canvasName}/${regionId}`))),

      replaceDebugPulseRing: (records) =>
        state
          .transaction('kernel-state.replace-debug-pulse-ring', (db) => {
            const recordedAt = new Date().toISOString()
            // The old rows go first, in the same transaction, because the new positions start from
            // 0 again.
            db.run('DELETE FROM kernel_debug_pulses')
            // Of 25 records, those with index 5 to 24 are stored at positions 0 to 19. An empty
            // list leaves the table empty.
            for (const [position, pulse] of records.slice(-DEBUG_PULSE_RING_SIZE).entries()) {
              db.run(INSERT_PULSE, [
                position,
                pulse.id,
                pulse.at,
                pulse.canvasName,
                pulse.sourceNodeId,
                pulse.regionId ?? null,
                pulse.kind,
                pulse.summary,
                JSON.stringify(pulse.delivered),
                pulse.dry ? 1 : 0,
                recordedAt,
              ])
            }
          })
          .pipe(Effect.mapError(named('replace debug pulse ring'))),

      readDebugPulseRing: state
        .read('kernel-state.read-debug-pulse-ring', (db) => db.all<PulseRow>(SELECT_PULSES).map(pulseFromRow))
        .pipe(Effect.mapError(named('read debug pulse ring'))),

      hasRoom: Effect.promise(() =>
        statfs(dirname(state.info.path)).then(
          ({ bavail, bsize }) => bavail * bsize >= ROOM_BYTES,
          () => true,
        ),
      ),
    }
  }),
)

/**
 * The columns as SELECT * gives them. The type is only asserted, so kind and delivered_json are
 * still checked in pulseFromRow.
 */
interface PulseRow {
  readonly position: number
  readonly id: string
  readonly at_epoch_ms: number
  readonly canvas_name: string
  readonly source_node_id: string
  readonly region_id: string | null
  readonly kind: string
  readonly summary: string
  readonly delivered_json: string
  readonly dry: number
}

const recipients = list(boundedText(0, Number.MAX_SAFE_INTEGER))

function pulseFromRow(row: PulseRow): PulseRecord {
  // Callers write return before it, since TypeScript does not see the end of the flow in a bare
  // call of an arrow function without an annotated name. Without that, kind.value and parsed would
  // not type-check below.
  const refuse = (what: string, why: string): never => {
    throw new KernelStateCorruptError({
      message: `kernel debug pulse ${row.position} has invalid ${what}: ${why}`,
    })
  }
  const kind = decode(oneOf(...PULSE_KINDS), row.kind)
  if (!kind.ok) return refuse('kind', kind.message)
  let parsed: unknown
  try {
    parsed = JSON.parse(row.delivered_json)
  } catch (error) {
    return refuse('delivered JSON', (error as Error).message)
  }
  const delivered = decode(recipients, parsed)
  if (!delivered.ok) return refuse('recipients', delivered.message)
  // A null region_id leaves regionId out altogether, and only a stored 1 makes a pulse dry.
  return {
    id: row.id,
    at: row.at_epoch_ms,
    canvasName: row.canvas_name,
    sourceNodeId: row.source_node_id,
    ...(row.region_id !== null && { regionId: row.region_id }),
    kind: kind.value,
    summary: row.summary,
    delivered: delivered.value,
    dry: row.dry === 1,
  }
}

const SELECT_ARMED = `SELECT canvas_name AS canvasName, region_id AS regionId FROM kernel_armed_regions
  ORDER BY canvas_name, region_id`
const ARM = `INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) VALUES (?, ?, ?)
  ON CONFLICT (canvas_name, region_id) DO UPDATE SET armed_at = excluded.armed_at`
const DISARM = 'DELETE FROM kernel_armed_regions WHERE canvas_name = ? AND region_id = ?'
const SELECT_PULSES = 'SELECT * FROM kernel_debug_pulses ORDER BY position'
/**
 * The order of the columns has to match the array in replaceDebugPulseRing, as the values are
 * bound by place.
 */
const INSERT_PULSE = `INSERT INTO kernel_debug_pulses (position, id, at_epoch_ms, canvas_name, source_node_id,
  region_id, kind, summary, delivered_json, dry, recorded_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`
