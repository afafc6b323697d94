import type { ActorSeatId, InstallationId, SinkRef } from '../../shared/work/types.ts'
import type { StateReader, StateRow } from '../state/index.ts'
import type { WorkLogicalSequence, WorkRecordId, WorkRoute } from './record-ids.ts'
import { recordId } from './record-ids.ts'
import { idFromRow, loadRecord, NEVER } from './record-log.ts'
import type { WorkCommand, WorkRecord, WorkRejectionReason } from './records.ts'

const DEFAULT_PAGE = 256
const LONGEST_PAGE = 1024

export interface RecordPage {
  readonly route: WorkRoute
  /** Without it the page starts with the first record of the route. */
  readonly after?: WorkLogicalSequence
  readonly limit?: number
}

export function recordsAfter(
  db: StateReader,
  { route, after = '0', limit = DEFAULT_PAGE }: RecordPage,
): readonly WorkRecord[] {
  const { eventHome, entityHome } = route
  return db
    .all<{ readonly seq: string }>(SELECT_PAGE, {
      ':eventHome': eventHome,
      ':entityHome': entityHome,
      ':after': after,
      ':limit': Math.min(Math.max(Math.floor(limit), 1), LONGEST_PAGE),
    })
    .map(({ seq }) => {
      const record = loadRecord(db, recordId(eventHome, entityHome, seq))
      if (record === undefined) throw new Error('work record disappeared during read')
      return record
    })
}

/** A command that this installation sent, with its answer once there is one. */
export interface PendingCommand {
  readonly command: WorkCommand
  readonly resolution?: {
    readonly status: 'applied' | 'rejected'
    readonly disposition: WorkRecordId
    readonly resolvedAt: string
    /** Why it was rejected. */
    readonly message?: string
  }
}

/** Every command ever sent: for those who want to see them, not for what is asked again and again. */
export const pendingCommands = (db: StateReader): readonly PendingCommand[] =>
  commandsFrom(db, `${COMMANDS} ORDER BY ${IN_ORDER}`)

const commandsFrom = (db: StateReader, select: string): readonly PendingCommand[] =>
  db.all(select).map((row) => {
    const command = loadRecord(db, idFromRow('', row))
    if (command?.recordType !== 'command') throw new Error('pending command has no command record')
    return row['resolution_status'] === null ? { command } : { command, resolution: resolutionOf(row) }
  })

/** What waits longest, and what was turned down last: an agent looks here for what became of its change. */
export interface CommandStatus {
  readonly counts: { readonly pending: number; readonly applied: number; readonly rejected: number }
  readonly pending: readonly PendingCommand[]
  readonly rejections: readonly PendingCommand[]
  readonly truncated: { readonly pending: boolean; readonly rejections: boolean }
}

const COMMAND_STATUS_DETAIL_LIMIT = 100

export function commandStatus(db: StateReader): CommandStatus {
  const counts = db.get<CommandStatus['counts']>(COUNT_COMMANDS)!
  return {
    counts,
    pending: commandsFrom(db, SELECT_WAITING),
    rejections: commandsFrom(db, SELECT_REJECTED),
    truncated: {
      pending: counts.pending > COMMAND_STATUS_DETAIL_LIMIT,
      rejections: counts.rejected > COMMAND_STATUS_DETAIL_LIMIT,
    },
  }
}

/** What the operator has asked of the owners of work, and what they answered when they did not do it. */
export interface SentCommand {
  /** Stays the same, whatever the clocks say. */
  readonly key: string
  readonly command: WorkCommand
  readonly refusal?: Refusal
}

export interface Refusal {
  readonly at: string
  readonly reason: WorkRejectionReason
  readonly message: string
}

/** All that have no answer yet, with those that were refused and not told, if asked for: to find them takes longer. */
export const sentCommands = (db: StateReader, toldRefusals?: readonly string[]): readonly SentCommand[] => {
  const rows = db.all(SELECT_UNANSWERED)
  if (toldRefusals) rows.push(...db.all(SELECT_REFUSED, [JSON.stringify(toldRefusals)]))
  return rows.flatMap((row) => {
    const command = loadRecord(db, idFromRow('', row))
    if (command?.recordType !== 'command') return []
    const { key, at, reason, message } = row as StateRow & { readonly key: string }
    return { key, command, ...(reason !== undefined && { refusal: { at, reason, message } as Refusal }) }
  })
}

/** What has been decided about, while its owner has not heard of it yet. */
export const decidedItems = (db: StateReader): ReadonlySet<string> =>
  new Set(db.all<{ readonly id: string }>(SELECT_DECIDED).map(({ id }) => id))

const resolutionOf = (row: StateRow) =>
  ({
    status: row['resolution_status'],
    disposition: idFromRow('resolution_', row),
    resolvedAt: row['resolved_at'],
    ...(row['message'] !== null && { message: row['message'] }),
  }) as NonNullable<PendingCommand['resolution']>

/** A task that a seat has, or was offered by another installation. A seat has at most one. */
export interface TaskInWork {
  readonly seatId: ActorSeatId
  readonly sink: SinkRef
  readonly taskId: string
  /** The installation of the seat. */
  readonly home: InstallationId
}

export const tasksInWork = (db: StateReader): readonly TaskInWork[] =>
  db.all<TaskRow>(SELECT_IN_WORK).map(taskInWork)

/** Those that were offered to seats of other installations, which have not answered yet. */
export const pendingClaims = (db: StateReader): readonly TaskInWork[] =>
  db.all<TaskRow>(SELECT_CLAIMS).map(taskInWork)

type TaskRow = Omit<TaskInWork, 'sink'> & SinkRef

const taskInWork = ({ canvasName, nodeId, seatId, taskId, home }: TaskRow): TaskInWork => ({
  seatId,
  sink: { canvasName, nodeId },
  taskId,
  home,
})

/** Everything that was typed into a seat, whoever sent it. */
export const deliveriesTo = (db: StateReader, seatId: ActorSeatId): ReadonlySet<string> =>
  new Set(db.all<{ readonly id: string }>(SELECT_DELIVERIES, [seatId]).map(({ id }) => id))

// Sequences are text, and the longer one is the greater number. The index leads straight to the first record of a page
// when the numbers as long as `after` and the longer ones are looked up one by one.
const ROUTE = `SELECT seq FROM work_events WHERE event_home = :eventHome AND entity_home = :entityHome
  AND received_at <> '${NEVER}'`
const SELECT_PAGE = `SELECT seq FROM (
    SELECT * FROM (${ROUTE} AND length(seq) = length(:after) AND seq > :after ORDER BY seq LIMIT :limit)
    UNION ALL
    SELECT * FROM (${ROUTE} AND length(seq) > length(:after) ORDER BY length(seq), seq LIMIT :limit)
  ) ORDER BY length(seq), seq LIMIT :limit`
const COMMANDS = `SELECT event_home, entity_home, seq, resolution_status, resolution_event_home,
  resolution_entity_home, resolution_seq, resolved_at, (
    SELECT rejection_message FROM work_dispositions AS answer WHERE answer.event_home = resolution_event_home
      AND answer.entity_home = resolution_entity_home AND answer.seq = resolution_seq
  ) AS message FROM work_pending_commands`
const IN_ORDER = 'event_home, entity_home, length(seq), seq'
const SELECT_WAITING = `${COMMANDS} WHERE resolution_event_home IS NULL
  ORDER BY ${IN_ORDER} LIMIT ${COMMAND_STATUS_DETAIL_LIMIT}`
const SELECT_REJECTED = `${COMMANDS} WHERE resolution_status = 'rejected'
  ORDER BY resolved_at DESC, length(seq) DESC, seq DESC LIMIT ${COMMAND_STATUS_DETAIL_LIMIT}`
const COUNT_COMMANDS = `SELECT count(*) - count(resolution_status) AS pending,
  count(*) FILTER (WHERE resolution_status = 'applied') AS applied,
  count(*) FILTER (WHERE resolution_status = 'rejected') AS rejected FROM work_pending_commands`
const BY_OPERATOR = `operation IN ('task.create', 'task.describe', 'task.transition', 'request.resolve')`
const SELECT_UNANSWERED = `SELECT event_home, entity_home, seq, entity_home || ' ' || seq AS key FROM work_pending_commands
  WHERE resolution_event_home IS NULL AND (${BY_OPERATOR} OR operation = 'task.claim')
  ORDER BY created_at, length(seq), seq`
const SELECT_DECIDED = `SELECT item_id AS id FROM work_pending_commands
  WHERE resolution_event_home IS NULL AND operation IN ('task.transition', 'request.resolve')`
const SELECT_REFUSED = `SELECT sent.event_home, sent.entity_home, sent.seq, resolved_at AS at,
    sent.entity_home || ' ' || sent.seq AS key, rejection_reason AS reason, rejection_message AS message
  FROM work_pending_commands AS sent JOIN work_dispositions AS answer
    ON answer.event_home = resolution_event_home AND answer.entity_home = resolution_entity_home
    AND answer.seq = resolution_seq
  WHERE resolution_status = 'rejected' AND ${BY_OPERATOR}
    AND sent.entity_home || ' ' || sent.seq NOT IN (SELECT value FROM json_each(?))
  ORDER BY resolved_at, length(sent.seq), sent.seq`
const SELECT_CLAIMS = `SELECT claim_actor_seat_id AS seatId, item_canvas_name AS canvasName,
  item_node_id AS nodeId, item_id AS taskId, entity_home AS home FROM work_pending_commands
  WHERE operation = 'task.claim' AND resolution_event_home IS NULL ORDER BY claim_actor_seat_id`
/** As the index on it says. */
const SELECT_IN_WORK = `SELECT actor_seat_id AS seatId, canvas_name AS canvasName, node_id AS nodeId,
  task_id AS taskId, entity_home AS home FROM work_tasks
  WHERE actor_seat_id IS NOT NULL AND state IN ('working', 'input-required', 'auth-required')`
const SELECT_DELIVERIES = 'SELECT delivery_id AS id FROM work_delivery_receipts WHERE actor_seat_id = ?'
