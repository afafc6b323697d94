/*
 * Turns a wanted change of a task, request, message, artifact or delivery into a function that
 * decides it against the database and writes nothing itself. New items get a null predecessor,
 * since no fact precedes them. Changes to an existing task or request load it through ownedItem,
 * which refuses one that has another home, and end in changed, which names the current fact of the
 * loaded row as predecessor. The object that goes into the body is also the one handed back as the
 * value. Refusals are thrown as authority errors.
 */
import * as decoders from '../../shared/work/decoders.ts'
import { makeItemRef, sameSink } from '../../shared/work/refs.ts'
import { decoded } from '../../shared/work/strict-decoder.ts'
import {
  canTransitionTaskState,
  isAttentionState,
  isTerminalTaskState,
} from '../../shared/work/task-states.ts'
import type {
  ActorRef,
  Artifact,
  DeliveryReceipt,
  Message,
  SinkRef,
  Task,
  TaskState,
} from '../../shared/work/types.ts'
import type { StateReader } from '../state/index.ts'
import { authorityError } from './failures.ts'
import * as guard from './guards.ts'
import { inState, resolvedWith, startedBy, withBrief } from './item-changes.ts'
import type { LocalFact, LocalWorkAuthority } from './local-facts.ts'
import { messageAppendDestination } from './record-bodies.ts'
import type { MessageAppendDestination, RequestDisposition } from './record-bodies.ts'
import { currentIdentity, loadTask } from './work-snapshots.ts'
import type { Lane, LoadedTask } from './work-snapshots.ts'

// The changes that this installation decides by itself. Each one first checks what it is given, which throws at the call,
// and answers with the decision that is then made inside the transaction: a refusal, or the fact to commit.

export type Decide<Value> = (db: StateReader, authority: LocalWorkAuthority) => Decision<Value>

/**
 * Only part of a LocalFact: the basis and the times are not known here, so whoever commits the
 * decision has to add them.
 */
interface Decision<Value> extends Pick<LocalFact, 'item' | 'predecessor' | 'body'> {
  /** The item as it will be. */
  readonly value: Value
}

interface AtSink {
  readonly sink: SinkRef
}

export interface CreateTask extends AtSink {
  readonly task: Task
}

export function createTask({ sink, task: given }: CreateTask): Decide<Task> {
  const task = decoded(decoders.task, given)
  return (db) => {
    if (task.state !== 'submitted') {
      throw authorityError('invalid-transition', 'task.create requires a submitted unclaimed task')
    }
    // Whether the id is free depends on what is stored when the decision runs, so this cannot move
    // up to the decoding.
    guard.assertNewTask(db, 'task', sink, task.id)
    guard.assertRoomForChanges(task)
    return {
      item: makeItemRef('task', task.id, sink),
      predecessor: null,
      body: { operation: 'task.create', task },
      value: task,
    }
  }
}

export interface DescribeTask extends AtSink {
  readonly taskId: string
  /** The new brief. */
  readonly message: Message
}

/**
 * Replaces the first history entry and keeps the state: a history of [old, a, b] becomes [brief,
 * a, b], and an empty one becomes [brief].
 */
export function describeTask({ sink, taskId, message }: DescribeTask): Decide<Task> {
  const brief = decoded(decoders.message, message)
  return (db, authority) => {
    const current = ownedItem(db, authority, 'task', sink, taskId)
    guard.assertNotReserved(db, sink, taskId)
    if (isTerminalTaskState(current.task.state)) {
      throw authorityError('invalid-transition', `cannot describe terminal task ${guard.quoted(taskId)}`)
    }
    const task = withBrief(current.task, brief)
    guard.assertRoomForChanges(task)
    return changed(current, sink, 'task', { operation: 'task.describe', task }, task)
  }
}

export interface TransitionTask extends AtSink {
  readonly taskId: string
  readonly state: TaskState
  readonly message?: Message
}

/**
 * The state before the change is read from the stored task, not taken from the caller, so a
 * request based on an outdated view is judged by what holds now.
 */
export function transitionTask({ sink, taskId, state, message }: TransitionTask): Decide<Task> {
  const note = message && decoded(decoders.message, message)
  return (db, authority) => {
    const current = ownedItem(db, authority, 'task', sink, taskId)
    guard.assertNotReserved(db, sink, taskId)
    const from = current.task.state
    if (!canTransitionTaskState(from, state)) {
      const change = `cannot transition task ${guard.quoted(taskId)} from ${from} to ${state}`
      throw authorityError('invalid-transition', change)
    }
    const task = inState(current.task, state, note)
    // Without a note the history does not grow, so a bare change of state goes through without
    // asking for room.
    if (note !== undefined) guard.assertRoomForChanges(task, note)
    return changed(current, sink, 'task', { operation: 'task.transition', task }, task)
  }
}

export interface ClaimLocalTask extends AtSink {
  readonly taskId: string
  readonly actor: ActorRef
}

/**
 * Of two claims on one submitted task, the first to be committed leaves it working, and the second
 * then fails with claim-contention. The actor is looked at only after the task has proved to be
 * available.
 */
export function claimLocalTask({ sink, taskId, actor }: ClaimLocalTask): Decide<Task> {
  return (db, authority) => {
    // The last argument changes only the wording of the ownership refusal, not what is loaded.
    const current = ownedItem(db, authority, 'task', sink, taskId, 'task queue')
    guard.assertNotReserved(db, sink, taskId)
    if (current.task.state !== 'submitted') {
      throw authorityError('claim-contention', `task ${guard.quoted(taskId)} is not available to start`)
    }
    guard.assertActorAvailable(db, actor.seatId)
    const task = startedBy(current.task, actor)
    // ownedItem has already refused a task with any other home, so the home before the claim can
    // only be this installation.
    const previousHome = authority.installationId
    const body = { operation: 'task.claim', task, claimedBy: actor, previousHome } as const
    return changed(current, sink, 'task', body, task)
  }
}

export interface CreateRequest extends AtSink {
  readonly request: Task
  readonly raisedBy: ActorRef
}

/**
 * A request is a task that starts out waiting for attention and already claimed. With
 * raisedBy.seatId 'a', a request claimed by 'b' is refused, and so is one claimed by nobody.
 */
export function createRequest({ sink, request: given, raisedBy }: CreateRequest): Decide<Task> {
  const request = decoded(decoders.task, given)
  return (db) => {
    if (!isAttentionState(request.state) || request.claimedBy !== raisedBy.seatId) {
      const message = 'request must be attention-state work claimed by its exact raiser'
      throw authorityError('authority-mismatch', message)
    }
    guard.assertNewTask(db, 'request', sink, request.id)
    guard.assertRoomForChanges(request)
    return {
      item: makeItemRef('request', request.id, sink),
      predecessor: null,
      body: { operation: 'request.create', request },
      value: request,
    }
  }
}

export interface ResolveRequest extends AtSink {
  readonly requestId: string
  readonly response: string
  /**
   * Serves as the next state of the request too, so it must be reachable from the current one.
   */
  readonly disposition: RequestDisposition
  readonly message?: Message
}

export function resolveRequest(input: ResolveRequest): Decide<Task> {
  const { sink, requestId, response, disposition, message } = input
  const reply = message && decoded(decoders.message, message)
  return (db, authority) => {
    const current = ownedItem(db, authority, 'request', sink, requestId)
    const from = current.task.state
    if (!canTransitionTaskState(from, disposition)) {
      const change = `cannot resolve request ${guard.quoted(requestId)} from ${from}`
      throw authorityError('invalid-transition', change)
    }
    const request = resolvedWith(current.task, disposition, response, reply)
    return changed(current, sink, 'request', { operation: 'request.resolve', request }, request)
  }
}

export interface AppendMessage extends AtSink {
  readonly message: Message
  readonly sentBy: ActorRef
  readonly destination: MessageAppendDestination
}

/**
 * The message becomes an item of its own, with no predecessor, even when it belongs to the thread
 * of a task or request. A mailbox has no such parent, which is why the checks of parent,
 * reservation and room are skipped for it.
 */
export function appendMessage(input: AppendMessage): Decide<Message> {
  const { sink } = input
  const message = decoded(decoders.message, input.message)
  const sentBy = decoded(decoders.actorRef, input.sentBy)
  const destination = decoded(messageAppendDestination, input.destination)
  return (db, { installationId, role }) => {
    if (destination.kind === 'mailbox') {
      if (role !== 'command-center') {
        throw authorityError('authority-mismatch', 'actor mailbox messages are Ruvoded Center-homed')
      }
    } else {
      // The parent is named twice, in the destination and in the message itself; a fact in which
      // they differ would put the message in two threads.
      if (destination.itemId !== message.taskId) {
        const fault = 'task/request message destination must equal Message.taskId'
        throw authorityError('target-mismatch', fault)
      }
      guard.requireThreadParent(db, sink, destination, installationId)
      // Reservations are asked about for tasks only; a request thread passes without this check.
      if (destination.kind === 'task') guard.assertNotReserved(db, sink, destination.itemId)
    }
    guard.assertMessageIdentityAvailable(db, sink, message.messageId)
    if (destination.kind !== 'mailbox') guard.assertRoomForMessage(db, sink, destination, message)
    return {
      item: makeItemRef('message', message.messageId, sink),
      predecessor: null,
      body: { operation: 'message.append', message, sentBy, destination },
      value: message,
    }
  }
}

export interface PublishArtifact extends AtSink {
  readonly artifact: Artifact
  readonly publishedBy: ActorRef
}

export function publishArtifact({ sink, artifact: given, publishedBy }: PublishArtifact): Decide<Artifact> {
  const artifact = decoded(decoders.artifact, given)
  return (db, { installationId }) => {
    guard.assertArtifactTaskReference(db, sink, artifact, installationId)
    guard.assertNewArtifact(db, sink, artifact.artifactId)
    return {
      item: makeItemRef('artifact', artifact.artifactId, sink),
      predecessor: null,
      body: { operation: 'artifact.publish', artifact, publishedBy },
      value: artifact,
    }
  }
}

export interface AcceptDelivery extends AtSink {
  readonly receipt: DeliveryReceipt
}

export function acceptDelivery({ sink, receipt }: AcceptDelivery): Decide<DeliveryReceipt> {
  return (db) => {
    // The fact is filed under the given sink while its body keeps the receipt, so both must name
    // the same one.
    if (!sameSink(receipt.deliveredItem.sink, sink)) {
      const fault = 'delivery receipt sink differs from the accepted item sink'
      throw authorityError('target-mismatch', fault)
    }
    guard.assertNewDelivery(db, sink, receipt.deliveryId)
    return {
      item: makeItemRef('delivery', receipt.deliveryId, sink),
      predecessor: null,
      body: { operation: 'delivery.accepted', receipt },
      value: receipt,
    }
  }
}

/**
 * A missing item and one with another home fail with different codes, missing-entity and
 * authority-mismatch. Callers rely on the home check having passed before they judge the state.
 */
function ownedItem(
  db: StateReader,
  { installationId }: LocalWorkAuthority,
  lane: Lane,
  sink: SinkRef,
  itemId: string,
  what: string = lane,
): LoadedTask {
  const item = loadTask(db, lane, sink, itemId)
  if (item === undefined) {
    throw authorityError('missing-entity', `${lane} ${guard.quoted(itemId)} does not exist`)
  }
  if (item.row.entity_home !== installationId) {
    throw authorityError('authority-mismatch', `local installation does not own this ${what}`)
  }
  return item
}

/**
 * The predecessor comes from the row that the decision was checked against, so the new fact
 * follows exactly that version. Pass the loaded item on as it is instead of building the identity
 * from the new value.
 */
const changed = (
  { row }: LoadedTask,
  sink: SinkRef,
  lane: Lane,
  body: LocalFact['body'],
  value: Task,
): Decision<Task> => ({
  item: makeItemRef(lane, value.id, sink),
  predecessor: currentIdentity(row),
  body,
  value,
})
