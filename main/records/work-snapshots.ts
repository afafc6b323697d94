import { artifact, message, task } from '../../shared/work/decoders.ts'
import { decoded } from '../../shared/work/strict-decoder.ts'
import type {
  ActorSeatId,
  Artifact,
  InstallationId,
  Message,
  WorkMetadata,
  SinkRef,
  Task,
  TaskState,
  WorkSnapshot,
} from '../../shared/work/types.ts'
import type { StateReader } from '../state/index.ts'
import { recordId } from './record-ids.ts'
import type { WorkRecordId } from './record-ids.ts'

export interface CanvasWorkProjection {
  /** One for each node that holds work. */
  readonly snapshots: readonly WorkSnapshot[]
  /** How many records ever named the canvas, as decimal text. It only grows. */
  readonly workRevision: string
}

const COUNT_RECORDS = 'SELECT count(*) AS records FROM work_events WHERE item_canvas_name = ?'

export const countRecords = (db: StateReader, canvasName: string): string =>
  String(db.get<{ records: number }>(COUNT_RECORDS, [canvasName])!.records)

const SELECT_SINKS = `SELECT node_id AS nodeId FROM work_tasks WHERE canvas_name = :canvas
  UNION SELECT node_id FROM work_requests WHERE canvas_name = :canvas
  UNION SELECT node_id FROM work_messages WHERE canvas_name = :canvas
  UNION SELECT node_id FROM work_artifacts WHERE canvas_name = :canvas
  ORDER BY 1`

export const sinksWithWork = (db: StateReader, canvasName: string): readonly string[] =>
  db.all<{ nodeId: string }>(SELECT_SINKS, { ':canvas': canvasName }).map(({ nodeId }) => nodeId)

export const snapshotsForCanvas = (db: StateReader, canvasName: string): readonly WorkSnapshot[] =>
  sinksWithWork(db, canvasName).map((nodeId) => loadSnapshot(db, { canvasName, nodeId }))

/** A row that no longer decodes fails the read: nothing is skipped or repaired. */
export function loadSnapshot(db: StateReader, sink: SinkRef): WorkSnapshot {
  return {
    canvasName: sink.canvasName,
    nodeId: sink.nodeId,
    tasks: { items: loadLaneTasks(db, sink, 'task') },
    requests: { items: loadLaneTasks(db, sink, 'request') },
    messages: { items: loadInbox(db, sink) },
    artifacts: { items: loadArtifacts(db, sink) },
  }
}

/** Requests have the shape of tasks and a table of their own. */
export type Lane = 'task' | 'request'

/** Who owns an item and how it stands, without the item itself. */
export interface TaskIdentity {
  readonly entity_home: InstallationId
  readonly actor_seat_id: ActorSeatId | null
  readonly fact_event_home: InstallationId
  readonly fact_entity_home: InstallationId
  readonly fact_seq: string
  readonly state: TaskState
}

interface ItemRow extends Pick<TaskIdentity, 'actor_seat_id' | 'state'> {
  readonly id: string
  readonly artifact_ids_json: string | null
  readonly metadata_json: string | null
  readonly reason: string | null
  readonly response: string | null
}

const ITEM = 'actor_seat_id, state, artifact_ids_json, metadata_json, reason, response'
const OWNER = 'entity_home, fact_event_home, fact_entity_home, fact_seq'
const bothLanes = (select: (table: string, id: string) => string) => ({
  task: select('work_tasks', 'task_id'),
  request: select('work_requests', 'request_id'),
})
const WANTED = 'IN (SELECT value FROM json_each(?))'
const SELECT_IDS = bothLanes(
  (table, id) =>
    `SELECT ${id} AS id FROM ${table} WHERE canvas_name = ? AND node_id = ? ORDER BY created_at, ${id}`,
)
const SELECT_ITEMS = bothLanes(
  (table, id) =>
    `SELECT ${id} AS id, ${ITEM} FROM ${table} WHERE canvas_name = ? AND node_id = ? AND ${id} ${WANTED}`,
)
const SELECT_ITEM = bothLanes(
  (table, id) =>
    `SELECT ${id} AS id, ${ITEM}, ${OWNER} FROM ${table} WHERE canvas_name = ? AND node_id = ? AND ${id} = ?`,
)
const SELECT_IDENTITY = bothLanes(
  (table, id) =>
    `SELECT actor_seat_id, state, ${OWNER} FROM ${table} WHERE canvas_name = ? AND node_id = ? AND ${id} = ?`,
)

export const selectTaskIdentity = (
  db: StateReader,
  lane: Lane,
  { canvasName, nodeId }: SinkRef,
  itemId: string,
): TaskIdentity | undefined => db.get<TaskIdentity>(SELECT_IDENTITY[lane], [canvasName, nodeId, itemId])

/** The fact that the next change of the item has to name. */
export const currentIdentity = (row: TaskIdentity): WorkRecordId =>
  recordId(row.fact_event_home, row.fact_entity_home, row.fact_seq)

export interface LoadedTask {
  readonly row: TaskIdentity
  readonly task: Task
}

export function loadTask(db: StateReader, lane: Lane, sink: SinkRef, itemId: string): LoadedTask | undefined {
  const row = db.get<ItemRow & TaskIdentity>(SELECT_ITEM[lane], [sink.canvasName, sink.nodeId, itemId])
  if (row === undefined) return undefined
  const thread = db.all<MessageRow>(SELECT_THREAD, [sink.canvasName, sink.nodeId, lane, itemId])
  return { row, task: decoded(task, taskFromRow(row, thread)) }
}

export function loadLaneTasks(db: StateReader, sink: SinkRef, lane: Lane): readonly Task[] {
  const ids = db.all<{ id: string }>(SELECT_IDS[lane], [sink.canvasName, sink.nodeId]).map(({ id }) => id)
  return loadTasks(db, lane, sink, ids)
}

/** In the order of the ids. There may be thousands: they are read in one go. */
export function loadTasks(
  db: StateReader,
  lane: Lane,
  sink: SinkRef,
  ids: readonly string[],
): readonly Task[] {
  if (ids.length === 0) return []
  const wanted = JSON.stringify(ids)
  const rows = db.all<ItemRow>(SELECT_ITEMS[lane], [sink.canvasName, sink.nodeId, wanted])
  const items = new Map(rows.map((row) => [row.id, row]))
  const messages = db.all<MessageRow>(SELECT_THREADS, [sink.canvasName, sink.nodeId, lane, wanted])
  const threads = Map.groupBy(messages, (message) => message.task_id)
  return ids.map((id) => decoded(task, taskFromRow(items.get(id)!, threads.get(id))))
}

const taskFromRow = (row: ItemRow, thread: readonly MessageRow[] = []) => ({
  id: row.id,
  state: row.state,
  claimedBy: row.actor_seat_id ?? undefined,
  history: thread.map(messageFromRow),
  artifactIds: parsed(row.artifact_ids_json),
  metadata: parsed(row.metadata_json),
  reason: row.reason ?? undefined,
  response: row.response ?? undefined,
})

interface MessageRow {
  readonly message_id: string
  readonly role: string
  readonly parts_json: string
  readonly task_id: string | null
  readonly context_id: string | null
  readonly reference_task_ids_json: string | null
  readonly metadata_json: string | null
}

const THREADS = `SELECT message_id, role, parts_json, item_id AS task_id, context_id,
  reference_task_ids_json, metadata_json FROM work_task_messages
  WHERE canvas_name = ? AND node_id = ? AND parent_lane = ?`
const SELECT_THREAD = `${THREADS} AND item_id = ? ORDER BY position`
const SELECT_THREADS = `${THREADS} AND item_id ${WANTED} ORDER BY item_id, position`
const INBOX = `SELECT message_id, role, parts_json, task_id, context_id,
  reference_task_ids_json, metadata_json, accepted_at FROM work_messages
  LEFT JOIN work_delivery_receipts ON delivered_canvas_name = canvas_name AND delivered_node_id = node_id
    AND delivery_id = message_id AND delivered_item_kind = 'message'
  WHERE canvas_name = ? AND node_id = ?`
const SELECT_INBOX = `${INBOX} ORDER BY position`
const SELECT_MAIL = `${INBOX} AND message_id = ?`
/** A seat takes its mail in order, so what is left comes after the last that it took, however much there was before. */
const SELECT_UNDELIVERED = `${INBOX} AND position > coalesce((
    SELECT position FROM work_messages JOIN work_delivery_receipts ON delivered_canvas_name = canvas_name
      AND delivered_node_id = node_id AND delivery_id = message_id AND delivered_item_kind = 'message'
    WHERE canvas_name = ? AND node_id = ? ORDER BY position DESC LIMIT 1
  ), -1) ORDER BY position`

interface InboxRow extends MessageRow {
  readonly accepted_at: string | null
}

const loadInbox = (db: StateReader, sink: SinkRef): readonly Message[] =>
  db.all<InboxRow>(SELECT_INBOX, [sink.canvasName, sink.nodeId]).map(mailFromRow)

export const loadMail = (db: StateReader, sink: SinkRef, messageId: string): Message =>
  mailFromRow(db.get<InboxRow>(SELECT_MAIL, [sink.canvasName, sink.nodeId, messageId])!)

function mailFromRow(row: InboxRow): Message {
  const mail = decoded(message, messageFromRow(row))
  if (row.accepted_at === null) return mail
  // Times may be any text.
  const deliveredAt = Date.parse(row.accepted_at) || 0
  return { ...mail, metadata: { ...mail.metadata, deliveredAt } }
}

/** The part of an inbox that no seat has taken yet, oldest first. */
export const loadUndelivered = (db: StateReader, sink: SinkRef): readonly Message[] =>
  db
    .all<InboxRow>(SELECT_UNDELIVERED, [sink.canvasName, sink.nodeId, sink.canvasName, sink.nodeId])
    .map(mailFromRow)

const messageFromRow = (row: MessageRow) => ({
  messageId: row.message_id,
  role: row.role,
  parts: parsed(row.parts_json),
  taskId: row.task_id ?? undefined,
  contextId: row.context_id ?? undefined,
  referenceTaskIds: parsed(row.reference_task_ids_json),
  metadata: parsed(row.metadata_json) as WorkMetadata | undefined,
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

const ARTIFACTS = `SELECT artifact_id, name, parts_json, task_canvas_name, task_node_id, task_id,
  metadata_json FROM work_artifacts WHERE canvas_name = ? AND node_id = ?`
const SELECT_ARTIFACTS = `${ARTIFACTS} ORDER BY artifact_id`
const SELECT_ARTIFACT = `${ARTIFACTS} AND artifact_id = ?`

const loadArtifacts = (db: StateReader, sink: SinkRef): readonly Artifact[] =>
  db.all<ArtifactRow>(SELECT_ARTIFACTS, [sink.canvasName, sink.nodeId]).map(artifactFromRow)

export function loadArtifact(db: StateReader, sink: SinkRef, artifactId: string): Artifact | undefined {
  const row = db.get<ArtifactRow>(SELECT_ARTIFACT, [sink.canvasName, sink.nodeId, artifactId])
  return row && artifactFromRow(row)
}

const artifactFromRow = (row: ArtifactRow): Artifact =>
  decoded(artifact, {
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
  })

const parsed = (json: string | null): unknown => (json === null ? undefined : JSON.parse(json))
