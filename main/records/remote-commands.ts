/*
 * Turns a change that another installation must decide into a logged command.
 * reserveRemoteTaskClaim offers a submitted task, enqueueRemoteCommand asks for other changes, and
 * cancelAgain repeats a refused cancel about the newer state of the task. They check their
 * conditions against the stored state first and then call send, which makes the command, logs it
 * and enters it as pending. Where a condition fails, the first two throw an authority error, while
 * cancelAgain simply returns.
 */
import { makeItemRef, sameSink } from '../../shared/work/refs.ts'
import { decoded } from '../../shared/work/strict-decoder.ts'
import { isTerminalTaskState } from '../../shared/work/task-states.ts'
import type { ActorRef, InstallationId, SinkRef, WorkItemRef } from '../../shared/work/types.ts'
import type { StateReader, StateWriter } from '../state/index.ts'
import { authorityError } from './failures.ts'
import { assertActorAvailable, assertNotReserved, quoted } from './guards.ts'
import { canonicalLocalWorkAuthority } from './local-facts.ts'
import { isLost } from './lost-records.ts'
import { changesExistingItem, workAction } from './record-bodies.ts'
import type { WorkAction } from './record-bodies.ts'
import { sameId } from './record-ids.ts'
import type { WorkRecordId } from './record-ids.ts'
import { insertPending, insertRecord, loadRecord } from './record-log.ts'
import { makeCommand } from './records.ts'
import type { WorkCommand, WorkDisposition } from './records.ts'
import { currentIdentity, loadTask, selectTaskIdentity } from './work-snapshots.ts'

interface Times {
  /**
   * Goes into the record but not into its hash; receivedAt is passed only to the two inserts.
   */
  readonly originAt: string
  readonly receivedAt: string
}

export interface ReserveRemoteTaskClaim {
  readonly sink: SinkRef
  readonly taskId: string
  readonly actor: ActorRef
  /** The home of the claiming seat, and of the task from then on. */
  readonly targetInstallationId: InstallationId
}

/** Offers a task of this installation to a seat of another one. Until the answer comes both are taken. */
export function reserveRemoteTaskClaim(
  db: StateWriter,
  { sink, taskId, actor, targetInstallationId: targetHome }: ReserveRemoteTaskClaim,
  times: Times,
): WorkCommand {
  const { installationId } = canonicalLocalWorkAuthority(db)
  // The rules for commands refuse equal homes too, but here the caller gets the reason
  // target-mismatch.
  if (targetHome === installationId) {
    const message = 'remote task claim target must differ from the local installation'
    throw authorityError('target-mismatch', message)
  }
  const found = loadTask(db, 'task', sink, taskId)
  if (found === undefined) throw authorityError('missing-entity', `task ${quoted(taskId)} does not exist`)
  // A stored task may belong to another home. Only its owner can offer it, and only while it is
  // still submitted.
  if (found.row.entity_home !== installationId || found.task.state !== 'submitted') {
    const message = 'only a locally owned submitted task may be claimed remotely'
    throw authorityError('authority-mismatch', message)
  }
  // Both checks come before send, so a refused offer uses up no sequence number and logs no
  // command.
  assertNotReserved(db, sink, taskId)
  assertActorAvailable(db, actor.seatId)

  // The id of the source fact and the task itself come from one load, so the command describes a
  // single state.
  const action: WorkAction = {
    operation: 'task.claim',
    sourceQueueHome: installationId,
    sourcePredecessor: currentIdentity(found.row),
    sourceTask: found.task,
    sink,
    actor,
    targetHome,
  }
  return send(db, installationId, targetHome, makeItemRef('task', taskId, sink), null, action, times)
}

export interface EnqueueRemoteCommand {
  readonly sink: SinkRef
  readonly targetInstallationId: InstallationId
  readonly item: WorkItemRef
  readonly action: WorkAction
}

/** Asks the owner of an item for any other change. */
export function enqueueRemoteCommand(
  db: StateWriter,
  { sink, targetInstallationId, item, action: given }: EnqueueRemoteCommand,
  times: Times,
): WorkCommand {
  const { installationId } = canonicalLocalWorkAuthority(db)
  if (targetInstallationId === installationId) {
    const message = 'remote command target must differ from the local installation'
    throw authorityError('target-mismatch', message)
  }
  if (!sameSink(item.sink, sink)) {
    throw authorityError('target-mismatch', 'command item sink differs from the repository route')
  }
  // Decodes the action before its operation is read, so a malformed one throws here.
  const action = decoded(workAction, given)
  // Claims need the checks on reservation and seat that this path does not make.
  if (action.operation === 'task.claim') {
    throw authorityError('target-mismatch', 'task.claim must use reserveRemoteTaskClaim')
  }
  const predecessor = predecessorForAction(db, item, action)
  // The entityHome of the current fact is the owner of the item, and only the owner can decide. A
  // create has no predecessor, so there is no owner to compare.
  if (predecessor !== null && predecessor.route.entityHome !== targetInstallationId) {
    throw authorityError('authority-mismatch', 'remote command target does not own the current item fact')
  }
  return send(db, installationId, targetInstallationId, item, predecessor, action, times)
}

/**
 * An agent may change its task while the line is down over which the operator cancels it. That is no reason to go on with
 * it: the machine is asked again, about the task as it is now.
 */
export function cancelAgain(
  db: StateWriter,
  local: InstallationId,
  { item, body }: WorkDisposition,
  now: string,
): void {
  // Only a conflict over the predecessor leads to another try; for other reasons the refusal
  // stands. A lost command is passed over before loadRecord would read it.
  if (body.status === 'applied' || body.reason !== 'causal-conflict' || isLost(db, body.command)) return
  const { id, predecessor, body: action } = loadRecord(db, body.command) as WorkCommand
  if (action.operation !== 'task.transition' || action.state !== 'canceled') return
  const row = selectTaskIdentity(db, 'task', item.sink, item.itemId)
  const owner = id.route.entityHome
  // A missing row yields undefined, which differs from the owner, so one test covers both an
  // unknown task and one that has moved. A finished task needs no cancel.
  if (row?.entity_home !== owner || isTerminalTaskState(row.state)) return
  const current = currentIdentity(row)
  // If the refused cancel named fact 3 and the row now stands at fact 5, a new cancel goes out
  // that names 5. If the row is still at 3, asking again would repeat the question that was just
  // refused.
  if (sameId(current, predecessor)) return
  send(db, local, owner, item, current, action, { originAt: now, receivedAt: now })
}

/** The current fact of the item that a command wants to change. */
function predecessorForAction(
  db: StateReader,
  { itemId, sink }: WorkItemRef,
  { operation }: WorkAction,
): WorkRecordId | null {
  // The rules for commands demand null for a create and refuse any predecessor there.
  if (!changesExistingItem(operation)) return null
  const lane = operation === 'request.resolve' ? 'request' : 'task'
  const row = selectTaskIdentity(db, lane, sink, itemId)
  if (row === undefined) throw authorityError('missing-entity', `${lane} ${quoted(itemId)} does not exist`)
  return currentIdentity(row)
}

function send(
  db: StateWriter,
  local: InstallationId,
  target: InstallationId,
  item: WorkItemRef,
  predecessor: WorkRecordId | null,
  action: WorkAction,
  { originAt, receivedAt }: Times,
): WorkCommand {
  // Comes first because it checks the format: a command that breaks a rule throws before either
  // insert.
  const command = makeCommand(db, local, target, item, predecessor, action, originAt)
  insertRecord(db, command, receivedAt)
  insertPending(db, command, receivedAt)
  return command
}
