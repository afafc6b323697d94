/*
 * Takes in the records that a peer reports and works out what to send back. Records are decoded
 * and their hashes checked before a transaction is opened; inside it, one Intake object sorts them
 * by route, stores the new ones, applies or rejects commands, and gathers answers and changed
 * sinks. A throw anywhere in there undoes the whole report, so its methods refuse by throwing and
 * never clean up. Listeners hear of changed sinks only after the commit.
 */
import { Effect } from 'effect'
import { displayTimestamp } from '../../shared/work/decoders.ts'
import { sameSink } from '../../shared/work/refs.ts'
import { decoded } from '../../shared/work/strict-decoder.ts'
import type { InstallationId, SinkRef } from '../../shared/work/types.ts'
import type { StateEngineShape, StateReader, StateWriter } from '../state/index.ts'
import { resolvePending, validateDisposition } from './correlate-outcome.ts'
import {
  replicationError,
  stateCause,
  toRepositoryError,
  WorkAuthorityError,
  WorkReplicationError,
} from './failures.ts'
import type { WorkRepositoryError } from './failures.ts'
import { firstFree } from './first-free.ts'
import { isArtifactPublished } from './guards.ts'
import { canonicalLocalWorkAuthority } from './local-facts.ts'
import type { LocalWorkAuthority } from './local-facts.ts'
import {
  answeredBy,
  basisInStore,
  isLost,
  isLostCommand,
  isOfHiddenItem,
  standInForCommand,
  withoutHiddenTask,
} from './lost-records.ts'
import { materializeFact } from './materialize-fact.ts'
import { advancePeerAcknowledgements } from './peer-acknowledgements.ts'
import type { RouteCursor, WorkRoute } from './record-ids.ts'
import { eventRow, insertRecord } from './record-log.ts'
import type { EventRow } from './record-log.ts'
import { decodeWorkRecord, workRecordContentSha256 } from './records.ts'
import type { WorkCommand, WorkFact, WorkRecord, WorkRejectionReason } from './records.ts'
import { entityHomeInReport } from './report-direction.ts'
import { applyCommand, priorCommandOutcome, rejectCommand } from './resolve-command.ts'
import { cancelAgain } from './remote-commands.ts'
import { rememberIncomingSequence } from './sequences.ts'
import { validateIncomingFact } from './validate-fact.ts'

/** What a peer reported. The three judges are asked inside the transaction and may not touch the database. */
export interface IncomingReport {
  readonly senderInstallationId: InstallationId
  /** Not decoded yet. */
  readonly records: readonly unknown[]
  /** How far the peer has received the routes of this installation. */
  readonly peerAcknowledgements: readonly RouteCursor[]
  /**
   * A rejection here becomes an answer to the command, and the rest of the report still counts.
   */
  readonly authorizeCommand: (command: WorkCommand) => Admission
  /**
   * A rejection here refuses the whole report, unlike that of a command.
   */
  readonly authorizeFact: (fact: WorkFact) => Admission
  /** Whether the answer that the report needs can be sent. */
  readonly admitResponse: (
    response: Pick<AcceptedReport, 'emitted' | 'acknowledge'>,
  ) => { readonly _tag: 'admitted' } | { readonly _tag: 'rejected'; readonly message: string }
  /**
   * One time for the whole report, the current one if left out.
   */
  readonly receivedAt?: string
}

export type Admission =
  /**
   * What is only noted stays in the log, and changes no item. So does what counts "if-asked" and answers a command that
   * nobody here remembers.
   */
  | { readonly _tag: 'admitted' | 'if-asked' | 'noted' }
  | { readonly _tag: 'rejected'; readonly reason: WorkRejectionReason; readonly message: string }

type Admitted = Exclude<Admission['_tag'], 'rejected'>

export interface AcceptedReport {
  /**
   * New facts, dispositions and applied commands. A fact that is only noted counts too, so
   * accepted, idempotent and rejected together give the number of records in the report.
   */
  readonly accepted: number
  /** Records that were here before. */
  readonly idempotent: number
  /** Commands that were turned down. */
  readonly rejected: number
  /** How far the routes of the report are held here now. */
  readonly acknowledge: readonly RouteCursor[]
  /** The answers to the commands of the report. */
  readonly emitted: readonly WorkRecord[]
}

/** Takes in a report whole or not at all. */
export function acceptRecords(
  state: StateEngineShape,
  announce: (sink: SinkRef) => void,
  report: IncomingReport,
): Effect.Effect<AcceptedReport, WorkReplicationError | WorkRepositoryError> {
  const operation = 'work.acceptRecords'
  const decodeAll = Effect.try({
    try: () => ({
      records: report.records.map((record) => decodeIncoming(report.senderInstallationId, record)),
      receivedAt: decoded(displayTimestamp, report.receivedAt ?? new Date().toISOString()),
    }),
    // A refusal of the report keeps its reason. Other errors, such as a time that does not decode,
    // become repository errors.
    catch: (error) =>
      error instanceof WorkReplicationError ? error : toRepositoryError(`${operation}.decode`, error),
  })
  return Effect.gen(function* () {
    const { records, receivedAt } = yield* decodeAll
    const { changed, ...accepted } = yield* state
      .transaction(operation, (db) => new Intake(db, report, receivedAt).take(records))
      .pipe(Effect.mapError((error) => refusalOf(report.senderInstallationId, operation, error)))
    // A failed transaction ends the generator above this line, so nobody is told of a change that
    // was rolled back.
    changed.forEach(announce)
    return accepted
  })
}

function decodeIncoming(sender: InstallationId, value: unknown): WorkRecord {
  const record = decodeWorkRecord(value)
  if (!record.ok) throw replicationError(sender, 'integrity', 'report contains a malformed Work record')
  validateIncomingHash(sender, record.value)
  return record.value
}

function validateIncomingHash(sender: InstallationId, record: WorkRecord): void {
  // The hash does not cover itself or originAt, so two copies of a record that differ only in
  // originAt count as the same content.
  const { contentSha256, originAt: _, ...content } = record
  if (workRecordContentSha256(content) === contentSha256) return
  const fault = 'work record semantic content hash does not match'
  throw replicationError(sender, 'integrity', fault, record.id.seq)
}

/**
 * Finds the error that was thrown inside the transaction and puts it in terms of the report. An
 * identity conflict keeps its name, while another authority reason such as "missing-entity"
 * becomes "causal-conflict". What is neither kind of refusal is a failure of the store.
 */
function refusalOf(sender: InstallationId, operation: string, error: unknown) {
  const cause = stateCause(error)
  if (cause instanceof WorkReplicationError) return cause
  if (!(cause instanceof WorkAuthorityError)) return toRepositoryError(operation, error)
  const reason = cause.reason === 'identity-conflict' ? cause.reason : 'causal-conflict'
  return replicationError(sender, reason, cause.message)
}

/** One report inside its transaction. */
class Intake {
  readonly #db: StateWriter
  readonly #report: IncomingReport
  readonly #receivedAt: string
  readonly #local: LocalWorkAuthority

  #accepted = 0
  #idempotent = 0
  #rejected = 0
  /**
   * Filled both by new commands and by repeated ones, in the order in which they are taken.
   */
  readonly #emitted: WorkRecord[] = []
  readonly #changed: SinkRef[] = []

  constructor(db: StateWriter, report: IncomingReport, receivedAt: string) {
    this.#db = db
    this.#report = report
    this.#receivedAt = receivedAt
    this.#local = canonicalLocalWorkAuthority(db)
  }

  take(records: readonly WorkRecord[]): AcceptedReport & { readonly changed: readonly SinkRef[] } {
    // Each route counts its own sequences, so the records are split before they are sorted. An
    // empty report gives no routes, but its acknowledgements are still taken.
    const routes = Map.groupBy(records, ({ id: { route } }) => `${route.eventHome} ${route.entityHome}`)
    const acknowledge = [...routes.values()].map((onRoute) => this.#takeRoute(onRoute))
    const emitted = this.#emitted
    // Can only be asked now, when the answers and cursors are complete. A no throws away the
    // commands applied above as well.
    const response = this.#report.admitResponse({ emitted, acknowledge })
    if (response._tag === 'rejected') throw this.#refusal('response-capacity', response.message)
    const { senderInstallationId, peerAcknowledgements } = this.#report
    advancePeerAcknowledgements(
      this.#db,
      this.#local,
      senderInstallationId,
      peerAcknowledgements,
      this.#receivedAt,
    )
    return {
      accepted: this.#accepted,
      idempotent: this.#idempotent,
      rejected: this.#rejected,
      acknowledge,
      emitted,
      changed: this.#changed,
    }
  }

  /**
   * Takes the records of one route in order and moves its receive cursor. A cursor at 1 followed
   * by record 3 is refused on a route without gaps, since 2 would be lost for good once the cursor
   * had passed it.
   */
  #takeRoute(unordered: readonly WorkRecord[]): RouteCursor {
    // Sequences are decimal strings of any length: as text, "10" would come before "9". Only the
    // sign of the difference matters, so turning it into a number does no harm.
    const records = unordered.toSorted((a, b) => Number(BigInt(a.id.seq) - BigInt(b.id.seq)))
    // A group has at least one record, so the first and the last exist.
    const { route } = records[0]!.id
    // A Ruvoded Center sends a Remote only the answers to its commands, out of all that it writes on this route.
    const hasGaps = this.#local.role === 'remote' && route.entityHome !== this.#local.installationId
    rememberIncomingSequence(this.#db, records.at(-1)!.id)
    let through = receivedThrough(this.#db, route)
    for (const record of records) {
      this.#assertDirection(record)
      const seq = BigInt(record.id.seq)
      const stored = eventRow(this.#db, record.id)
      // With gaps, a number below the cursor may still be new, so only the log can tell. With the
      // cursor at 7 and no record 5 in the log, 5 is new there, but on a route without gaps it
      // counts as received.
      if (hasGaps ? stored !== undefined : seq <= through) {
        this.#takeAgain(record, stored)
        continue
      }
      if (!hasGaps && seq !== through + 1n) {
        const fault = `expected route sequence ${through + 1n}, received ${seq}`
        throw this.#refusal('sequence-gap', fault, record)
      }
      // Reached only on a route without gaps, when the log holds a record that its cursor has not
      // passed yet.
      if (stored !== undefined) {
        const fault = 'record identity already names different content'
        throw this.#refusal('identity-conflict', fault, record)
      }
      this.#takeNew(record)
      // On a route with gaps a late record may have a lower number, which must not pull the cursor
      // back.
      if (seq > through) through = seq
    }
    // Written in the same transaction as the records, so the cursor never promises more than was
    // stored. It is written for repeated records too, which renews its time.
    this.#db.run(SET_RECEIVED, [route.eventHome, route.entityHome, String(through), this.#receivedAt])
    return { ...route, through: String(through) }
  }

  #takeAgain(record: WorkRecord, stored: EventRow | undefined): void {
    // Happens only on a route without gaps, where the cursor alone decided that the record is old.
    if (stored === undefined) {
      const fault = 'receive cursor has no corresponding durable record'
      throw this.#refusal('cursor-regression', fault, record)
    }
    if (stored.content_sha256 !== record.contentSha256) {
      throw this.#refusal('identity-conflict', 'record identity was reused with different content', record)
    }
    this.#idempotent++
    // The peer may have missed the answer, so the earlier outcome is sent again and the command is
    // not applied twice.
    if (record.recordType === 'command') this.#emitted.push(...priorCommandOutcome(this.#db, record))
  }

  #takeNew(record: WorkRecord): void {
    switch (record.recordType) {
      case 'command':
        // Stored before it is judged, so a command that is turned down is also known when it comes
        // again.
        insertRecord(this.#db, record, this.#receivedAt)
        return this.#answer(record)
      case 'fact':
        // The judge is asked before anything is written for this fact.
        return this.#takeFact(record, this.#assertAdmitted(record))
      case 'disposition':
        this.#makeRoomForLost(record)
        validateDisposition(this.#db, record)
        insertRecord(this.#db, record, this.#receivedAt)
        resolvePending(this.#db, this.#local, record, this.#receivedAt)
        this.#accepted++
        // An applied command announces nothing here; the other outcomes go on to tell the
        // listeners of the sink.
        if (record.body.status === 'applied') return
        cancelAgain(this.#db, this.#local.installationId, record, this.#receivedAt)
        this.#markChanged(record)
    }
  }

  #takeFact(record: WorkFact, admission: Admitted): void {
    this.#makeRoomForLost(record)
    // Throws for a fact that does not fit, before it gets into the log.
    const fact = countedFact(this.#db, this.#local, record, admission)
    const basis = basisInStore(this.#db, record.basis, this.#receivedAt)
    // The log gets the fact as it was reported, apart from its basis, and with the hash it came
    // with. What countedFact leaves out and the new id of an artifact touch only the item that is
    // shown.
    insertRecord(this.#db, { ...record, basis }, this.#receivedAt)
    this.#accepted++
    // The message itself stays with the Ruvoded Center; a Remote only needs to know that it arrived.
    if (!fact || (this.#local.role === 'remote' && record.operation === 'message.append')) return
    materializeFact(this.#db, underFreeId(this.#db, fact), this.#receivedAt)
    this.#markChanged(record)
  }

  /**
   * Does nothing unless the record answers a command that is lost here.
   */
  #makeRoomForLost(record: WorkRecord): void {
    const answered = answeredBy(record)
    const { senderInstallationId: sender } = this.#report
    if (!answered || !isLostCommand(this.#db, this.#local, sender, answered)) return
    const moved = standInForCommand(this.#db, answered, this.#receivedAt)
    // The command has to be sent again.
    if (moved) this.#markChanged(moved)
  }

  /** A command that is turned down is answered too, and the report goes on. */
  #answer(command: WorkCommand): void {
    const { installationId } = this.#local
    const admission = this.#report.authorizeCommand(command)
    let refusal: { readonly reason: WorkRejectionReason; readonly message: string }
    if (admission._tag !== 'rejected') {
      try {
        this.#emitted.push(...applyCommand(this.#db, installationId, command, this.#receivedAt))
        this.#accepted++
        return this.#markChanged(command)
      } catch (error) {
        // Only a refusal by the work rules may become an answer. Anything else, such as a failing
        // database, has to undo the report.
        if (!(error instanceof WorkAuthorityError)) throw error
        refusal = error
      }
    } else {
      refusal = admission
    }
    const { reason, message } = refusal
    // A refusal by the judge and one by the work rules end in the same kind of answer, so the peer
    // need not tell them apart.
    this.#emitted.push(rejectCommand(this.#db, installationId, command, reason, message, this.#receivedAt))
    this.#rejected++
  }

  #assertDirection(record: WorkRecord): void {
    const { senderInstallationId: sender } = this.#report
    const { eventHome, entityHome } = record.id.route
    if (eventHome !== sender) {
      const fault = 'record eventHome does not match the admitted sender'
      throw this.#refusal('direction-mismatch', fault, record)
    }
    const expected = entityHomeInReport(record, sender, this.#local.installationId)
    if (entityHome !== expected) {
      throw this.#refusal('direction-mismatch', `record entityHome must be "${expected}"`, record)
    }
  }

  #assertAdmitted(fact: WorkFact): Admitted {
    const admission = this.#report.authorizeFact(fact)
    if (admission._tag !== 'rejected') return admission._tag
    const fault = `fact admission denied (${admission.reason}): ${admission.message}`
    throw this.#refusal('causal-conflict', fault, fact)
  }

  /**
   * Sinks are objects, so a Set would not notice two equal ones. They are compared by value to
   * announce each sink once.
   */
  #markChanged({ item: { sink } }: WorkRecord): void {
    if (!this.#changed.some((known) => sameSink(known, sink))) this.#changed.push(sink)
  }

  /**
   * Builds the error and leaves the throw to the caller, so that TypeScript sees where the flow
   * ends. Without a record the refusal names no sequence.
   */
  #refusal(reason: WorkReplicationError['reason'], message: string, record?: WorkRecord) {
    return replicationError(this.#report.senderInstallationId, reason, message, record?.id.seq)
  }
}

/** The fact as it counts here, or nothing when it is only noted. One that does not fit is refused. */
export function countedFact(
  db: StateReader,
  local: LocalWorkAuthority,
  record: WorkFact,
  admission: Admitted,
): WorkFact | undefined {
  const sender = record.id.route.entityHome
  const fact = withoutHiddenTask(db, sender, record)
  // Holds only for a fact based on a lost command. An "if-asked" fact with another kind of basis
  // counts in full.
  const isUnasked = record.basis.kind === 'command' && isLost(db, record.basis.command)
  const isNoted = admission === 'noted' || (admission === 'if-asked' && isUnasked)
  // Leaves before the validation, so a fact that is only noted cannot get the report refused for
  // not fitting the items here.
  if (isNoted || isOfHiddenItem(db, local, sender, fact)) return undefined
  validateIncomingFact(db, local, sender, fact)
  return fact
}

/**
 * Agents choose the ids of their artifacts, and two on different machines may well choose the same for one library.
 * Both artifacts are there already, so the one that arrives later is shown under another id.
 */
export function underFreeId(db: StateReader, fact: WorkFact): WorkFact {
  const { body, item } = fact
  if (body.operation !== 'artifact.publish') return fact
  const { artifact } = body
  // Copy 1 is the id as the agent chose it. Later copies cut it to 240 characters to make room for
  // the number: copy 2 of "plan" is "plan (2)".
  const idOf = (copy: number) =>
    copy === 1 ? artifact.artifactId : `${artifact.artifactId.slice(0, 240)} (${copy})`
  // Looks at the sink of the item only, so the same id may be in use at another sink.
  const artifactId = idOf(firstFree((copy) => isArtifactPublished(db, item.sink, idOf(copy))))
  return { ...fact, body: { ...body, artifact: { ...artifact, artifactId } } }
}

function receivedThrough(db: StateReader, { eventHome, entityHome }: WorkRoute): bigint {
  const cursor = db.get<{ readonly through: string }>(SELECT_RECEIVED, [eventHome, entityHome])
  // A route never heard of starts at 0, so its first record has to be 1 unless it may have gaps.
  return BigInt(cursor?.through ?? 0)
}

const SELECT_RECEIVED = `SELECT through_sequence AS through FROM station_received_cursors
  WHERE event_home = ? AND entity_home = ?`
/**
 * Overwrites the cursor without comparing. That it never falls is up to the caller, which starts
 * from the stored value and only raises it.
 */
const SET_RECEIVED = `INSERT INTO station_received_cursors
    (event_home, entity_home, through_sequence, updated_at) VALUES (?, ?, ?, ?)
  ON CONFLICT DO UPDATE SET through_sequence = excluded.through_sequence, updated_at = excluded.updated_at`
