import { Effect } from 'effect'
import type { SinkRef } from '../../shared/work/types.ts'
import type { StateEngineError, StateEngineShape } from '../state/index.ts'
import { canonicalLocalWorkAuthority } from './local-facts.ts'
import { FORGOTTEN_CANVASES } from './lost-records.ts'
import type { IntentFactBasis } from './records.ts'

/** Each look reads all canvases of its time, and others have work to do, too. */
const LOOKS_AT_ONCE = 20

/**
 * The last canvases that had the queue of a task, when it was deleted: whoever judges a change does it by the canvases
 * that the change names. Nothing while the queue is there.
 */
export const lastCanvasesWith = Effect.fnUntraced(function* (
  state: StateEngineShape,
  sink: SinkRef,
  taskId: string,
): Effect.fn.Return<IntentFactBasis | undefined, StateEngineError> {
  const operation = 'work.last-canvases'
  const [role, newestFirst] = yield* state.read(operation, (db) => {
    const { role } = canonicalLocalWorkAuthority(db)
    return [role, db.all<Canvases>(SELECT_ALL[role])] as const
  })
  const key = { ':canvas': sink.canvasName, ':node': sink.nodeId }
  const kind = role === 'remote' ? 'projected-intent' : 'authorial-intent'
  for (const [looks, canvases] of newestFirst.entries()) {
    if (looks % LOOKS_AT_ONCE === LOOKS_AT_ONCE - 1) yield* Effect.sleep(1)
    const { generation } = canvases
    const has = yield* state.read(operation, (db) =>
      db.get(HAS_NODE[role], { ...key, ':generation': generation }),
    )
    if (has) return looks === 0 ? undefined : { kind, ...canvases }
  }
  // What those held may be forgotten by now. The queue was there when its task was last changed.
  const then = yield* state.read(operation, (db) =>
    db.get<Canvases>(SELECT_AT_CHANGE[role], { ...key, ':task': taskId }),
  )
  return then && { kind, ...then }
})

interface Canvases {
  readonly generation: string
  readonly contentSha256: string
}

const NEWEST_FIRST = 'ORDER BY length(generation) DESC, generation DESC'
const SELECT_ALL = {
  'command-center': `SELECT generation, intent_sha256 AS contentSha256 FROM canvas_generations
    WHERE generation IN (SELECT generation FROM canvas_generation_documents) ${NEWEST_FIRST}`,
  remote: `SELECT generation, content_sha256 AS contentSha256 FROM station_projection_versions
    WHERE octet_length(body) > ${FORGOTTEN_CANVASES.length} ${NEWEST_FIRST}`,
}
/** A damaged canvas may be no JSON any more. */
const LEGIBLE_BODY = `iif(json_valid(body), body, '{}')`
const HAS_NODE = {
  'command-center': `SELECT 1 FROM canvas_generation_documents, json_each(${LEGIBLE_BODY}, '$.nodes') AS node
    WHERE generation = :generation AND name = :canvas AND node.value ->> 'id' = :node`,
  remote: `SELECT 1 FROM station_projection_versions AS version, json_each(version.body, '$.documents') AS document,
      json_each(document.value ->> 'body', '$.nodes') AS node
    WHERE generation = :generation AND document.value ->> 'name' = :canvas AND node.value ->> 'id' = :node`,
}
const TASK = `WITH task AS (SELECT received_at FROM work_tasks
  WHERE canvas_name = :canvas AND node_id = :node AND task_id = :task)`
const SELECT_AT_CHANGE = {
  'command-center': `${TASK} SELECT generation, intent_sha256 AS contentSha256 FROM canvas_generations, task
    WHERE created_at <= task.received_at ${NEWEST_FIRST} LIMIT 1`,
  remote: `${TASK} SELECT generation, content_sha256 AS contentSha256 FROM station_projection_versions AS version, task
    WHERE version.received_at <= task.received_at ${NEWEST_FIRST} LIMIT 1`,
}
