/*
 * Checks a fact that another installation reports against the items held here, and throws an
 * authority error at the first thing that does not fit. The pending local command that the fact
 * answers is looked up first, then the operation of the fact selects the checks. For a change to
 * an existing item, the current copy is loaded, the one permitted next version is built from it,
 * and the reported version has to equal that as JSON. Nothing is returned or written, so a caller
 * learns of acceptance only by the lack of an error.
 */
import { sameSink } from '../../shared/work/refs.ts'
import { canTransitionTaskState } from '../../shared/work/task-states.ts'
import type { InstallationId, Message } from '../../shared/work/types.ts'
import type { StateReader } from '../state/index.ts'
import { sameJson } from './canonical-json.ts'
import { assertCorrelatedCommandFact, exactPendingCommandForFact } from './correlate-outcome.ts'
import { authorityError } from './failures.ts'
import type { WorkAuthorityReason } from './failures.ts'
import * as guard from './guards.ts'
import { inState, startedBy, withBrief } from './item-changes.ts'
import type { LocalWorkAuthority } from './local-facts.ts'
import { isLost } from './lost-records.ts'
import type { WorkAction, WorkResult } from './record-bodies.ts'
import { sameId } from './record-ids.ts'
import type { WorkFact } from './records.ts'
import { currentIdentity, loadTask } from './work-snapshots.ts'
import type { Lane, LoadedTask } from './work-snapshots.ts'

/**
 * A peer tells what it did with its own items. That has to be the next step of the copies held here, or the whole
 * report is refused. The peer repeats it for ever then, so whatever can honestly happen there has to pass.
 */
export function validateIncomingFact(
  db: StateReader,
  local: LocalWorkAuthority,
  sender: InstallationId,
  fact: WorkFact,
): void {
  // Looked up before the switch, so a fact that names a command with no exact match here is
  // refused whatever its operation. It is undefined when the fact answers no command, or when the
  // command is among the lost ones.
  const command = answeredCommand(db, local, sender, fact)
  const { item, body } = fact
  const { sink, itemId } = item
  switch (body.operation) {
    case 'task.create':
      return guard.assertNewTask(db, 'task', sink, itemId)
    case 'task.describe': {
      const { task } = itemOfSender(db, 'task', sender, fact)
      // Only the first entry of the reported history is taken over as the brief; the rest of the
      // expected task comes from the copy held here. An empty history has no brief and is refused.
      const [brief] = body.task.history
      const isBriefOnly = brief !== undefined && sameJson(body.task, withBrief(task, brief))
      return accept(isBriefOnly, 'task.describe fact changed state outside the brief')
    }
    case 'task.transition': {
      const { task } = itemOfSender(db, 'task', sender, fact)
      const { state, history } = body.task
      // The first entry beyond those already held: with three messages here it is `history[3]`,
      // and undefined if the step added none. Only this one entry goes into the expected task, so
      // a report that adds two messages at once does not compare equal.
      const note = history[task.history.length]
      const isStep =
        canTransitionTaskState(task.state, state) && sameJson(body.task, inState(task, state, note))
      accept(isStep, 'task.transition fact is not one legal state transition')
      return assertCommandedNote(command, note, 'task transition')
    }
    // The previous home tells two cases apart: the sender started a task it owned already, or
    // ownership moves to the sender. Only the second needs the command, because what was offered
    // is written there.
    case 'task.claim':
      return body.previousHome === sender
        ? validateClaim(db, sender, fact, body)
        : validateAdoption(db, local, sender, fact, body, command)
    case 'request.create':
      return guard.assertNewTask(db, 'request', sink, itemId)
    case 'request.resolve': {
      const { task: request } = itemOfSender(db, 'request', sender, fact)
      const { state, response, history } = body.request
      const reply = history[request.history.length]
      // The response is copied from the report into the expected request, so the comparison leaves
      // its wording open but holds state, history and the other fields to the local copy. It must
      // be present, even if it is an empty string.
      const isStep =
        canTransitionTaskState(request.state, state) &&
        response !== undefined &&
        sameJson(body.request, { ...inState(request, state, reply), response })
      accept(isStep, 'request.resolve fact is not one legal retained-claimant resolution')
      return assertCommandedNote(command, reply, 'request resolution')
    }
    case 'message.append':
      // In the remote role a message is taken only as the answer to a pending command. A command
      // that was lost counts as none here, so such a message is refused too.
      if (local.role === 'remote') {
        const fault = 'Ruvoded Center message fact has no exact local pending command'
        return accept(command !== undefined, fault, 'causal-conflict')
      }
      if (body.destination.kind === 'mailbox') {
        throw authorityError('authority-mismatch', 'mailbox facts cannot originate from a Remote')
      }
      // Reached only in the other role and for a message in the thread of an item, since mailbox
      // destinations have been refused above.
      guard.requireThreadParent(db, sink, body.destination, sender)
      return guard.assertMessageIdentityAvailable(db, sink, itemId)
    case 'artifact.publish':
      return guard.assertArtifactTaskReference(db, sink, body.artifact, sender)
    case 'delivery.accepted': {
      const fault = 'delivery fact sink differs from its delivered item'
      // The sink stands in the fact twice, in its item and inside the receipt. Both have to agree
      // before the delivery is looked up under the sink of the item.
      accept(sameSink(body.receipt.deliveredItem.sink, sink), fault, 'target-mismatch')
      return guard.assertNewDelivery(db, sink, itemId)
    }
  }
}

type ClaimResult = Extract<WorkResult, { operation: 'task.claim' }>

/** The peer started a task of its own queue. */
function validateClaim(db: StateReader, sender: InstallationId, fact: WorkFact, claim: ClaimResult): void {
  const { task } = itemOfSender(db, 'task', sender, fact)
  // The expected task is built from the local copy and the claiming actor, so a claim that also
  // alters another field is refused.
  const isStart = task.state === 'submitted' && sameJson(claim.task, startedBy(task, claim.claimedBy))
  accept(isStart, 'same-home task claim must atomically start one submitted task')
  // An open claim of this installation for the seat is no obstacle: the peer knew the seat, and will turn the claim down.
  guard.assertNoActiveTask(db, claim.claimedBy.seatId, task.id)
}

/** The peer took over a task that this installation had offered to it. */
function validateAdoption(
  db: StateReader,
  { installationId }: LocalWorkAuthority,
  sender: InstallationId,
  { item, predecessor, basis }: WorkFact,
  { task, claimedBy, previousHome }: ClaimResult,
  action: WorkAction | undefined,
): void {
  // A predecessor would mean that the sender builds on an earlier fact about the item, which does
  // not fit a first adoption. A previous home that is neither the sender nor this installation is
  // refused here as well.
  const isOurs = previousHome === installationId && predecessor === null
  accept(isOurs, 'first task adoption does not originate from this installation', 'authority-mismatch')
  // Without the command there is no source task or source identity to compare with, so the
  // adoption passes on the checks above alone. This has to come before the next test, which sees
  // an undefined action for a lost command and would refuse it.
  if (basis.kind === 'command' && isLost(db, basis.command)) return
  if (action?.operation !== 'task.claim') {
    throw authorityError('causal-conflict', 'first task adoption has no matching pending claim')
  }
  const current = loadTask(db, 'task', item.sink, item.itemId)
  // The offer must still stand: the item is homed here and has the same identity and content as
  // when it was reserved. The answer must come from the installation and seat it was made to, and
  // the reported task must be exactly the reserved one started by that actor.
  const isAsOffered =
    current !== undefined &&
    current.row.entity_home === installationId &&
    sameId(currentIdentity(current.row), action.sourcePredecessor) &&
    sameJson(current.task, action.sourceTask) &&
    action.actor.seatId === claimedBy.seatId &&
    action.targetHome === sender &&
    sameJson(task, startedBy(action.sourceTask, action.actor))
  accept(isAsOffered, 'first task adoption does not match its reserved source snapshot', 'causal-conflict')
}

/** What this installation had asked for, when the fact is an answer. */
function answeredCommand(
  db: StateReader,
  local: LocalWorkAuthority,
  sender: InstallationId,
  fact: WorkFact,
): WorkAction | undefined {
  if (fact.basis.kind !== 'command' || isLost(db, fact.basis.command)) return undefined
  const command = exactPendingCommandForFact(db, local, sender, fact)
  // Unlike the two cases above, this is an error: the fact names a command that is not lost, yet
  // no pending one matches it.
  if (command === undefined) {
    throw authorityError('causal-conflict', 'fact does not name its exact unresolved local command')
  }
  assertCorrelatedCommandFact(command, fact)
  return command.body
}

function itemOfSender(
  db: StateReader,
  lane: Lane,
  sender: InstallationId,
  { item, predecessor }: WorkFact,
): LoadedTask {
  const current = loadTask(db, lane, item.sink, item.itemId)
  // Has to run before `current!` is read: if the item is not held here, `current` is undefined,
  // and the next line would end in a bare TypeError instead of an authority error.
  guard.assertCurrentPredecessor(current?.row, predecessor, `${lane} ${guard.quoted(item.itemId)}`)
  const isOwner = current!.row.entity_home === sender
  accept(isOwner, `${lane} fact sender does not own the material ${lane}`, 'authority-mismatch')
  return current!
}

/** That a commanded note came back as it was is known by now, but not that there is none without a command for it. */
function assertCommandedNote(action: WorkAction | undefined, note: Message | undefined, what: string): void {
  if (action === undefined) return
  // Some actions have no message field at all, hence the `in` test before it is read. A command
  // without a message and a fact with a note give `false === true`, which is refused, and so is
  // the reverse.
  const isCommanded = 'message' in action && action.message !== undefined
  const fault = `${what} fact history differs from the exact pending command`
  accept(isCommanded === (note !== undefined), fault, 'causal-conflict')
}

/**
 * Turns a failed condition into the thrown error. The default reason suits the comparisons of
 * states; calls about ownership, sinks or commands pass their own.
 */
function accept(holds: boolean, fault: string, reason: WorkAuthorityReason = 'invalid-transition'): void {
  if (!holds) throw authorityError(reason, fault)
}
