import { isOperator } from '../../shared/work/questions.ts'
import { isTerminalTaskState } from '../../shared/work/task-states.ts'
import type {
  ActorSeatId,
  Artifact,
  InstallationId,
  Message,
  SinkRef,
  Task,
} from '../../shared/work/types.ts'
import type { StateReader, StateValue } from '../state/index.ts'
import { authorityError } from './failures.ts'
import type { WorkAuthorityReason } from './failures.ts'
import type { ThreadDestination } from './record-bodies.ts'
import { sameId } from './record-ids.ts'
import type { WorkRecordId } from './record-ids.ts'
import { RECORD_TOO_LARGE, WORK_PROTOCOL_MAX_RECORD_BYTES } from './records.ts'
import { currentIdentity, loadTask, selectTaskIdentity } from './work-snapshots.ts'
import type { Lane, TaskIdentity } from './work-snapshots.ts'

// What stands in the way of a change, wherever it is decided. Each guard refuses it or lets it pass.

export function assertCurrentPredecessor(
  current: TaskIdentity | undefined,
  predecessor: WorkRecordId | null,
  itemLabel: string,
): asserts current {
  if (current === undefined) refuse('missing-entity', `${itemLabel} does not exist`)
  if (!sameId(currentIdentity(current), predecessor)) {
    refuse('causal-conflict', `${itemLabel} predecessor does not match its current fact`)
  }
}

/** A seat works on one task at a time, and one that was offered a task elsewhere counts as busy. */
export function assertActorAvailable(db: StateReader, seatId: ActorSeatId): void {
  assertNoActiveTask(db, seatId)
  refuseBusy(db, SELECT_PENDING_CLAIM, seatId, 'has pending claim')
}

/** Requests do not count. */
export const assertNoActiveTask = (db: StateReader, seatId: ActorSeatId, exceptTaskId?: string): void =>
  refuseBusy(db, SELECT_ACTIVE_TASK, seatId, 'owns active task', exceptTaskId)

function refuseBusy(
  db: StateReader,
  select: string,
  seatId: ActorSeatId,
  how: string,
  exceptTaskId?: string,
): void {
  const taskId = db.get<{ readonly id: string }>(select, [seatId])?.id
  if (taskId === undefined || taskId === exceptTaskId) return
  refuse('claim-contention', `actor seat ${quoted(seatId)} already ${how} ${quoted(taskId)}`)
}

/**
 * A task that was offered to a seat elsewhere has to stay as it was offered. If it changed meanwhile, two agents would
 * work on it, and the answer to the claim could never be taken in.
 */
export function assertNotReserved(db: StateReader, sink: SinkRef, taskId: string): void {
  if (exists(db, SELECT_RESERVATION, [sink.canvasName, sink.nodeId, taskId])) {
    refuse('claim-contention', `task ${quoted(taskId)} is reserved by a pending claim`)
  }
}

export function assertNewTask(db: StateReader, lane: Lane, sink: SinkRef, itemId: string): void {
  if (selectTaskIdentity(db, lane, sink, itemId) !== undefined) refuseKnown(lane, itemId)
}

export function assertNewArtifact(db: StateReader, sink: SinkRef, artifactId: string): void {
  if (isArtifactPublished(db, sink, artifactId)) refuseKnown('artifact', artifactId)
}

export const isArtifactPublished = (db: StateReader, sink: SinkRef, artifactId: string): boolean =>
  exists(db, SELECT_ARTIFACT, [sink.canvasName, sink.nodeId, artifactId])

export function assertNewDelivery(db: StateReader, sink: SinkRef, deliveryId: string): void {
  if (isDeliveryAccepted(db, sink, deliveryId)) refuseKnown('delivery', deliveryId)
}

export const isDeliveryAccepted = (db: StateReader, sink: SinkRef, deliveryId: string): boolean =>
  exists(db, SELECT_DELIVERY, [sink.canvasName, sink.nodeId, deliveryId])

/** An artifact may belong to a claimed task on its own canvas and of its own home. */
export function assertArtifactTaskReference(
  db: StateReader,
  artifactSink: SinkRef,
  { task }: Artifact,
  entityHome: InstallationId,
): void {
  if (task === undefined) return
  if (task.sink.canvasName !== artifactSink.canvasName) {
    refuse('target-mismatch', 'artifact task reference must belong to the artifact canvas')
  }
  const label = `artifact task ${quoted(task.itemId)}`
  const row = selectTaskIdentity(db, 'task', task.sink, task.itemId)
  if (row === undefined) refuse('missing-entity', `${label} does not exist`)
  if (row.entity_home !== entityHome) {
    refuse('authority-mismatch', `${label} is homed on another installation`)
  }
  if (row.actor_seat_id === null) {
    refuse('invalid-transition', `${label} must be claimed before linkage`)
  }
}

export function requireThreadParent(
  db: StateReader,
  sink: SinkRef,
  { kind, itemId }: ThreadDestination,
  entityHome: InstallationId,
): TaskIdentity {
  const parent = selectTaskIdentity(db, kind, sink, itemId)
  if (parent === undefined) {
    refuse('missing-entity', `${kind} ${quoted(itemId)} does not exist at the message sink`)
  }
  if (parent.entity_home !== entityHome) {
    refuse('authority-mismatch', `${kind} message history must share its parent entity home`)
  }
  return parent
}

/** For the inbox and all threads of the sink together. */
export function assertMessageIdentityAvailable(db: StateReader, sink: SinkRef, messageId: string): void {
  const key = [sink.canvasName, sink.nodeId, messageId]
  if (exists(db, SELECT_INBOX_MESSAGE, key) || exists(db, SELECT_THREAD_MESSAGE, key)) {
    refuse('identity-conflict', `message ${quoted(messageId)} already exists at the sink`)
  }
}

/**
 * Each change of an item writes the whole item into one record. One that filled the record could change no more, and its
 * task would never end: what adds text leaves room for the changes after it, and agents leave some for the operator, too.
 */
const ROOM_FOR_CHANGES_BYTES = 2048
const ROOM_FOR_OPERATOR_BYTES = 2048

const hasRoom = (item: Task, addition?: Message): boolean => {
  const isAnswer = addition !== undefined && isOperator(addition)
  const kept = ROOM_FOR_CHANGES_BYTES + (isAnswer ? 0 : ROOM_FOR_OPERATOR_BYTES)
  return Buffer.byteLength(JSON.stringify(item)) <= WORK_PROTOCOL_MAX_RECORD_BYTES - kept
}

export function assertRoomForChanges(item: Task, addition?: Message): void {
  if (!isTerminalTaskState(item.state) && !hasRoom(item, addition)) throw new Error(RECORD_TOO_LARGE)
}

export function assertRoomForMessage(
  db: StateReader,
  sink: SinkRef,
  { kind, itemId }: ThreadDestination,
  message: Message,
): void {
  const { task } = loadTask(db, kind, sink, itemId)!
  if (!hasRoom({ ...task, history: [...task.history, message] })) {
    refuse('invalid-transition', `${kind} ${quoted(itemId)} has no room for another message`)
  }
}

function refuse(reason: WorkAuthorityReason, message: string): never {
  throw authorityError(reason, message)
}

const refuseKnown = (kind: string, itemId: string): never =>
  refuse('identity-conflict', `${kind} ${quoted(itemId)} already exists`)

export const quoted = (text: string): string => JSON.stringify(text)

const exists = (db: StateReader, sql: string, key: readonly StateValue[]): boolean =>
  db.get(sql, key) !== undefined

const SELECT_ACTIVE_TASK = `SELECT task_id AS id FROM work_tasks
  WHERE actor_seat_id = ? AND state IN ('working', 'input-required', 'auth-required')`
const SELECT_PENDING_CLAIM = `SELECT item_id AS id FROM work_pending_commands
  WHERE claim_actor_seat_id = ? AND operation = 'task.claim' AND resolution_event_home IS NULL`
const SELECT_RESERVATION = `SELECT 1 FROM work_pending_commands
  WHERE item_canvas_name = ? AND item_node_id = ? AND item_id = ?
    AND operation = 'task.claim' AND resolution_event_home IS NULL`
/** Not in the table itself: there each look on the way reads a whole result. */
const SELECT_ARTIFACT = `SELECT 1 FROM work_artifacts INDEXED BY work_artifacts_node
  WHERE canvas_name = ? AND node_id = ? AND artifact_id = ?`
const SELECT_DELIVERY = `SELECT 1 FROM work_delivery_receipts
  WHERE delivered_canvas_name = ? AND delivered_node_id = ? AND delivery_id = ?`
const SELECT_INBOX_MESSAGE =
  'SELECT 1 FROM work_messages WHERE canvas_name = ? AND node_id = ? AND message_id = ?'
const SELECT_THREAD_MESSAGE =
  'SELECT 1 FROM work_task_messages WHERE canvas_name = ? AND node_id = ? AND message_id = ?'
