/*
 * Reads the stored work of a canvas and shapes it into one snapshot for each node that holds some.
 * The nodes are collected from four tables, then loadSnapshot gathers tasks, requests, inbox and
 * artifacts for each of them. The row mappers only rename columns, turn nulls into undefined and
 * parse JSON; the decoder at the end is what checks the values. Everything goes through the reader
 * that the caller passes in, and nothing is written.
 */
import { workSnapshot } from '../../shared/work/decoders.ts'
import { decode } from '../../shared/work/strict-decoder.ts'
import type { SinkRef, WorkSnapshot } from '../../shared/work/types.ts'
import type { StateReader } from '../state/state-engine.ts'

export interface CanvasWorkProjection {
  /** One for each node that holds work. */
  readonly snapshots: readonly WorkSnapshot[]
  /** How many records ever named the canvas, as decimal text. It only grows. */
  readonly workRevision: string
}

/**
 * A count yields a row even when nothing matches, so the result can be taken without a check; an
 * unknown canvas has the revision '0'.
 */
const COUNT_RECORDS = 'SELECT count(*) AS records FROM work_events WHERE item_canvas_name = ?'

export const readCanvasWorkProjection = (db: StateReader, canvasName: string): CanvasWorkProjection => ({
  snapshots: snapshotsForCanvas(db, canvasName),
  workRevision: String(db.get<{ records: number }>(COUNT_RECORDS, [canvasName])!.records),
})

/**
 * UNION drops duplicates, so a node with both tasks and messages appears once. The order by node
 * id keeps the snapshots in the same sequence from read to read.
 */
const SELECT_SINKS = `SELECT node_id AS nodeId FROM work_tasks WHERE canvas_name = :canvas
  UNION SELECT node_id FROM work_requests WHERE canvas_name = :canvas
  UNION SELECT node_id FROM work_messages WHERE canvas_name = :canvas
  UNION SELECT node_id FROM work_artifacts WHERE canvas_name = :canvas
  ORDER BY 1`

export const snapshotsForCanvas = (db: StateReader, canvasName: string): readonly WorkSnapshot[] =>
  db
    .all<{ nodeId: string }>(SELECT_SINKS, { ':canvas': canvasName })
    .map(({ nodeId }) => loadSnapshot(db, { canvasName, nodeId }))

/** A row that no longer decodes fails the read: nothing is skipped or repaired. */
export function loadSnapshot(db: StateReader, sink: SinkRef): WorkSnapshot {
  const snapshot = decode(workSnapshot, {
    canvasName: sink.canvasName,
    nodeId: sink.nodeId,
    tasks: { items: loadLaneTasks(db, sink, 'task') },
    requests: { items: loadLaneTasks(db, sink, 'request') },
    messages: { items: loadInbox(db, sink) },
    artifacts: { items: loadArtifacts(db, sink) },
  })
  // One bad row therefore fails the whole canvas, as snapshotsForCanvas does not catch this.
  if (!snapshot.ok) throw new Error(snapshot.message)
  return snapshot.value
}

interface ItemRow {
  readonly id: string
  readonly state: string
  readonly actor_seat_id: string | null
  readonly artifact_ids_json: string | null
  readonly metadata_json: string | null
  readonly reason: string | null
  readonly response: string | null
}

/**
 * Table and column names cannot be bound as parameters, so they are spliced in and must stay fixed
 * names from this module. The id as second sort key settles the order of items created at the same
 * time.
 */
const selectItems = (table: string, id: string) => `SELECT ${id} AS id, state, actor_seat_id,
  artifact_ids_json, metadata_json, reason, response
  FROM ${table} WHERE canvas_name = ? AND node_id = ? ORDER BY created_at, ${id}`
const SELECT_ITEMS = {
  task: selectItems('work_tasks', 'task_id'),
  request: selectItems('work_requests', 'request_id'),
}

/**
 * Runs one more query per item for its thread: three tasks take four queries.
 */
const loadLaneTasks = (db: StateReader, sink: SinkRef, lane: 'task' | 'request') =>
  db.all<ItemRow>(SELECT_ITEMS[lane], [sink.canvasName, sink.nodeId]).map((row) => ({
    id: row.id,
    state: row.state,
    claimedBy: row.actor_seat_id ?? undefined,
    history: loadThread(db, sink, lane, row.id),
    artifactIds: parsed(row.artifact_ids_json),
    metadata: parsed(row.metadata_json),
    reason: row.reason ?? undefined,
    response: row.response ?? undefined,
  }))

/**
 * Serves two tables, the threads of items and the inboxes, whose queries must both return these
 * column names.
 */
interface MessageRow {
  readonly message_id: string
  readonly role: string
  readonly parts_json: string
  readonly task_id: string | null
  readonly context_id: string | null
  readonly reference_task_ids_json: string | null
  readonly metadata_json: string | null
}

/**
 * One table holds the threads of both lanes, so the lane has to be part of the condition. The
 * alias fits the rows to MessageRow, which means that a message on a request carries the request's
 * id as its taskId.
 */
const SELECT_THREAD = `SELECT message_id, role, parts_json, item_id AS task_id, context_id,
  reference_task_ids_json, metadata_json FROM work_task_messages
  WHERE canvas_name = ? AND node_id = ? AND parent_lane = ? AND item_id = ? ORDER BY position`
const SELECT_INBOX = `SELECT message_id, role, parts_json, task_id, context_id,
  reference_task_ids_json, metadata_json FROM work_messages
  WHERE canvas_name = ? AND node_id = ? ORDER BY position`

const loadThread = (db: StateReader, sink: SinkRef, lane: 'task' | 'request', itemId: string) =>
  db.all<MessageRow>(SELECT_THREAD, [sink.canvasName, sink.nodeId, lane, itemId]).map(messageFromRow)

const loadInbox = (db: StateReader, sink: SinkRef) =>
  db.all<MessageRow>(SELECT_INBOX, [sink.canvasName, sink.nodeId]).map(messageFromRow)

const messageFromRow = (row: MessageRow) => ({
  messageId: row.message_id,
  role: row.role,
  parts: parsed(row.parts_json),
  taskId: row.task_id ?? undefined,
  contextId: row.context_id ?? undefined,
  referenceTaskIds: parsed(row.reference_task_ids_json),
  metadata: parsed(row.metadata_json),
})

interface ArtifactRow {
  readonly artifact_id: string
  readonly name: string | null
  readonly parts_json: string
  readonly task_canvas_name: string | null
  readonly task_node_id: string | null
  readonly task_id: string | null
  readonly metadata_json: string | null
}

const SELECT_ARTIFACTS = `SELECT artifact_id, name, parts_json, task_canvas_name, task_node_id, task_id,
  metadata_json FROM work_artifacts WHERE canvas_name = ? AND node_id = ? ORDER BY artifact_id`

/**
 * The task id alone decides whether there is a reference; without it the other two task columns
 * are ignored.
 */
const loadArtifacts = (db: StateReader, sink: SinkRef) =>
  db.all<ArtifactRow>(SELECT_ARTIFACTS, [sink.canvasName, sink.nodeId]).map((row) => ({
    artifactId: row.artifact_id,
    name: row.name ?? undefined,
    parts: parsed(row.parts_json),
    task:
      row.task_id === null
        ? undefined
        : {
            kind: 'task',
            itemId: row.task_id,
            sink: { canvasName: row.task_canvas_name, nodeId: row.task_node_id },
          },
    metadata: parsed(row.metadata_json),
  }))

/**
 * A null column means that the field is absent. Text that is not valid JSON throws here, before
 * the decoder sees it.
 */
const parsed = (json: string | null): unknown => (json === null ? undefined : JSON.parse(json))
