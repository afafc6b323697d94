import { Effect } from 'effect'
import { FORGOTTEN_CANVASES } from '../../records/index.ts'
import { withoutTriggers } from '../../state/index.ts'
import type { StateEngineShape, StateReader, StateWriter } from '../../state/index.ts'

/** Takes some ten milliseconds. Whatever the operator does comes in between. */
const BYTES_AT_ONCE = 2_000_000
const PAUSE_MS = 5

/**
 * Every save makes a projection that holds all canvases, which would fill any disk in the end. Work names it for ever, but
 * what it holds is kept only of the newest one, of the last one of each day, and of those that somebody may still need.
 */
export const forgetOldProjections = (
  state: StateEngineShape,
  isNeeded: (generation: string) => boolean,
): Effect.Effect<void> =>
  Effect.gen(function* () {
    const kept = yield* state.read('station.old-projections', keptProjections)
    const outdated = outdatedOf(kept).filter(({ generation }) => !isNeeded(generation))
    for (const batch of batchesOf(outdated)) {
      yield* state.transaction('station.old-projections', (db) => forget(db, batch))
      yield* Effect.sleep(PAUSE_MS)
    }
  }).pipe(Effect.ignore)

interface KeptProjection {
  readonly generation: string
  readonly day: string
  readonly bytes: number
}

/** In their order. */
const keptProjections = (db: StateReader): readonly KeptProjection[] => db.all<KeptProjection>(SELECT_KEPT)

const outdatedOf = (kept: readonly KeptProjection[]): readonly KeptProjection[] =>
  kept.filter(({ day }, index) => kept[index + 1]?.day === day)

function batchesOf(outdated: readonly KeptProjection[]): readonly (readonly KeptProjection[])[] {
  const batches: KeptProjection[][] = []
  let room = 0
  for (const projection of outdated) {
    if (room <= 0) {
      batches.push([])
      room = BYTES_AT_ONCE
    }
    batches.at(-1)!.push(projection)
    room -= projection.bytes
  }
  return batches
}

function forget(db: StateWriter, batch: readonly KeptProjection[]): void {
  withoutTriggers(db, ['station_projection_version_immutable_update'], () => {
    for (const { generation } of batch) db.run(FORGET, [FORGOTTEN_CANVASES, generation])
  })
}

/** How long a body is stands beside it: the bodies themselves are not read. */
const SELECT_KEPT = `SELECT generation, substr(received_at, 1, 10) AS day, octet_length(body) AS bytes
  FROM station_projection_versions WHERE octet_length(body) > ${FORGOTTEN_CANVASES.length}
  ORDER BY length(generation), generation`
const FORGET = 'UPDATE station_projection_versions SET body = ? WHERE generation = ?'
