/*
 * Turns a command from another installation into a fact and a disposition, or into a refusal. The
 * new state of the item is worked out from the stored one without writing, and only then are the
 * fact, the item and the disposition stored. Rules that do not hold are thrown as authority errors
 * with a reason, and the rejecting function records such a reason as the answer. A command that
 * was answered before can be looked up here, so that its first answer is given again.
 */
import { sameSink } from '../../shared/work/refs.ts'
import { canTransitionTaskState, isTerminalTaskState } from '../../shared/work/task-states.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import type { StateReader, StateWriter } from '../state/index.ts'
import { findDisposition } from './command-answers.ts'
import { authorityError } from './failures.ts'
import * as guard from './guards.ts'
import { inState, resolvedWith, startedBy, withBrief } from './item-changes.ts'
import { canonicalLocalWorkAuthority } from './local-facts.ts'
import { materializeFact } from './materialize-fact.ts'
import type { WorkResult } from './record-bodies.ts'
import { insertRecord, loadRecord } from './record-log.ts'
import { makeDisposition, makeFact, RECORD_TOO_LARGE } from './records.ts'
import type { WorkCommand, WorkDisposition, WorkFact, WorkRecord, WorkRejectionReason } from './records.ts'
import { loadTask, selectTaskIdentity } from './work-snapshots.ts'
import type { Lane, LoadedTask } from './work-snapshots.ts'

/** Does what a peer asks for. A refusal leaves nothing behind. */
export function applyCommand(
  db: StateWriter,
  localInstallationId: InstallationId,
  command: WorkCommand,
  observedAt: string,
): readonly [WorkFact, WorkDisposition] {
  // Every check on the command runs in here, before the fact is logged or the item touched.
  const fact = factForCommand(db, localInstallationId, command, observedAt)
  insertRecord(db, fact, observedAt)
  materializeFact(db, fact, observedAt)
  // Comes after the fact because the disposition refers to it, and a later repeat of the command
  // finds the fact through that reference.
  const disposition = makeDisposition(db, localInstallationId, command, { fact }, observedAt)
  insertRecord(db, disposition, observedAt)
  return [fact, disposition]
}

/**
 * A command may fit into a record while the item that it changes no longer does. That is an answer too: a failure would
 * make the sender repeat the command for ever.
 */
function factForCommand(
  db: StateWriter,
  local: InstallationId,
  command: WorkCommand,
  originAt: string,
): WorkFact {
  const { id, item, operation, predecessor, contentSha256 } = command
  // Ties the fact to this exact command by id and content hash, so the sender can match it with
  // what it asked for.
  const basis = { kind: 'command', command: id, commandSha256: contentSha256 } as const
  try {
    const result = resultForCommand(db, command)
    return makeFact(db, local, item, operation, predecessor, basis, result, originAt)
  } catch (error) {
    // The error is recognised by its text, so the code that throws it has to use this same
    // constant. Other errors pass through unchanged.
    const isTooLarge = error instanceof Error && error.message === RECORD_TOO_LARGE
    throw isTooLarge ? authorityError('invalid-transition', RECORD_TOO_LARGE) : error
  }
}

/**
 * Logs the refusal alone: there is no fact, and the item stays as it was.
 */
export function rejectCommand(
  db: StateWriter,
  localInstallationId: InstallationId,
  command: WorkCommand,
  reason: WorkRejectionReason,
  message: string,
  observedAt: string,
): WorkDisposition {
  const disposition = makeDisposition(db, localInstallationId, command, { reason, message }, observedAt)
  insertRecord(db, disposition, observedAt)
  return disposition
}

/** What the command makes of its item as it stands. Writes nothing. */
export function resultForCommand(db: StateReader, command: WorkCommand): WorkResult {
  const { id, item, body: action } = command
  const { sink } = item
  const { eventHome, entityHome } = id.route
  switch (action.operation) {
    case 'task.create':
      guard.assertNewTask(db, 'task', sink, item.itemId)
      guard.assertRoomForChanges(action.task)
      return action
    case 'task.describe': {
      // The predecessor is checked before the state, so a command based on an old fact is a causal
      // conflict even if the task has ended meanwhile.
      const { task } = currentItem(db, 'task', command)
      if (isTerminalTaskState(task.state)) {
        const fault = `cannot describe terminal task ${guard.quoted(task.id)}`
        throw authorityError('invalid-transition', fault)
      }
      // Room is measured on the task with its new brief, since that is what would be stored.
      const described = withBrief(task, action.message)
      guard.assertRoomForChanges(described)
      return { operation: action.operation, task: described }
    }
    case 'task.transition': {
      const { task } = currentItem(db, 'task', command)
      // A submitted task cannot be moved to working this way; a claim does that, and names the
      // actor as well.
      if (!canTransitionTaskState(task.state, action.state)) {
        const fault = `cannot transition task ${guard.quoted(task.id)} from ${task.state} to ${action.state}`
        throw authorityError('invalid-transition', fault)
      }
      const moved = inState(task, action.state, action.message)
      // Only a message makes the check necessary. Without one, a task that has little room left
      // can still change its state.
      if (action.message !== undefined) guard.assertRoomForChanges(moved, action.message)
      return { operation: action.operation, task: moved }
    }
    case 'task.claim': {
      const { sourceQueueHome, targetHome, sourceTask, actor } = action
      // On the route center/remote the claim must name "remote" as target and "center" as source
      // queue. The last test shuts out a claim within one installation.
      if (targetHome !== entityHome || sourceQueueHome !== eventHome || targetHome === sourceQueueHome) {
        throw authorityError('target-mismatch', 'task claim command homes are incoherent')
      }
      // The claim brings its own copy of the task, which must not land on one that is already
      // here.
      if (selectTaskIdentity(db, 'task', sink, sourceTask.id) !== undefined) {
        const fault = `task ${guard.quoted(sourceTask.id)} already exists at target`
        throw authorityError('identity-conflict', fault)
      }
      guard.assertActorAvailable(db, actor.seatId)
      // Built from the task in the command, as this installation has no row for it yet. The
      // previous home records where it came from.
      return {
        operation: action.operation,
        task: startedBy(sourceTask, actor),
        claimedBy: actor,
        previousHome: sourceQueueHome,
      }
    }
    case 'request.create':
      guard.assertNewTask(db, 'request', sink, item.itemId)
      return { operation: action.operation, request: action.request }
    case 'request.resolve': {
      const { task: request } = currentItem(db, 'request', command)
      const { disposition, response, message } = action
      // The disposition is also the state to reach, so a request that is already completed cannot
      // be completed again.
      if (!canTransitionTaskState(request.state, disposition)) {
        const fault = `cannot resolve request ${guard.quoted(request.id)} from ${request.state}`
        throw authorityError('invalid-transition', fault)
      }
      return {
        operation: action.operation,
        request: resolvedWith(request, disposition, response, message),
      }
    }
    case 'message.append': {
      const { message, destination } = action
      if (destination.kind === 'mailbox') {
        if (canonicalLocalWorkAuthority(db).role !== 'command-center') {
          throw authorityError('authority-mismatch', 'actor mailbox messages are Ruvoded Center-homed')
        }
      } else {
        guard.requireThreadParent(db, sink, destination, entityHome)
        // A pending claim was made with a snapshot of the task, and a message added now would make
        // the two differ.
        if (destination.kind === 'task') guard.assertNotReserved(db, sink, destination.itemId)
      }
      guard.assertMessageIdentityAvailable(db, sink, message.messageId)
      // Messages in a mailbox have no parent item whose record could outgrow its limit.
      if (destination.kind !== 'mailbox') guard.assertRoomForMessage(db, sink, destination, message)
      return action
    }
    case 'artifact.publish':
      guard.assertArtifactTaskReference(db, sink, action.artifact, entityHome)
      guard.assertNewArtifact(db, sink, action.artifact.artifactId)
      return action
    case 'delivery.accepted':
      // The command files the receipt under its own sink, so a delivered item from another sink
      // would be recorded in the wrong place.
      if (!sameSink(action.receipt.deliveredItem.sink, sink)) {
        const fault = 'delivery receipt sink differs from the accepted item sink'
        throw authorityError('target-mismatch', fault)
      }
      guard.assertNewDelivery(db, sink, action.receipt.deliveryId)
      return action
  }
}

/** The item to change, as the sender of the command knew it. */
function currentItem(db: StateReader, lane: Lane, { item, predecessor }: WorkCommand): LoadedTask {
  // Nothing may be found. The guard then throws for the absent row, which is what allows the
  // assertion on return.
  const current = loadTask(db, lane, item.sink, item.itemId)
  guard.assertCurrentPredecessor(current?.row, predecessor, `${lane} ${guard.quoted(item.itemId)}`)
  return current!
}

/** A command that arrives again gets the answer that it got, and changes nothing. */
export function priorCommandOutcome(db: StateReader, command: WorkCommand): readonly WorkRecord[] {
  const answer = findDisposition(db, command)
  // An empty list means that the command has not been answered yet.
  if (answer === undefined) return []
  const disposition = loadRecord(db, answer) as WorkDisposition
  if (disposition.body.status === 'rejected') return [disposition]
  // Fact first, then disposition, the same order in which they were first returned.
  return [loadRecord(db, disposition.body.fact)!, disposition]
}
