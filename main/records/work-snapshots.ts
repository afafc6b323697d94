/*
 * Turns rows of the work tables into the tasks, letters and artifacts that a canvas node holds.
 * Each item goes the same way: a SQL text built once at load fetches the row, a mapper renames its
 * columns and parses its JSON, and a decoder checks the outcome before it is returned. Loading one
 * item gives it whole, while the listings of letters and artifacts let the database shorten long
 * columns first. The functions write nothing and keep no state, so an answer depends on the reader
 * and the arguments alone.
 */
import { artifact, message, task } from '../../shared/work/decoders.ts'
import { CUT_MAIL } from '../../shared/work/delivery.ts'
import { withHandedInAt } from '../../shared/work/handed-in.ts'
import { MOST_LISTED_PARTS } from '../../shared/work/item-text.ts'
import { decoded } from '../../shared/work/strict-decoder.ts'
import { isTerminalTaskState } from '../../shared/work/task-states.ts'
import type {
  ActorSeatId,
  Artifact,
  CanvasTask,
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

/**
 * An aggregate without GROUP BY gives one row even when nothing matches, so the assertion holds
 * and a canvas without records gives '0'.
 */
export const countRecords = (db: StateReader, canvasName: string): string =>
  String(db.get<{ records: number }>(COUNT_RECORDS, [canvasName])!.records)

/**
 * UNION drops duplicates: a node with both tasks and letters comes once. The named parameter
 * serves all four selects with one binding, and the sort keeps the order of nodes stable between
 * reads.
 */
const SELECT_SINKS = `SELECT node_id AS nodeId FROM work_tasks WHERE canvas_name = :canvas
  UNION SELECT node_id FROM work_requests WHERE canvas_name = :canvas
  UNION SELECT node_id FROM work_messages WHERE canvas_name = :canvas
  UNION SELECT node_id FROM work_artifacts WHERE canvas_name = :canvas
  ORDER BY 1`

export const sinksWithWork = (db: StateReader, canvasName: string): readonly string[] =>
  db.all<{ nodeId: string }>(SELECT_SINKS, { ':canvas': canvasName }).map(({ nodeId }) => nodeId)

/** Requests have the shape of tasks and a table of their own. */
export type Lane = 'task' | 'request'

/** Who owns an item and how it stands, without the item itself. */
export interface TaskIdentity {
  readonly entity_home: InstallationId
  readonly actor_seat_id: ActorSeatId | null
  /**
   * These three name one record together, and currentIdentity joins them into its id.
   */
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
/**
 * Builds the statement of each lane ahead of time. Table and column names come from these
 * constants and no caller's text reaches them; what callers pass is bound as a parameter.
 */
const bothLanes = (select: (table: string, id: string) => string) => ({
  task: select('work_tasks', 'task_id'),
  request: select('work_requests', 'request_id'),
})
/**
 * The whole list of ids travels as one JSON array in one parameter. The statement stays the same
 * for one id or five thousand, and the limit on bound parameters does not matter.
 */
const WANTED = 'IN (SELECT value FROM json_each(?))'
const SELECT_ITEMS = bothLanes(
  (table, id) =>
    `SELECT ${id} AS id, ${ITEM}, updated_at FROM ${table} WHERE canvas_name = ? AND node_id = ? AND ${id} ${WANTED}`,
)
const SELECT_ITEM = bothLanes(
  (table, id) =>
    `SELECT ${id} AS id, ${ITEM}, ${OWNER} FROM ${table} WHERE canvas_name = ? AND node_id = ? AND ${id} = ?`,
)
const SELECT_IDENTITY = bothLanes(
  (table, id) =>
    `SELECT actor_seat_id, state, ${OWNER} FROM ${table} WHERE canvas_name = ? AND node_id = ? AND ${id} = ?`,
)

/**
 * Reads neither the thread nor the JSON columns and decodes nothing, which makes it the cheap way
 * to check owner and state.
 */
export const selectTaskIdentity = (
  db: StateReader,
  lane: Lane,
  { canvasName, nodeId }: SinkRef,
  itemId: string,
): TaskIdentity | undefined => db.get<TaskIdentity>(SELECT_IDENTITY[lane], [canvasName, nodeId, itemId])

/** The fact that the next change of the item has to name. */
export const currentIdentity = (row: TaskIdentity): WorkRecordId =>
  recordId(row.fact_event_home, row.fact_entity_home, row.fact_seq)

/**
 * The task is built from this same row, so identity and state belong to the task beside them.
 */
export interface LoadedTask {
  readonly row: TaskIdentity
  readonly task: Task
}

/**
 * Reads the item first and its thread second. An unknown id ends after the first read, and an item
 * without messages gets an empty history.
 */
export function loadTask(db: StateReader, lane: Lane, sink: SinkRef, itemId: string): LoadedTask | undefined {
  const row = db.get<ItemRow & TaskIdentity>(SELECT_ITEM[lane], [sink.canvasName, sink.nodeId, itemId])
  if (row === undefined) return undefined
  const thread = db.all<MessageRow>(SELECT_THREAD, [sink.canvasName, sink.nodeId, lane, itemId])
  return { row, task: decoded(task, taskFromRow(row, thread)) }
}

/** In the order of the ids. There may be thousands: they are read in one go. */
export function loadTasks(
  db: StateReader,
  lane: Lane,
  sink: SinkRef,
  ids: readonly string[],
): readonly CanvasTask[] {
  if (ids.length === 0) return []
  // Both queries take this same text, so items and threads are chosen by the same ids.
  const wanted = JSON.stringify(ids)
  const rows = db.all<ListedRow>(SELECT_ITEMS[lane], [sink.canvasName, sink.nodeId, wanted])
  // SQL promises no order for the rows. Keyed by id, they can be handed back in the order that was
  // asked for: ids b, a, b fetch two rows and give three tasks.
  const items = new Map(rows.map((row) => [row.id, row]))
  const messages = db.all<MessageRow>(SELECT_THREADS, [sink.canvasName, sink.nodeId, lane, wanted])
  // Grouping keeps the order in which rows arrive, so the sort by position in the query is what
  // puts each history in order.
  const threads = Map.groupBy(messages, (message) => message.task_id)
  return ids.map((id) => {
    // Each id has to exist in this lane and sink. For one that does not, row is undefined and
    // taskFromRow throws on it.
    const row = items.get(id)!
    const item = decoded(task, taskFromRow(row, threads.get(id)))
    // A finished item takes its last update as its end. This is added after decoding, so the
    // decoder does not meet the extra field.
    return isTerminalTaskState(item.state) ? { ...item, endedAt: row.updated_at } : item
  })
}

interface ListedRow extends ItemRow {
  readonly updated_at: string
}

/**
 * Null columns become undefined, so that optional fields count as absent. The result is still
 * unchecked, and the thread has to come already sorted.
 */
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
  /**
   * In a thread this is the id of the parent item, which may be a request; in an inbox it is the
   * letter's own column.
   */
  readonly task_id: string | null
  readonly context_id: string | null
  readonly reference_task_ids_json: string | null
  readonly metadata_json: string | null
}

/**
 * Messages of both lanes share one table. Without parent_lane, a task and a request with the same
 * id would mix their histories.
 */
const THREADS = `SELECT message_id, role, parts_json, item_id AS task_id, context_id,
  reference_task_ids_json, metadata_json FROM work_task_messages
  WHERE canvas_name = ? AND node_id = ? AND parent_lane = ?`
const SELECT_THREAD = `${THREADS} AND item_id = ? ORDER BY position`
const SELECT_THREADS = `${THREADS} AND item_id ${WANTED} ORDER BY item_id, position`
/**
 * Agents write letters and hand in results by the thousand, each as large as a picture. Canvases list them, and whoever
 * opens one asks for the rest. The database cuts them: here it would take ten times as long.
 */
const LISTED_BYTES = 2000

/**
 * CASE without ELSE gives NULL, so a value of 2000 bytes stays and one of 2001 is gone entirely.
 * Cutting it instead would leave JSON that does not parse.
 */
const ifShort = (column: string) =>
  `CASE WHEN octet_length(${column}) <= ${LISTED_BYTES} THEN ${column} END AS ${column}`
/**
 * Keeps the shape of the first parts and empties what they carry. json_replace touches just the
 * paths that exist, so a text part gains no url. The json call nests each part as an object rather
 * than as a quoted string.
 */
const EMPTIED_PARTS = `(SELECT json_group_array(json(part)) FROM (
    SELECT json_replace(value, '$.text', '', '$.bytesBase64', '', '$.data', NULL, '$.url', substr(value ->> 'url', 1, 500),
      '$.mediaType', substr(value ->> 'mediaType', 1, 100)) AS part
    FROM jsonb_each(parts_json) LIMIT ${MOST_LISTED_PARTS}
  ))`
/**
 * Makes one text part of at most 500 characters. Texts of 400 and 300 characters give the first, a
 * space and 99 of the second. Parts without text are skipped, and if none has any the text is
 * empty.
 */
const BEGINNING = `(SELECT json_array(json_object('kind', 'text', 'text',
    substr(ifnull(group_concat(substr(value ->> 'text', 1, 500), ' '), ''), 1, 500)
  )) FROM jsonb_each(parts_json))`

/**
 * The receipt's conditions stand in the join: in WHERE they would drop the letters that have no
 * receipt yet, which must come back with accepted_at null.
 */
const inbox = (contents: string) => `SELECT message_id, role, task_id, accepted_at, ${contents}
  FROM work_messages LEFT JOIN work_delivery_receipts ON delivered_canvas_name = canvas_name
    AND delivered_node_id = node_id AND delivery_id = message_id AND delivered_item_kind = 'message'
  WHERE canvas_name = :canvas AND node_id = :node`
const WHOLE_MAIL = inbox('parts_json, context_id, reference_task_ids_json, metadata_json, 0 AS is_cut')
const SELECT_MAIL = `${WHOLE_MAIL} AND message_id = :id`
const MAIL_TEXTS = ['context_id', 'reference_task_ids_json', 'metadata_json']
/**
 * The size is measured on the stored columns, before any is dropped. ifnull is needed because max
 * over several arguments is NULL as soon as one of them is. With 300 bytes of parts and 2500 of
 * metadata, the parts stay whole, the metadata goes and is_cut is 1. Both ends of the id range are
 * included.
 */
const LIST_MAIL = `${inbox(`${MAIL_TEXTS.map(ifShort).join(', ')},
  max(${['parts_json', ...MAIL_TEXTS].map((column) => `ifnull(octet_length(${column}), 0)`).join(', ')}) > ${LISTED_BYTES} AS is_cut,
  CASE WHEN octet_length(parts_json) <= ${LISTED_BYTES} THEN parts_json ELSE ${BEGINNING} END AS parts_json`)}
  AND message_id BETWEEN :first AND :last`
/** A seat takes its mail in order, so what is left comes after the last that it took, however much there was before. */
const SELECT_NEXT_MAIL = `${WHOLE_MAIL} AND role <> 'agent' AND position > coalesce((
    SELECT position FROM work_messages WHERE canvas_name = :canvas AND node_id = :node AND message_id = :after
  ), (
    SELECT position FROM work_messages JOIN work_delivery_receipts ON delivered_canvas_name = canvas_name
      AND delivered_node_id = node_id AND delivery_id = message_id AND delivered_item_kind = 'message'
    WHERE canvas_name = :canvas AND node_id = :node ORDER BY position DESC LIMIT 1
  ), -1) ORDER BY position LIMIT 1`

interface InboxRow extends MessageRow {
  readonly accepted_at: string | null
  readonly is_cut: number
}

/** The letters of an inbox whose ids lie between these two. */
export const listMail = (db: StateReader, sink: SinkRef, first: string, last: string): readonly Message[] =>
  db.all<InboxRow>(LIST_MAIL, { ...atSink(sink), ':first': first, ':last': last }).map(mailFromRow)

export function loadMail(db: StateReader, sink: SinkRef, messageId: string): Message | undefined {
  const row = db.get<InboxRow>(SELECT_MAIL, { ...atSink(sink), ':id': messageId })
  return row && mailFromRow(row)
}

/** The oldest letter that no seat has taken yet, or the one that follows another. What an agent has said itself is none. */
export function loadNextMail(
  db: StateReader,
  sink: SinkRef,
  after: string | null = null,
): Message | undefined {
  // A null or unknown after finds no position, so the search starts behind the last letter with a
  // receipt, or at -1 if there is none. With positions 0 to 4 and the last receipt at 2, the
  // answer is 3, or 4 if an agent wrote 3.
  const row = db.get<InboxRow>(SELECT_NEXT_MAIL, { ...atSink(sink), ':after': after })
  return row && mailFromRow(row)
}

const atSink = ({ canvasName, nodeId }: SinkRef) => ({ ':canvas': canvasName, ':node': nodeId })

function mailFromRow(row: InboxRow): Message {
  const mail = decoded(message, messageFromRow(row))
  // A whole letter without a receipt goes out as stored, without gaining an empty metadata object.
  if (row.accepted_at === null && !row.is_cut) return mail
  // What is added comes last and wins over stored metadata of the same name. Spreading false or 0
  // adds nothing. A time that cannot be read becomes 0, so deliveredAt is still there to show the
  // delivery.
  return {
    ...mail,
    metadata: {
      ...mail.metadata,
      // Times may be any text.
      ...(row.accepted_at !== null && { deliveredAt: Date.parse(row.accepted_at) || 0 }),
      ...(row.is_cut && CUT_MAIL),
    },
  }
}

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
  readonly origin_at: string
}

/**
 * Parameters go by position here: canvas, node, then the id or the two ends of the range.
 */
const artifacts = (
  contents: string,
) => `SELECT artifact_id, task_canvas_name, task_node_id, task_id, origin_at, ${contents}
  FROM work_artifacts WHERE canvas_name = ? AND node_id = ?`
const SELECT_ARTIFACT = `${artifacts('name, parts_json, metadata_json')} AND artifact_id = ?`
const LIST_ARTIFACTS = `${artifacts(`substr(name, 1, 200) AS name, ${ifShort('metadata_json')}, ${EMPTIED_PARTS} AS parts_json`)}
  AND artifact_id BETWEEN ? AND ?`

/** The results of a library whose ids lie between these two. */
export const listArtifacts = (
  db: StateReader,
  { canvasName, nodeId }: SinkRef,
  first: string,
  last: string,
): readonly Artifact[] =>
  db.all<ArtifactRow>(LIST_ARTIFACTS, [canvasName, nodeId, first, last]).map(artifactFromRow)

export function loadArtifact(db: StateReader, sink: SinkRef, artifactId: string): Artifact | undefined {
  const row = db.get<ArtifactRow>(SELECT_ARTIFACT, [sink.canvasName, sink.nodeId, artifactId])
  return row && artifactFromRow(row)
}

/**
 * The link to a task hangs on task_id alone; the canvas and node beside it count only when it is
 * set.
 */
function artifactFromRow(row: ArtifactRow): Artifact {
  const found = decoded(artifact, {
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
  return withHandedInAt(found, Date.parse(row.origin_at) || 0)
}

/**
 * JSON.parse would turn null into null, while the optional fields need undefined to count as
 * absent. Text that is not JSON throws.
 */
const parsed = (json: string | null): unknown => (json === null ? undefined : JSON.parse(json))
