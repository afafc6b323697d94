/*
 * Keeps the last usage state that had quotas in a single database row, with the snapshots as JSON.
 * `saveLastGood` overwrites the row; `loadLastGood` reads it back, checks it against the schema
 * and marks it stale. Both work through `StateEngine` and turn failures into a `UsageCacheError`.
 * A new member in a snapshot, quota or window has to be added to the schema too, or saved states
 * that hold it will not load.
 */
import { Context, Data, Effect, Layer, Schema } from 'effect'
import type { UsageState } from '../../../shared/ipc/records/usage.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { StateEngine } from '../../state/index.ts'
import { hasQuotas } from './usage-source.ts'

export class UsageCacheError extends Data.TaggedError('UsageCacheError')<{
  /**
   * Names the step that failed: `load`, `load.decode` or `save-last-good`.
   */
  readonly operation: string
  readonly message: string
  readonly cause: unknown
}> {}

/** The last reading that said anything, so that a restart can show it at once. */
export class UsageCache extends Context.Service<
  UsageCache,
  {
    readonly loadLastGood: Effect.Effect<UsageState | undefined, UsageCacheError>
    readonly saveLastGood: (state: UsageState) => Effect.Effect<void, UsageCacheError>
  }
>()('@orlend/UsageCache') {}

const SELECT = 'SELECT snapshots_json, last_live_at FROM usage_state WHERE singleton = 1'
/**
 * The fixed 1 in the first column makes later saves meet the same row and replace it. Values go in
 * by position, so `row` must hold the snapshots, the time of the last live reading and the time of
 * saving in this order.
 */
const UPSERT = `INSERT INTO usage_state VALUES (1, ?, ?, ?)
  ON CONFLICT DO UPDATE SET snapshots_json = excluded.snapshots_json,
    last_live_at = excluded.last_live_at, updated_at = excluded.updated_at`

export const UsageCacheLive = Layer.effect(UsageCache)(
  Effect.gen(function* () {
    const state = yield* StateEngine
    return {
      loadLastGood: state
        .read('usage.load', (db) => db.get<{ snapshots_json: string; last_live_at: string }>(SELECT))
        .pipe(
          Effect.mapError(failed('load')),
          Effect.flatMap((row) =>
            row
              ? Effect.try({
                  // Throws on broken JSON as well as on a wrong shape. Having no row at all is no
                  // error and gives `undefined`.
                  try: () => decodeState(row.snapshots_json, row.last_live_at),
                  catch: failed('load.decode'),
                })
              : Effect.succeed(undefined),
          ),
        ),
      saveLastGood: (usage) => {
        // Saving a state without quotas succeeds without writing, so it cannot replace a good one.
        if (!hasQuotas(usage)) return Effect.void
        const now = new Date().toISOString()
        const row = [JSON.stringify(usage.snapshots), usage.lastLiveAt ?? now, now]
        return state
          .transaction('usage.save-last-good', (db) => db.run(UPSERT, row))
          .pipe(Effect.mapError(failed('save-last-good')), Effect.asVoid)
      },
    }
  }),
)

/**
 * The key may be absent, but if it is there it needs a proper value. `JSON.stringify` leaves out
 * undefined members but writes null ones, and those are refused on loading.
 */
const optional = Schema.optionalKey

const UsageWindowSchema = Schema.Struct({
  label: Schema.Literals(['primary', 'secondary', 'tertiary', 'extra']),
  id: optional(Schema.String),
  title: optional(Schema.String),
  usedPercent: Schema.Number,
  windowMinutes: optional(Schema.Number),
  resetsAt: optional(Schema.String),
  resetDescription: optional(Schema.String),
  pace: optional(
    Schema.Struct({
      stage: Schema.String,
      deltaPercent: Schema.Number,
      expectedUsedPercent: optional(Schema.Number),
      willLastToReset: optional(Schema.Boolean),
      summary: optional(Schema.String),
    }),
  ),
})

/**
 * Only `extras` is open: it may hold any names and values, so sources can add figures there
 * without a change here.
 */
const UsageSnapshotsSchema = Schema.Array(
  Schema.Struct({
    source: Schema.String,
    fetchedAt: Schema.String,
    ok: Schema.Boolean,
    reason: optional(Schema.Literals(['cli-missing', 'cli-error', 'parse-error', 'source-missing'])),
    error: optional(Schema.String),
    quotas: Schema.Array(
      Schema.Struct({
        provider: Schema.String,
        source: Schema.String,
        status: Schema.Literals(['ok', 'error']),
        account: optional(Schema.String),
        plan: optional(Schema.String),
        windows: Schema.Array(UsageWindowSchema),
        creditsRemaining: optional(Schema.Number),
        extras: optional(Schema.Record(Schema.String, Schema.Unknown)),
        error: optional(Schema.String),
        updatedAt: Schema.String,
      }),
    ),
  }),
)

/**
 * By default unknown members would be dropped silently; here they make the decoding fail.
 */
const decodeSnapshots = Schema.decodeUnknownSync(UsageSnapshotsSchema, { onExcessProperty: 'error' })

function decodeState(json: string, lastLiveAt: string): UsageState {
  // Always stale, since the figures come from an earlier reading.
  const state = { snapshots: decodeSnapshots(JSON.parse(json)), stale: true, lastLiveAt }
  if (!hasQuotas(state)) throw new Error('persisted usage state has no last-good quota rows')
  return state
}

/**
 * Takes the operation first and the cause later, so that the result fits both `mapError` and
 * `catch`.
 */
function failed(operation: string): (cause: unknown) => UsageCacheError {
  return (cause) => {
    const message = messageOf(cause)
    return new UsageCacheError({ operation, message, cause })
  }
}
