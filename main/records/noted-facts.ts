import { Effect } from 'effect'
import type { InstallationId, SinkRef } from '../../shared/work/types.ts'
import type { StateEngineShape, StateWriter } from '../state/index.ts'
import { databaseFailed, toRepositoryError } from './failures.ts'
import type { WorkRepositoryError } from './failures.ts'
import { countedFact, underFreeId } from './intake.ts'
import type { IncomingReport } from './intake.ts'
import { canonicalLocalWorkAuthority } from './local-facts.ts'
import { materializeFact } from './materialize-fact.ts'
import { loadRecord } from './record-log.ts'
import type { WorkFact } from './records.ts'

export interface NotedFacts {
  readonly peer: InstallationId
  readonly canvasName: string
  readonly authorizeFact: IncomingReport['authorizeFact']
}

/** Items that have changed although nothing new was recorded. */
export interface LateChange extends SinkRef {
  readonly lateItems: readonly string[]
}

/** Others have work to do, too. */
const FACTS_AT_ONCE = 20

/**
 * Takes in what a peer has told of a canvas before, and what was only noted then, as if the peer told it now. What still
 * does not fit stays noted.
 */
export const takeInNoted = Effect.fnUntraced(function* (
  state: StateEngineShape,
  announce: (change: LateChange) => void,
  { peer, canvasName, authorizeFact }: NotedFacts,
): Effect.fn.Return<void, WorkRepositoryError> {
  const operation = 'work.takeInNoted'
  const noted = yield* state
    .read(operation, (db) => db.all<Noted>(SELECT_NOTED, { ':canvas': canvasName, ':peer': peer }))
    .pipe(Effect.mapError((error) => toRepositoryError(operation, error)))
  const changed = new Map<string, Set<string>>()
  const takeIn = (db: StateWriter, { seq }: Noted) => {
    const fact = loadRecord(db, { route: { eventHome: peer, entityHome: peer }, seq }) as WorkFact
    const admission = authorizeFact(fact)
    if (admission._tag === 'rejected') return
    const counted = countedFact(db, canonicalLocalWorkAuthority(db), fact, admission._tag)
    if (!counted) return
    materializeFact(db, underFreeId(db, counted), new Date().toISOString())
    const { nodeId } = fact.item.sink
    changed.set(nodeId, (changed.get(nodeId) ?? new Set()).add(changedItem(fact)))
  }
  const takeInAll = Effect.gen(function* () {
    for (const [index, fact] of noted.entries()) {
      if (index % FACTS_AT_ONCE === FACTS_AT_ONCE - 1) yield* Effect.sleep(1)
      yield* state
        .transaction(operation, (db) => takeIn(db, fact))
        .pipe(
          Effect.mapError((error) => toRepositoryError(operation, error)),
          Effect.catchIf(
            (error) => !databaseFailed(error),
            () => Effect.void,
          ),
        )
    }
  })
  const tell = Effect.sync(() => {
    for (const [nodeId, items] of changed) announce({ canvasName, nodeId, lateItems: [...items] })
  })
  yield* takeInAll.pipe(Effect.ensuring(tell))
})

interface Noted {
  readonly seq: string
}

const changedItem = ({ item, body }: WorkFact): string =>
  body.operation === 'message.append' && body.destination.kind !== 'mailbox'
    ? body.destination.itemId
    : item.itemId

/**
 * Whatever counts has left its trace in the tables of the items. By itself the database takes another index, and reads all
 * that the peer has told of other canvases, too.
 */
const SELECT_NOTED = `SELECT seq FROM work_events AS event INDEXED BY work_events_item_history
  WHERE event_home = :peer AND entity_home = :peer AND item_canvas_name = :canvas AND record_type = 'fact'
    AND CASE operation
      WHEN 'message.append' THEN NOT EXISTS (SELECT 1 FROM work_task_messages
        WHERE canvas_name = item_canvas_name AND node_id = item_node_id AND message_id = event.item_id)
      WHEN 'artifact.publish' THEN NOT EXISTS (SELECT 1 FROM work_artifacts
        WHERE fact_event_home = :peer AND fact_entity_home = :peer AND fact_seq = seq)
      WHEN 'delivery.accepted' THEN NOT EXISTS (SELECT 1 FROM work_delivery_receipts
        WHERE fact_event_home = :peer AND fact_entity_home = :peer AND fact_seq = seq)
      ELSE NOT EXISTS (SELECT 1 FROM work_task_transitions
        WHERE fact_event_home = :peer AND fact_entity_home = :peer AND fact_seq = seq)
    END
  ORDER BY length(seq), seq`
