import type { StateReader } from '../state/index.ts'
import type { WorkRecordId } from './record-ids.ts'
import { idFromRow } from './record-log.ts'
import type { WorkCommand } from './records.ts'

// The owner of an item answers a command by a disposition, and by a fact when it does what it is told. Both are found
// through the history of the item, which they share with the command: no index leads from a command to its answers.

export const findAnsweringFact = (db: StateReader, command: WorkCommand): WorkRecordId | undefined =>
  findAnswer(db, SELECT_FACT, command)

export const findDisposition = (db: StateReader, command: WorkCommand): WorkRecordId | undefined =>
  findAnswer(db, SELECT_DISPOSITION, command)

function findAnswer(db: StateReader, sql: string, { id, item }: WorkCommand): WorkRecordId | undefined {
  const { canvasName, nodeId } = item.sink
  const { eventHome, entityHome } = id.route
  const key = [canvasName, nodeId, item.kind, item.itemId, entityHome, eventHome, entityHome, id.seq]
  const answer = db.get(sql, key)
  return answer && idFromRow('', answer)
}

const selectAnswer = (table: string, command: string) =>
  `SELECT event.event_home, event.entity_home, event.seq
    FROM work_events AS event JOIN ${table} AS answer USING (event_home, entity_home, seq)
    WHERE item_canvas_name = ? AND item_node_id = ? AND item_kind = ? AND item_id = ? AND event.entity_home = ?
      AND ${command}_event_home = ? AND ${command}_entity_home = ? AND ${command}_seq = ?
    ORDER BY length(event.seq), event.seq LIMIT 1`
const SELECT_FACT = selectAnswer('work_facts', 'basis_command')
const SELECT_DISPOSITION = selectAnswer('work_dispositions', 'command')
