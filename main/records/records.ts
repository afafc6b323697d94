/*
 * Defines the three kinds of work record that pass between installations, their decoder with the
 * rules that tie members together, and the functions that make new records. A value from outside
 * goes through decodeWorkRecord, where recordType picks the decoder. makeFact, makeCommand and
 * makeDisposition share makeRecord, which reads the next sequence number, lets recordWithHash add
 * hash and time and decode the result, and only then takes the number. The database is used here
 * just for those sequences; storing a record is left to the caller.
 */
import { hash } from 'node:crypto'
import { displayTimestamp, storedText, workItemRef } from '../../shared/work/decoders.ts'
import {
  choice,
  decode,
  decoded,
  matching,
  nullable,
  oneOf,
  record,
  rule,
  sha256,
} from '../../shared/work/strict-decoder.ts'
import type { Decoded } from '../../shared/work/strict-decoder.ts'
import type { InstallationId, WorkItemRef } from '../../shared/work/types.ts'
import type { StateWriter } from '../state/index.ts'
import { canonicalJson } from './canonical-json.ts'
import {
  changesExistingItem,
  itemMatchesAction,
  itemMatchesResult,
  workAction,
  workOperation,
  workResult,
} from './record-bodies.ts'
import type { WorkAction, WorkOperation, WorkResult } from './record-bodies.ts'
import { recordId, sameRoute, workRecordId } from './record-ids.ts'
import type { WorkRecordId } from './record-ids.ts'
import { allocateSequence, nextSequence } from './sequences.ts'

/**
 * Belongs to the hashed content and is the one value that the decoder accepts, so a new value
 * changes the hashes and makes records with the old one undecodable.
 */
export const WORK_PROTOCOL = 'orlend/work/v2'
/**
 * Counts the whole record as UTF-8 JSON, including its hash and time.
 */
export const WORK_PROTOCOL_MAX_RECORD_BYTES = 256 * 1024
/**
 * Used twice: boundedDiagnostic cuts a message to it, and the decoder of rejections takes it as
 * the limit of the stored text.
 */
const WORK_PROTOCOL_MAX_DIAGNOSTIC_CHARS = 2048

/** Records never change: an id names one content for ever. */
export type WorkRecord = WorkCommand | WorkFact | WorkDisposition

/** Asks another installation to decide a change. */
export interface WorkCommand extends RecordHead {
  readonly recordType: 'command'
  /** The current fact of the item as the sender knows it; null when there is no item yet, and for claims. */
  readonly predecessor: WorkRecordId | null
  readonly body: WorkAction
}

/** States a change that the owner of the item made. */
export interface WorkFact extends RecordHead {
  readonly recordType: 'fact'
  /**
   * What the change rests on. A command named here must have been addressed to the home that emits
   * the fact.
   */
  readonly basis: FactBasis
  /**
   * Null for a new item and for a task adopted from another home, as neither has an earlier fact
   * in this home.
   */
  readonly predecessor: WorkRecordId | null
  readonly body: WorkResult
}

/** Answers one command. */
export interface WorkDisposition extends RecordHead {
  readonly recordType: 'disposition'
  readonly body: DispositionBody
}

interface RecordHead {
  readonly protocol: typeof WORK_PROTOCOL
  readonly id: WorkRecordId
  readonly item: WorkItemRef
  /**
   * Stands in the body as well, and the rules for commands and facts refuse a record in which the
   * two differ.
   */
  readonly operation: WorkOperation
  readonly contentSha256: string
  readonly originAt: string
}

export type DispositionBody =
  | {
      readonly status: 'applied'
      readonly command: WorkRecordId
      /**
       * makeDisposition copies the contentSha256 of the command here, which ties the answer to
       * what the command said and not only to its id.
       */
      readonly commandSha256: string
      readonly fact: WorkRecordId
      readonly factSha256: string
    }
  | {
      readonly status: 'rejected'
      readonly command: WorkRecordId
      readonly commandSha256: string
      readonly reason: WorkRejectionReason
      readonly message: string
    }

/** The canvases on which a change was decided: the authored ones, or on a Remote the projected ones. */
export type IntentFactBasis =
  | { readonly kind: 'authorial-intent'; readonly generation: string; readonly contentSha256: string }
  | { readonly kind: 'projected-intent'; readonly generation: string; readonly contentSha256: string }

export type FactBasis =
  | IntentFactBasis
  | { readonly kind: 'command'; readonly command: WorkRecordId; readonly commandSha256: string }

/**
 * The decoder of rejections lists these reasons again. The two lists must change together, because
 * makeDisposition throws on a reason that the decoder does not know.
 */
export type WorkRejectionReason =
  | 'authority-mismatch'
  | 'capability-denied'
  | 'causal-conflict'
  | 'claim-contention'
  | 'identity-conflict'
  | 'invalid-transition'
  | 'locality-mismatch'
  | 'missing-entity'
  | 'projection-conflict'
  | 'target-mismatch'

/**
 * Stays text, because 32 digits are more than a JavaScript number holds exactly. Each value has
 * one spelling: '0' and '10' pass, while '007' and the empty text do not.
 */
const factBasisGeneration = matching(/^(0|[1-9][0-9]{0,31})$/, 'a generation of 1 to 32 digits')

type BasisOf<Kind> = Extract<FactBasis, { kind: Kind }>

const intentBases = {
  'authorial-intent': record<BasisOf<'authorial-intent'>>({
    kind: oneOf('authorial-intent'),
    generation: factBasisGeneration,
    contentSha256: sha256,
  }),
  'projected-intent': record<BasisOf<'projected-intent'>>({
    kind: oneOf('projected-intent'),
    generation: factBasisGeneration,
    contentSha256: sha256,
  }),
}
/** No caller yet: for whoever gets such a basis apart from its record. */
export const intentFactBasis = choice<IntentFactBasis, 'kind'>('kind', intentBases)
export const factBasis = choice<FactBasis, 'kind'>('kind', {
  ...intentBases,
  command: record<BasisOf<'command'>>({
    kind: oneOf('command'),
    command: workRecordId,
    commandSha256: sha256,
  }),
})

const head = {
  protocol: oneOf(WORK_PROTOCOL),
  id: workRecordId,
  item: workItemRef,
  operation: workOperation,
  contentSha256: sha256,
  originAt: displayTimestamp,
}

const workCommand = record<WorkCommand>(
  { ...head, recordType: oneOf('command'), predecessor: nullable(workRecordId), body: workAction },
  (command) => {
    const { id, item, operation, predecessor, body } = command
    // An installation states changes to its own items as facts, so a command with equal homes
    // would have nobody else to ask.
    rule(id.route.eventHome !== id.route.entityHome, 'Work command event and entity homes must be different')
    rule(operation === body.operation, 'Work command operation must match its action')
    rule(itemMatchesAction(item, body), 'Work command item must match its action identity')
    if (body.operation === 'task.claim') {
      // The fact that a claim rests on belongs to the source home and travels in the body as
      // sourcePredecessor, so the command itself names none.
      rule(predecessor === null, 'Cross-home task.claim command predecessor must be null')
      rule(id.route.entityHome === body.targetHome, 'task.claim targetHome must match command entityHome')
    } else if (changesExistingItem(operation)) {
      rule(predecessor !== null, 'Mutation command must name its predecessor')
    } else {
      rule(predecessor === null, 'Create command predecessor must be null')
    }
    // Comes last, so a record that is too large and also breaks a rule above is refused for that
    // rule.
    withinRecordBound(command)
  },
)

const workFact = record<WorkFact>(
  {
    ...head,
    recordType: oneOf('fact'),
    basis: factBasis,
    predecessor: nullable(workRecordId),
    body: workResult,
  },
  (fact) => {
    const { id, item, operation, basis, predecessor, body } = fact
    const { eventHome, entityHome } = id.route
    rule(eventHome === entityHome, 'Work fact must be emitted by its entity authority home')
    rule(operation === body.operation, 'Work fact operation must match its result')
    rule(itemMatchesResult(item, body), 'Work fact item must match its result identity')
    // If the basis is a command from 'here' to 'there', only a fact of 'there' passes. An intent
    // basis holds no command, and the rule lets it through.
    rule(
      basis.kind !== 'command' || basis.command.route.entityHome === entityHome,
      'Ruvoded fact basis must address the fact authority lane',
    )
    if (body.operation === 'task.claim') {
      // With entityHome 'here', a previousHome of 'there' means that the task was adopted and this
      // is its first fact here. A previousHome of 'here' means that it was already submitted here,
      // and that earlier fact must be named.
      const isAdopted = body.previousHome !== entityHome
      // Each of these two rules binds one case and passes the other: the first demands null if
      // adopted, the second a predecessor if not.
      rule(!isAdopted || predecessor === null, 'First cross-home task.claim fact predecessor must be null')
      rule(isAdopted || predecessor !== null, 'Same-home task.claim fact must name its submitted predecessor')
    } else if (changesExistingItem(operation)) {
      rule(predecessor !== null, 'Mutation fact must name its predecessor')
    } else {
      rule(predecessor === null, 'Create fact predecessor must be null')
    }
    withinRecordBound(fact)
  },
)

const answered = { command: workRecordId, commandSha256: sha256 }

const workDisposition = record<WorkDisposition>(
  {
    ...head,
    recordType: oneOf('disposition'),
    body: choice<DispositionBody, 'status'>('status', {
      applied: record<Extract<DispositionBody, { status: 'applied' }>>({
        status: oneOf('applied'),
        ...answered,
        fact: workRecordId,
        factSha256: sha256,
      }),
      rejected: record<Extract<DispositionBody, { status: 'rejected' }>>({
        status: oneOf('rejected'),
        ...answered,
        reason: oneOf(
          'authority-mismatch',
          'capability-denied',
          'causal-conflict',
          'claim-contention',
          'identity-conflict',
          'invalid-transition',
          'locality-mismatch',
          'missing-entity',
          'projection-conflict',
          'target-mismatch',
        ),
        message: storedText(WORK_PROTOCOL_MAX_DIAGNOSTIC_CHARS),
      }),
    }),
  },
  (disposition) => {
    const { id, body } = disposition
    const { eventHome, entityHome } = id.route
    rule(eventHome === entityHome, 'Work disposition must be emitted by its entity authority home')
    // Only the home that was asked may answer: a command from 'here' to 'there' is answered by
    // 'there'.
    rule(
      body.command.route.entityHome === entityHome,
      'Work disposition must address the command entity authority lane',
    )
    // The homes of the disposition are already known to be equal, so the same route means that its
    // own home emitted the fact too. A rejection names no fact and passes.
    rule(
      body.status === 'rejected' || sameRoute(body.fact.route, id.route),
      'Applied disposition fact must belong to the disposition authority lane',
    )
    withinRecordBound(disposition)
  },
)

export const workRecord = choice<WorkRecord, 'recordType'>('recordType', {
  command: workCommand,
  fact: workFact,
  disposition: workDisposition,
})

export const RECORD_TOO_LARGE = `Work record exceeds ${WORK_PROTOCOL_MAX_RECORD_BYTES} encoded bytes`

function withinRecordBound(record: WorkRecord): void {
  // Counts bytes and not characters, so 'é' weighs two. A record of exactly the limit still
  // passes.
  rule(Buffer.byteLength(JSON.stringify(record)) <= WORK_PROTOCOL_MAX_RECORD_BYTES, RECORD_TOO_LARGE)
}

/** Checks every rule of the format. The content hash is for the receiver to compare. */
export const decodeWorkRecord = (value: unknown): Decoded<WorkRecord> => decode(workRecord, value)

/** A record without its hash and its time: two copies that differ only in time are the same record. */
type ContentOf<Type extends WorkRecord> = Type extends WorkRecord
  ? Omit<Type, 'contentSha256' | 'originAt'>
  : never

/**
 * Hashes the canonical text, so the order in which members were set does not matter. The caller
 * must leave out hash and time, since whatever is passed gets hashed.
 */
export const workRecordContentSha256 = (content: ContentOf<WorkRecord>): string =>
  hash('sha256', canonicalJson(content))

/**
 * Holds a record made here to the same rules as a received one. A broken rule throws before
 * makeRecord takes the number.
 */
export const recordWithHash = <Type extends WorkRecord>(content: ContentOf<Type>, originAt: string): Type =>
  decoded(workRecord, {
    ...content,
    contentSha256: workRecordContentSha256(content),
    originAt,
  }) as Type

/** A record that breaks the format throws, and uses up no number of its route. */
function makeRecord<Type extends WorkRecord>(
  db: StateWriter,
  eventHome: InstallationId,
  entityHome: InstallationId,
  content: Omit<ContentOf<Type>, 'protocol' | 'id'>,
  originAt: string,
): Type {
  // The number is needed first, as it is part of the id and so of the hash, but here it is only
  // read.
  const id = recordId(eventHome, entityHome, nextSequence(db, eventHome, entityHome))
  const record = recordWithHash<Type>(
    { protocol: WORK_PROTOCOL, id, ...content } as ContentOf<Type>,
    originAt,
  )
  // Takes the number read above, after the record has passed its checks. Nothing between the two
  // calls may take a number on this route, or the record would carry one that is not its own.
  allocateSequence(db, eventHome, entityHome)
  return record
}

/**
 * Passes the local home as both event and entity home, because the rules accept a fact only from
 * the owner of the item.
 */
export const makeFact = (
  db: StateWriter,
  local: InstallationId,
  item: WorkItemRef,
  operation: WorkOperation,
  predecessor: WorkRecordId | null,
  basis: FactBasis,
  body: WorkResult,
  originAt: string,
): WorkFact =>
  makeRecord<WorkFact>(
    db,
    local,
    local,
    { recordType: 'fact', item, operation, predecessor, basis, body },
    originAt,
  )

/**
 * Takes the operation from the action, so head and body cannot disagree. The predecessor must fit
 * the operation, or the making throws.
 */
export const makeCommand = (
  db: StateWriter,
  local: InstallationId,
  target: InstallationId,
  item: WorkItemRef,
  predecessor: WorkRecordId | null,
  action: WorkAction,
  originAt: string,
): WorkCommand =>
  makeRecord<WorkCommand>(
    db,
    local,
    target,
    { recordType: 'command', item, operation: action.operation, predecessor, body: action },
    originAt,
  )

export type CommandOutcome =
  | { readonly fact: WorkFact }
  | { readonly reason: WorkRejectionReason; readonly message: string }

/**
 * The local home must be the one that the command was addressed to, and an applied fact must be
 * its own; otherwise decoding throws. Item and operation are copied from the command.
 */
export function makeDisposition(
  db: StateWriter,
  local: InstallationId,
  { id, contentSha256, item, operation }: WorkCommand,
  outcome: CommandOutcome,
  originAt: string,
): WorkDisposition {
  const answered = { command: id, commandSha256: contentSha256 }
  const body: DispositionBody =
    'fact' in outcome
      ? { status: 'applied', ...answered, fact: outcome.fact.id, factSha256: outcome.fact.contentSha256 }
      : {
          status: 'rejected',
          ...answered,
          reason: outcome.reason,
          message: boundedDiagnostic(outcome.message),
        }
  return makeRecord<WorkDisposition>(
    db,
    local,
    local,
    { recordType: 'disposition', item, operation, body },
    originAt,
  )
}

export function boundedDiagnostic(message: string): string {
  // The fallback also covers a message of nothing but white space, which is empty after trimming.
  const trimmed = message.trim() || 'Ruvoded rejected'
  // A text of exactly 2048 stays whole. One of 3000 keeps its first 2045 UTF-16 units, and the
  // three dots bring it back to 2048.
  const bounded =
    trimmed.length <= WORK_PROTOCOL_MAX_DIAGNOSTIC_CHARS
      ? trimmed
      : `${trimmed.slice(0, WORK_PROTOCOL_MAX_DIAGNOSTIC_CHARS - 3)}...`
  // Must follow the cut, which can split a surrogate pair. A lone half is replaced by one U+FFFD
  // unit, so the length stays within the limit.
  return bounded.toWellFormed()
}
