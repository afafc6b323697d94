/*
 * Carries a stored fact over into rows of the current-item tables, choosing the table by the
 * operation of the fact. Tasks and requests share one path: the item row is upserted, its message
 * thread is replaced from the history in the fact, and a transition is added. Mail, thread
 * messages, artifacts and delivery receipts are plain inserts. Each path spreads the same origin
 * columns into its rows, so that a row can be traced back to its fact. Positions and ordinals are
 * computed from what the tables hold at that moment, so all of it belongs in one transaction.
 */
import { signedMail } from '../../shared/work/messages.ts'
import type { DeliveryReceipt, Message, SinkRef, Task } from '../../shared/work/types.ts'
import type { StateValue, StateWriter } from '../state/index.ts'
import { canonicalJson } from './canonical-json.ts'
import { insertRow, upsertRow } from './insert-row.ts'
import type { Columns } from './insert-row.ts'
import type { ThreadDestination, WorkOperation, WorkResult } from './record-bodies.ts'
import { idColumns } from './record-log.ts'
import type { WorkFact } from './records.ts'
import type { Lane } from './work-snapshots.ts'

/**
 * Writes what a stored fact says into the tables of the current items. Whether the change may happen was decided
 * before; if the tables refuse it all the same, the whole transaction fails.
 */
export function materializeFact(db: StateWriter, fact: WorkFact, receivedAt: string): void {
  const { basis, body, item } = fact
  const origin: Origin = {
    entity_home: fact.id.route.entityHome,
    ...idColumns('fact_', fact.id),
    origin_at: fact.originAt,
    received_at: receivedAt,
  }
  switch (body.operation) {
    case 'task.create':
    case 'task.describe':
    case 'task.transition':
    case 'task.claim':
      return writeTask(db, 'task', item.sink, body.task, body.operation, origin)
    case 'request.create':
    case 'request.resolve':
      return writeTask(db, 'request', item.sink, body.request, body.operation, origin)
    case 'message.append':
      // Mail for a mailbox is numbered per sink in its own table, while a message for a task or
      // request joins the thread of that item.
      return body.destination.kind === 'mailbox'
        ? writeInboxMessage(db, item.sink, basis.kind === 'command' ? signedBySender(body) : body, origin)
        : writeThreadMessage(db, item.sink, body.destination, body.message, origin)
    case 'artifact.publish':
      return writeArtifact(db, item.sink, body, origin)
    case 'delivery.accepted':
      return writeDelivery(db, body.receipt, origin)
  }
}

/** Says in each row which fact wrote it. */
interface Origin extends Columns {
  /**
   * Stands apart from the home inside the fact id because writeTask must take it out of the row.
   * The three columns with the prefix fact_ are not listed here: they come from idColumns.
   */
  readonly entity_home: string
  readonly origin_at: string
  readonly received_at: string
}

function writeTask(
  db: StateWriter,
  lane: Lane,
  sink: SinkRef,
  task: Task,
  operation: WorkOperation,
  origin: Origin,
): void {
  // Must be read before the new transition is inserted, since it supplies the former home, the
  // former state and the last ordinal. The query is an aggregate without GROUP BY and yields one
  // row even for an unknown item, so the assertion holds.
  const last = db.get<LastTransition>(LAST_TRANSITION, [sink.canvasName, sink.nodeId, task.id, lane])!
  const { entity_home, ...fact } = origin
  // Where a statement may change the home of a task, the database looks through all artifacts for those that name it.
  const isAdopted = last.entity_home !== null && last.entity_home !== entity_home
  // An item last written by home A and now by home B counts as adopted, and entity_home goes among
  // the updated columns. With no former transition, or with the same home, it goes beside
  // created_at in the last argument instead. An item with an empty history uses its own id as the
  // id of the brief.
  upsertRow(
    db,
    `work_${lane}s`,
    { ...sinkColumns(sink), [`${lane}_id`]: task.id },
    {
      ...fact,
      ...(isAdopted && { entity_home }),
      actor_seat_id: task.claimedBy ?? null,
      state: task.state,
      brief_message_id: task.history[0]?.messageId ?? task.id,
      artifact_ids_json: jsonOrNull(task.artifactIds),
      metadata_json: jsonOrNull(task.metadata),
      reason: task.reason ?? null,
      response: task.response ?? null,
      updated_at: origin.origin_at,
    },
    { created_at: origin.origin_at, ...(!isAdopted && { entity_home }) },
  )

  // Only now: a thread needs a parent of its own home.
  db.run(DELETE_THREAD, [sink.canvasName, sink.nodeId, lane, task.id])
  // The fact holds the whole history, so the thread is written anew, and a message that is absent
  // from the history is gone afterwards. Each row now names this fact as its origin, even if an
  // earlier fact brought the message.
  for (const [position, message] of task.history.entries()) {
    const kind = position === 0 ? 'brief' : 'history'
    insertThreadMessage(db, sink, { kind: lane, itemId: task.id }, message, position, kind, origin)
  }

  // Written for task.describe too, where the state may stay the same. The first transition of an
  // item gets ordinal -1 + 1 = 0 and a from_state of null.
  insertRow(db, 'work_task_transitions', {
    ...sinkColumns(sink),
    item_id: task.id,
    ordinal: last.ordinal + 1,
    lane,
    ...origin,
    actor_seat_id: task.claimedBy ?? null,
    operation,
    from_state: last.to_state,
    to_state: task.state,
  })
}

function writeThreadMessage(
  db: StateWriter,
  sink: SinkRef,
  thread: ThreadDestination,
  message: Message,
  origin: Origin,
): void {
  // Continues after the highest position in the thread: with 0, 1 and 2 taken, the message gets 3.
  const position = nextNumber(db, NEXT_IN_THREAD, [sink.canvasName, sink.nodeId, thread.kind, thread.itemId])
  insertThreadMessage(db, sink, thread, message, position, 'history', origin)
}

function insertThreadMessage(
  db: StateWriter,
  sink: SinkRef,
  thread: ThreadDestination,
  message: Message,
  position: number,
  kind: 'brief' | 'history',
  origin: Origin,
): void {
  insertRow(db, 'work_task_messages', {
    ...sinkColumns(sink),
    parent_lane: thread.kind,
    item_id: thread.itemId,
    position,
    message_kind: kind,
    ...messageColumns(message),
    ...origin,
  })
}

type BodyOf<Operation> = Extract<WorkResult, { operation: Operation }>

/** Another station says what it wants: who has sent the mail is what was judged. */
const signedBySender = (append: BodyOf<'message.append'>): BodyOf<'message.append'> => ({
  ...append,
  message: signedMail(append.message, append.sentBy.nodeId),
})

function writeInboxMessage(
  db: StateWriter,
  sink: SinkRef,
  { message, sentBy }: BodyOf<'message.append'>,
  origin: Origin,
): void {
  insertRow(db, 'work_messages', {
    ...sinkColumns(sink),
    position: nextNumber(db, NEXT_IN_INBOX, [sink.canvasName, sink.nodeId]),
    actor_seat_id: sentBy.seatId,
    task_id: message.taskId ?? null,
    ...messageColumns(message),
    ...origin,
  })
}

function writeArtifact(
  db: StateWriter,
  sink: SinkRef,
  { artifact, publishedBy }: BodyOf<'artifact.publish'>,
  origin: Origin,
): void {
  // Without a linked task all four task columns are null. With one, its home is taken to be the
  // home of this fact.
  const { task } = artifact
  insertRow(db, 'work_artifacts', {
    ...sinkColumns(sink),
    artifact_id: artifact.artifactId,
    actor_seat_id: publishedBy.seatId,
    name: artifact.name ?? null,
    parts_json: canonicalJson(artifact.parts),
    task_canvas_name: task?.sink.canvasName ?? null,
    task_node_id: task?.sink.nodeId ?? null,
    task_id: task?.itemId ?? null,
    task_entity_home: task === undefined ? null : origin.entity_home,
    metadata_json: jsonOrNull(artifact.metadata),
    ...origin,
  })
}

function writeDelivery(db: StateWriter, receipt: DeliveryReceipt, origin: Origin): void {
  const { deliveredItem, actor } = receipt
  // The receipt brings its own time as accepted_at, so origin_at is left out of this row.
  const { origin_at: _, ...fact } = origin
  insertRow(db, 'work_delivery_receipts', {
    delivery_id: receipt.deliveryId,
    delivered_item_kind: deliveredItem.kind,
    delivered_item_id: deliveredItem.itemId,
    delivered_canvas_name: deliveredItem.sink.canvasName,
    delivered_node_id: deliveredItem.sink.nodeId,
    actor_seat_id: actor.seatId,
    actor_canvas_name: actor.canvasName,
    actor_node_id: actor.nodeId,
    accepted_at: receipt.acceptedAt,
    ...fact,
  })
}

const sinkColumns = ({ canvasName, nodeId }: SinkRef) => ({ canvas_name: canvasName, node_id: nodeId })

/**
 * Leaves out message.taskId: an inbox row adds it as task_id, and a thread row has item_id for it.
 */
const messageColumns = (message: Message) => ({
  message_id: message.messageId,
  role: message.role,
  parts_json: canonicalJson(message.parts),
  context_id: message.contextId ?? null,
  reference_task_ids_json: jsonOrNull(message.referenceTaskIds),
  metadata_json: jsonOrNull(message.metadata),
})

/**
 * Only undefined becomes an SQL null. An empty list is a value and is still stored as JSON.
 */
const jsonOrNull = (value: unknown) => (value === undefined ? null : canonicalJson(value))

/**
 * Works only for queries that return a row on an empty table as well, as the two aggregates below
 * do.
 */
const nextNumber = (db: StateWriter, sql: string, bindings: readonly StateValue[]): number =>
  db.get<{ readonly next: number }>(sql, bindings)!.next

const DELETE_THREAD = `DELETE FROM work_task_messages
  WHERE canvas_name = ? AND node_id = ? AND parent_lane = ? AND item_id = ?`
const NEXT_IN_THREAD = `SELECT coalesce(max(position), -1) + 1 AS next FROM work_task_messages
  WHERE canvas_name = ? AND node_id = ? AND parent_lane = ? AND item_id = ?`
const NEXT_IN_INBOX = `SELECT coalesce(max(position), -1) + 1 AS next FROM work_messages
  WHERE canvas_name = ? AND node_id = ?`
/** All null but the number when the item is new. */
interface LastTransition {
  /**
   * Is -1 when there is no transition yet, so that adding one starts the count at 0.
   */
  readonly ordinal: number
  readonly to_state: string | null
  readonly entity_home: string | null
}
/**
 * Relies on a rule of SQLite: plain columns beside a single max() come from the row that holds the
 * maximum. So to_state and entity_home belong to the latest transition and not to an arbitrary
 * one.
 */
const LAST_TRANSITION = `SELECT coalesce(max(ordinal), -1) AS ordinal, to_state, entity_home
  FROM work_task_transitions WHERE canvas_name = ? AND node_id = ? AND item_id = ? AND lane = ?`
