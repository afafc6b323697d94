import type { InstallationId, SinkRef, WorkItemRef } from '../../shared/work/types.ts'
import { withoutTriggers } from '../state/index.ts'
import type { StateReader, StateWriter } from '../state/index.ts'
import { insertRow } from './insert-row.ts'
import type { LocalWorkAuthority } from './local-facts.ts'
import type { WorkOperation } from './record-bodies.ts'
import type { WorkRecordId } from './record-ids.ts'
import { eventRow, idColumns, insertPending, insertRecord, keyOf, loadRecord, NEVER } from './record-log.ts'
import { makeCommand, WORK_PROTOCOL } from './records.ts'
import type { FactBasis, WorkCommand, WorkFact, WorkRecord } from './records.ts'
import { selectTaskIdentity } from './work-snapshots.ts'
import type { Lane } from './work-snapshots.ts'

// A Ruvoded Center that was restored from a backup has forgotten what it sent since, and its Remotes have not. It counts
// on from where they are. What they did about the forgotten commands and canvases it takes in, and since the tables
// demand a row for whatever a record names, the forgotten ones get an empty row.

export const isLost = (db: StateReader, id: WorkRecordId): boolean => eventRow(db, id)?.received_at === NEVER

/** What a record of a peer says of the command that it answers. */
export interface AnsweredCommand {
  readonly id: WorkRecordId
  readonly sha256: string
  readonly item: WorkItemRef
  readonly operation: WorkOperation
}

export function answeredBy(record: WorkRecord): AnsweredCommand | undefined {
  const { item, operation } = record
  if (record.recordType === 'disposition') {
    return { id: record.body.command, sha256: record.body.commandSha256, item, operation }
  }
  if (record.recordType !== 'fact' || record.basis.kind !== 'command') return undefined
  return { id: record.basis.command, sha256: record.basis.commandSha256, item, operation }
}

/**
 * Whether this installation sent the command and has lost it. Its place may be taken by a newer one, of which the peer
 * cannot know yet.
 */
export function isLostCommand(
  db: StateReader,
  { installationId, role }: LocalWorkAuthority,
  peer: InstallationId,
  { id, sha256 }: AnsweredCommand,
): boolean {
  const { eventHome, entityHome } = id.route
  if (role !== 'command-center' || eventHome !== installationId || entityHome !== peer) return false
  const acknowledged = db.get<{ readonly through: string }>(SELECT_ACKNOWLEDGED, [peer, ...keyOf(id)])
  if (acknowledged === undefined || BigInt(id.seq) > BigInt(acknowledged.through)) return false
  const stored = eventRow(db, id)
  if (stored === undefined) return true
  if (stored.content_sha256 === sha256) return stored.received_at === NEVER
  return db.get(SELECT_OPEN, keyOf(id)) !== undefined
}

/** Answers the command that had to make room and was given another number. */
export function standInForCommand(
  db: StateWriter,
  { id, sha256, item, operation }: AnsweredCommand,
  now: string,
): WorkCommand | undefined {
  const stored = eventRow(db, id)
  if (stored?.content_sha256 === sha256) return undefined
  const moved = stored && moveCommand(db, loadRecord(db, id) as WorkCommand, now)
  insertRow(db, 'work_events', {
    ...idColumns('', id),
    protocol: WORK_PROTOCOL,
    record_type: 'command',
    item_kind: item.kind,
    item_id: item.itemId,
    item_canvas_name: item.sink.canvasName,
    item_node_id: item.sink.nodeId,
    operation,
    content_sha256: sha256,
    origin_at: now,
    received_at: NEVER,
  })
  insertRow(db, 'work_commands', {
    ...idColumns('', id),
    ...idColumns('predecessor_', null),
    action_json: '{}',
  })
  return moved
}

/** No other station has seen the command under its old number. */
function moveCommand(db: StateWriter, command: WorkCommand, now: string): WorkCommand {
  const { id, item, predecessor, body, originAt } = command
  const key = keyOf(id)
  db.run(`DELETE FROM work_pending_commands ${WHERE_KEY}`, key)
  withoutTriggers(db, ['work_commands_immutable_delete', 'work_events_immutable_delete'], () => {
    db.run(`DELETE FROM work_commands ${WHERE_KEY}`, key)
    db.run(`DELETE FROM work_events ${WHERE_KEY}`, key)
  })
  const { eventHome, entityHome } = id.route
  const moved = makeCommand(db, eventHome, entityHome, item, predecessor, body, originAt)
  insertRecord(db, moved, now)
  insertPending(db, moved, now)
  return moved
}

/**
 * A task that was offered to the peer, and lost, may have been given to somebody else since. He goes on with it; what the
 * peer does with its own copy is kept in the log and shown nowhere. So is what it does with an item that never counted.
 */
export function isOfHiddenItem(
  db: StateReader,
  { installationId }: LocalWorkAuthority,
  peer: InstallationId,
  { id, item, body, basis }: WorkFact,
): boolean {
  const { sink, itemId } = item
  const isHiddenHere = (lane: Lane, item = itemId) => isHidden(db, peer, lane, sink, item, id)
  switch (body.operation) {
    case 'task.claim': {
      if (basis.kind !== 'command') return isHiddenHere('task')
      const row = selectTaskIdentity(db, 'task', sink, itemId)
      if (row === undefined || row.entity_home === peer) return false
      // A third installation may have told first that it has the task.
      return row.entity_home !== installationId || (row.state !== 'submitted' && isLost(db, basis.command))
    }
    case 'task.describe':
    case 'task.transition':
      return isHiddenHere('task')
    case 'request.resolve':
      return isHiddenHere('request')
    case 'message.append': {
      const { destination } = body
      return destination.kind !== 'mailbox' && isHiddenHere(destination.kind, destination.itemId)
    }
    default:
      return false
  }
}

/** What an agent has made is shown, whatever became of his task. */
export function withoutHiddenTask(db: StateReader, peer: InstallationId, fact: WorkFact): WorkFact {
  const { body } = fact
  if (body.operation !== 'artifact.publish' || body.artifact.task === undefined) return fact
  const { task, ...artifact } = body.artifact
  return isHidden(db, peer, 'task', task.sink, task.itemId, fact.id)
    ? { ...fact, body: { ...body, artifact } }
    : fact
}

/** What the peer has told of the item before is not what is shown: that is not its own, or has stayed behind. */
function isHidden(
  db: StateReader,
  peer: InstallationId,
  lane: Lane,
  { canvasName, nodeId }: SinkRef,
  itemId: string,
  { seq }: WorkRecordId,
): boolean {
  const told = db.get<{ readonly seq: string }>(SELECT_TOLD_BEFORE, {
    ':canvas': canvasName,
    ':node': nodeId,
    ':lane': lane,
    ':item': itemId,
    ':peer': peer,
    ':seq': seq,
  })
  if (told === undefined) return false
  const shown = selectTaskIdentity(db, lane, { canvasName, nodeId }, itemId)
  return shown?.entity_home !== peer || shown.fact_seq !== told.seq
}

/** Stands in place of canvases that are not kept any more, or were lost. */
export const FORGOTTEN_CANVASES = '{}'

/** The row under which canvases are known that this installation sent and may have lost. */
export function basisInStore(db: StateWriter, basis: FactBasis, now: string): FactBasis {
  if (basis.kind !== 'projected-intent') return basis
  const { generation, contentSha256 } = basis
  const known = db.get<{ readonly sha256: string }>(SELECT_PROJECTION, [generation])
  if (known?.sha256 === contentSha256) return basis
  // Its number may have been given to other canvases since: no installation ever counts as far as this one.
  const free = known === undefined ? generation : `9${BigInt(`0x${contentSha256}`)}`.slice(0, 32)
  db.run(INSERT_PROJECTION, [free, contentSha256, contentSha256, now, now])
  return { ...basis, generation: free }
}

const WHERE_KEY = 'WHERE event_home = ? AND entity_home = ? AND seq = ?'
const SELECT_ACKNOWLEDGED = `SELECT through_sequence AS through FROM station_peer_ack_cursors
  WHERE peer_installation_id = ? AND event_home = ? AND entity_home = ? AND ? IS NOT NULL`
const SELECT_OPEN = `SELECT 1 FROM work_pending_commands ${WHERE_KEY} AND resolution_event_home IS NULL`
const SELECT_TOLD_BEFORE = `SELECT seq FROM work_events WHERE item_canvas_name = :canvas AND item_node_id = :node
    AND item_kind = :lane AND item_id = :item AND entity_home = :peer AND record_type = 'fact'
    AND (length(seq), seq) < (length(:seq), :seq)
  ORDER BY length(seq) DESC, seq DESC LIMIT 1`
const SELECT_PROJECTION = `SELECT content_sha256 AS sha256 FROM station_projection_versions WHERE generation = ?`
const INSERT_PROJECTION = `INSERT INTO station_projection_versions (generation, content_sha256,
    source_canvas_generation, source_intent_sha256, body, created_at, received_at)
  VALUES (?, ?, '0', ?, '${FORGOTTEN_CANVASES}', ?, ?) ON CONFLICT DO NOTHING`
