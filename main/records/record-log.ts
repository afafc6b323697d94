/*
 * Stores work records and rebuilds them. Each record takes two rows under the same key:
 * work_events holds what all records have in common, and a table for its type holds the rest.
 * Loading reads the common row first, lets its record_type choose the second table, and decodes
 * both together. References to other records are spread over three prefixed columns, which
 * idColumns writes and idFromRow reads, so the prefixes on both sides must agree. Commands that
 * await an answer have an additional table.
 */
import { decoded } from '../../shared/work/strict-decoder.ts'
import type { StateReader, StateRow, StateWriter } from '../state/index.ts'
import { canonicalJson } from './canonical-json.ts'
import { insertRow } from './insert-row.ts'
import type { Columns } from './insert-row.ts'
import { recordId } from './record-ids.ts'
import type { WorkRecordId } from './record-ids.ts'
import { WORK_PROTOCOL, factBasis, workRecord } from './records.ts'
import type { DispositionBody, FactBasis, WorkCommand, WorkRecord } from './records.ts'

/** Stands in place of the time when this installation got a record that it has lost: all that it knows is the name. */
export const NEVER = 'never'

/** The counter of the route must stand before, and every record that this one names. */
export function insertRecord(db: StateWriter, record: WorkRecord, receivedAt: string): void {
  const { id, item } = record
  // The same key goes into both rows, and loadRecord finds the second one by it. The two inserts
  // must succeed or fail together: a common row without its partner makes loading throw.
  const key = idColumns('', id)
  insertRow(db, 'work_events', {
    ...key,
    protocol: record.protocol,
    record_type: record.recordType,
    item_kind: item.kind,
    item_id: item.itemId,
    item_canvas_name: item.sink.canvasName,
    item_node_id: item.sink.nodeId,
    operation: record.operation,
    content_sha256: record.contentSha256,
    origin_at: record.originAt,
    received_at: receivedAt,
  })
  switch (record.recordType) {
    case 'command':
      return insertRow(db, 'work_commands', {
        ...key,
        ...idColumns('predecessor_', record.predecessor),
        action_json: canonicalJson(record.body),
      })
    case 'fact':
      return insertRow(db, 'work_facts', {
        ...key,
        ...idColumns('predecessor_', record.predecessor),
        result_json: canonicalJson(record.body),
        ...basisColumns(record.basis),
      })
    case 'disposition':
      return insertRow(db, 'work_dispositions', { ...key, ...answerColumns(record.body) })
  }
}

/** Keeps a command that this installation sends until its answer arrives. */
export function insertPending(db: StateWriter, command: WorkCommand, createdAt: string): void {
  // The body is not kept in this row, apart from the seat that claims. The row counts as open
  // while its resolution_event_home is null, and the first open one limits how far throughAnswered
  // lets an acknowledgement reach.
  const { id, operation, item, body } = command
  insertRow(db, 'work_pending_commands', {
    ...idColumns('', id),
    operation,
    item_kind: item.kind,
    item_canvas_name: item.sink.canvasName,
    item_node_id: item.sink.nodeId,
    item_id: item.itemId,
    claim_actor_seat_id: body.operation === 'task.claim' ? body.actor.seatId : null,
    created_at: createdAt,
  })
}

/** Gives back exactly what was inserted. */
export function loadRecord(db: StateReader, id: WorkRecordId): WorkRecord | undefined {
  // An unknown id is a normal outcome and gives undefined. A common row without its second row
  // means that the tables disagree, and that throws.
  const event = eventRow(db, id)
  if (event === undefined) return undefined
  const { record_type: recordType } = event
  const row = db.get(SELECT_VARIANT[recordType], keyOf(id))
  if (row === undefined) throw new Error(`work ${recordType} variant row is missing`)
  // Decoding again applies the rules for records to what the tables hold. The time of receipt is
  // not part of a record, so whoever needs it reads the row through eventRow.
  return decoded(workRecord, {
    protocol: WORK_PROTOCOL,
    id,
    recordType,
    item: {
      kind: event.item_kind,
      itemId: event.item_id,
      sink: { canvasName: event.item_canvas_name, nodeId: event.item_node_id },
    },
    operation: event.operation,
    contentSha256: event.content_sha256,
    originAt: event.origin_at,
    ...(recordType === 'disposition'
      ? { body: answerFromRow(row) }
      : { predecessor: predecessorFromRow(row), body: JSON.parse(row['body'] as string) }),
    ...(recordType === 'fact' && { basis: factBasisFromRow(row) }),
  })
}

export interface EventRow {
  readonly event_home: string
  readonly entity_home: string
  readonly seq: string
  readonly protocol: string
  readonly record_type: WorkRecord['recordType']
  readonly item_kind: string
  readonly item_id: string
  readonly item_canvas_name: string
  readonly item_node_id: string
  readonly operation: string
  readonly content_sha256: string
  readonly origin_at: string
  /**
   * May hold NEVER in place of a time, so it cannot be parsed as a date without a check.
   */
  readonly received_at: string
}

export const eventRow = (db: StateReader, id: WorkRecordId): EventRow | undefined =>
  db.get<EventRow>(SELECT_EVENT, keyOf(id))

/**
 * The three columns are written together, all set or all null, so testing one is enough.
 */
const predecessorFromRow = (row: StateRow): WorkRecordId | null =>
  row['predecessor_seq'] === null ? null : idFromRow('predecessor_', row)

/**
 * Reads back what basisColumns spread out, using only the columns that belong to the stored kind.
 */
function factBasisFromRow(row: StateRow): FactBasis {
  const kind = row['basis_kind']
  if (kind === 'command') {
    const command = idFromRow('basis_command_', row)
    return decoded(factBasis, { kind, command, commandSha256: row['basis_command_sha256'] })
  }
  // Turns the kind into a part of the column name: authorial-intent reads
  // basis_authorial_generation. Any other kind reads the projected columns, and the decoder still
  // judges the kind itself.
  const side = kind === 'authorial-intent' ? 'authorial' : 'projected'
  return decoded(factBasis, {
    kind,
    generation: row[`basis_${side}_generation`],
    contentSha256: row[`basis_${side}_content_sha256`],
  })
}

/**
 * At most one of the three constants is set, so the columns of the other kinds become null.
 */
function basisColumns(basis: FactBasis): Columns {
  const authorial = basis.kind === 'authorial-intent' ? basis : undefined
  const projected = basis.kind === 'projected-intent' ? basis : undefined
  const commanded = basis.kind === 'command' ? basis : undefined
  return {
    basis_kind: basis.kind,
    basis_authorial_generation: authorial?.generation ?? null,
    basis_authorial_content_sha256: authorial?.contentSha256 ?? null,
    basis_projected_generation: projected?.generation ?? null,
    basis_projected_content_sha256: projected?.contentSha256 ?? null,
    ...idColumns('basis_command_', commanded?.command ?? null),
    basis_command_sha256: commanded?.commandSha256 ?? null,
  }
}

/**
 * An applied answer fills the fact columns and a rejected one the reason and message. The command
 * is named in both cases.
 */
function answerColumns(body: DispositionBody): Columns {
  const applied = body.status === 'applied' ? body : undefined
  const rejected = body.status === 'rejected' ? body : undefined
  return {
    status: body.status,
    ...idColumns('command_', body.command),
    command_sha256: body.commandSha256,
    ...idColumns('fact_', applied?.fact ?? null),
    fact_sha256: applied?.factSha256 ?? null,
    rejection_reason: rejected?.reason ?? null,
    rejection_message: rejected?.message ?? null,
  }
}

/** Decoded together with its record. */
const answerFromRow = (row: StateRow) => ({
  status: row['status'],
  command: idFromRow('command_', row),
  commandSha256: row['command_sha256'],
  ...(row['status'] === 'applied'
    ? { fact: idFromRow('fact_', row), factSha256: row['fact_sha256'] }
    : { reason: row['rejection_reason'], message: row['rejection_message'] }),
})

/** The three columns with which a row names a record. */
export const idColumns = (prefix: string, id: WorkRecordId | null): Columns => ({
  [`${prefix}event_home`]: id?.route.eventHome ?? null,
  [`${prefix}entity_home`]: id?.route.entityHome ?? null,
  [`${prefix}seq`]: id?.seq ?? null,
})

/**
 * The casts check nothing. Where a reference may be null, the caller has to test for it first, as
 * predecessorFromRow does.
 */
export const idFromRow = (prefix: string, row: StateRow): WorkRecordId =>
  recordId(
    row[`${prefix}event_home`] as string,
    row[`${prefix}entity_home`] as string,
    row[`${prefix}seq`] as string,
  )

/**
 * The order must match the placeholders in WHERE_KEY. Exchanging the two homes would look up a
 * different route.
 */
export const keyOf = ({ route, seq }: WorkRecordId) => [route.eventHome, route.entityHome, seq]

const WHERE_KEY = 'WHERE event_home = ? AND entity_home = ? AND seq = ?'
const SELECT_EVENT = `SELECT * FROM work_events ${WHERE_KEY}`
/**
 * Commands and facts keep their JSON in differently named columns; the alias body lets loadRecord
 * treat them alike. Dispositions have no JSON and are rebuilt from single columns by
 * answerFromRow.
 */
const SELECT_VARIANT = {
  command: `SELECT *, action_json AS body FROM work_commands ${WHERE_KEY}`,
  fact: `SELECT *, result_json AS body FROM work_facts ${WHERE_KEY}`,
  disposition: `SELECT * FROM work_dispositions ${WHERE_KEY}`,
}
