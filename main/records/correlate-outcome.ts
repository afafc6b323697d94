/*
 * Ties answers back to the commands they belong to. For a peer's fact it looks up the command that
 * the fact names and compares what was done with what was asked. For a disposition it checks the
 * named command and fact against the stored records, and then marks the pending row as resolved,
 * which is the only write here. A mismatch throws a causal-conflict; on the command center a
 * second, different disposition throws an identity-conflict.
 */
import { sameActor, sameItem } from '../../shared/work/refs.ts'
import type { InstallationId, Message, Task } from '../../shared/work/types.ts'
import type { StateReader, StateWriter } from '../state/index.ts'
import { sameJson } from './canonical-json.ts'
import { findAnsweringFact } from './command-answers.ts'
import { authorityError } from './failures.ts'
import { startedBy } from './item-changes.ts'
import type { LocalWorkAuthority } from './local-facts.ts'
import { isLost } from './lost-records.ts'
import type { WorkAction, WorkResult } from './record-bodies.ts'
import { sameId } from './record-ids.ts'
import type { WorkRecordId } from './record-ids.ts'
import { idFromRow, keyOf, loadRecord } from './record-log.ts'
import type { WorkCommand, WorkDisposition, WorkFact, WorkRecord } from './records.ts'

/** The command of this installation that the fact of a peer answers. */
export function exactPendingCommandForFact(
  db: StateReader,
  { installationId, role }: LocalWorkAuthority,
  senderInstallationId: InstallationId,
  { basis, operation, item }: WorkFact,
): WorkCommand | undefined {
  if (basis.kind !== 'command') return undefined
  const command = loadRecord(db, basis.command)
  // The command must have been issued here and addressed to the very sender of the fact, so one
  // peer cannot answer for another. The hash rules out a command of the same id with other
  // content.
  const isOurs =
    command?.recordType === 'command' &&
    command.contentSha256 === basis.commandSha256 &&
    command.id.route.eventHome === installationId &&
    command.id.route.entityHome === senderInstallationId &&
    command.operation === operation &&
    sameItem(command.item, item)
  if (!isOurs) return undefined
  // A Ruvoded Center that was restored from a backup has forgotten that it had answered.
  if (role === 'remote') return command
  // Open means that the row exists, has no resolution and no stored fact answers it yet. The
  // caller therefore has to ask before it stores the fact, or the fact itself would close the
  // command.
  const pending = pendingCommand(db, command.id)
  const isOpen = pending !== undefined && pending['resolution_status'] === null
  return isOpen && findAnsweringFact(db, command) === undefined ? command : undefined
}

/** The fact has to be exactly what this installation asked for. */
export function assertCorrelatedCommandFact(command: WorkCommand, fact: WorkFact): void {
  if (!sameId(command.predecessor, fact.predecessor)) {
    refuse('command fact predecessor differs from the exact pending command')
  }
  const fault = deviation(command.body, fact.body)
  if (fault !== undefined) refuse(fault)
}

/** What the owner did other than it was told. */
function deviation(action: WorkAction, result: WorkResult): string | undefined {
  // The cases answer undefined when all fits, otherwise the text for the refusal.
  const differs = (what: string) => `${what} fact differs from the exact pending command`
  switch (action.operation) {
    case 'task.create':
      return result.operation === action.operation && sameJson(result.task, action.task)
        ? undefined
        : differs('task creation')
    case 'task.describe':
      // Only the first message counts: a history of [a, b] fits the message a, whatever b is.
      // Comparing lists makes an empty history a deviation and not a crash.
      return result.operation === action.operation &&
        sameJson(result.task.history.slice(0, 1), [action.message])
        ? undefined
        : differs('task description')
    case 'task.transition':
      if (result.operation !== action.operation || result.task.state !== action.state) {
        return differs('task transition')
      }
      // A command without a message leaves the history unchecked; only the state has to fit.
      return action.message === undefined || endsWith(result.task, action.message)
        ? undefined
        : 'task transition fact omits the exact commanded message'
    case 'task.claim':
      // The expected task is worked out anew from the command, so any other change that the owner
      // made to it shows as a difference.
      return result.operation === action.operation &&
        result.previousHome === action.sourceQueueHome &&
        sameActor(result.claimedBy, action.actor) &&
        sameJson(result.task, startedBy(action.sourceTask, action.actor))
        ? undefined
        : differs('task claim')
    case 'request.create':
      return result.operation === action.operation && sameJson(result.request, action.request)
        ? undefined
        : differs('request creation')
    case 'request.resolve':
      return result.operation === action.operation &&
        result.request.state === action.disposition &&
        result.request.response === action.response &&
        (action.message === undefined || endsWith(result.request, action.message))
        ? undefined
        : differs('request resolution')
    case 'message.append':
      return sameJson(result, action) ? undefined : differs('message append')
    case 'artifact.publish':
      return sameJson(result, action) ? undefined : differs('artifact')
    case 'delivery.accepted':
      return sameJson(result, action) ? undefined : differs('delivery')
  }
}

/**
 * The message has to be the last one: [m, n] does not end with m, and an empty history ends with
 * nothing.
 */
const endsWith = ({ history }: Task, message: Message): boolean => sameJson(history.slice(-1), [message])

/** An answer has to fit the command that it names, and the fact that came before it. */
export function validateDisposition(db: StateReader, disposition: WorkDisposition): void {
  const { operation, item, body } = disposition
  if (isLost(db, body.command)) return
  // Takes undefined as well, so a record that is not found is refused like one that differs.
  const fits = (record: WorkRecord | undefined, sha256: string) =>
    record !== undefined &&
    record.contentSha256 === sha256 &&
    record.operation === operation &&
    sameItem(record.item, item)

  const command = loadRecord(db, body.command)
  if (command?.recordType !== 'command' || !fits(command, body.commandSha256)) {
    refuse('disposition command reference is not coherent')
  }
  // A rejection is done here, before body.fact is read; the checks below concern the fact of an
  // applied command.
  if (body.status === 'rejected') return
  const fact = loadRecord(db, body.fact)
  // The reference has to hold both ways: the disposition names the fact, and the fact names the
  // same command by id and hash.
  const isOfCommand =
    fact?.recordType === 'fact' &&
    fits(fact, body.factSha256) &&
    fact.basis.kind === 'command' &&
    sameId(fact.basis.command, body.command) &&
    fact.basis.commandSha256 === body.commandSha256
  if (!isOfCommand) refuse('applied disposition fact does not carry the exact command basis')
  if (operation === 'message.append' && !sameJson(fact.body, command.body)) {
    refuse('message append fact changed the command payload, destination, or sender')
  }
}

/** Closes the command that the stored disposition answers. */
export function resolvePending(
  db: StateWriter,
  { role }: LocalWorkAuthority,
  { id, body }: WorkDisposition,
  resolvedAt: string,
): void {
  // The same exception as in validateDisposition; otherwise a lost command without a pending row
  // would be refused below.
  if (isLost(db, body.command)) return
  const pending = pendingCommand(db, body.command)
  if (pending === undefined) refuse('disposition references no local pending command')
  // Only the first disposition is written. The same one again changes nothing, not even
  // resolved_at. A different one throws on the command center and elsewhere leaves the first in
  // place.
  if (pending['resolution_status'] === null) {
    // Eight values in the order of the placeholders: status, three for the disposition, the time,
    // three for the command.
    db.run(RESOLVE_PENDING, [body.status, ...keyOf(id), resolvedAt, ...keyOf(body.command)])
  } else if (role === 'command-center' && !sameId(idFromRow('resolution_', pending), id)) {
    throw authorityError('identity-conflict', 'pending command already has a different disposition')
  }
}

/**
 * The return type never tells the compiler that nothing goes on after a call, so command, fact and
 * pending count as present from there on.
 */
function refuse(message: string): never {
  throw authorityError('causal-conflict', message)
}

const pendingCommand = (db: StateReader, id: WorkRecordId) => db.get(SELECT_PENDING, keyOf(id))

/**
 * The prefix of the last three columns is the one that resolvePending gives to idFromRow.
 */
const SELECT_PENDING = `SELECT resolution_status, resolution_event_home, resolution_entity_home, resolution_seq
  FROM work_pending_commands WHERE event_home = ? AND entity_home = ? AND seq = ?`
const RESOLVE_PENDING = `UPDATE work_pending_commands SET
    resolution_status = ?, resolution_event_home = ?, resolution_entity_home = ?, resolution_seq = ?, resolved_at = ?
  WHERE event_home = ? AND entity_home = ? AND seq = ?`
