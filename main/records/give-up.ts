/*
 * Closes what depends on an installation that no longer answers. Commands that still wait for its
 * answer are rejected in its name first. Then each task or request that it owns and that is still
 * open gets a command that ends it, which is stored and applied at once. Everything goes through
 * the one writer that the caller hands in, and the caller learns which sinks were touched.
 */
import type { ActorSeatId, InstallationId, SinkRef, TaskState } from '../../shared/work/types.ts'
import type { StateReader, StateWriter } from '../state/index.ts'
import { resolvePending } from './correlate-outcome.ts'
import { canonicalLocalWorkAuthority } from './local-facts.ts'
import type { WorkAction } from './record-bodies.ts'
import { idFromRow, insertRecord, loadRecord } from './record-log.ts'
import { makeCommand } from './records.ts'
import type { WorkCommand } from './records.ts'
import { applyCommand, rejectCommand } from './resolve-command.ts'
import { currentIdentity, selectTaskIdentity } from './work-snapshots.ts'
import type { Lane } from './work-snapshots.ts'

const WHY = 'The installation that had this is gone.'

/**
 * An installation that will never answer again leaves open what only it could end. This one ends it, in the same records
 * as if the other had done what it was asked. Answers what was changed.
 */
export function giveUpItemsOf(db: StateWriter, gone: InstallationId, now: string): readonly SinkRef[] {
  const local = canonicalLocalWorkAuthority(db)
  const unanswered = db.all(SELECT_UNANSWERED, [gone]).map((row) => loadRecord(db, idFromRow('', row)))
  for (const command of unanswered as WorkCommand[]) {
    resolvePending(db, local, rejectCommand(db, gone, command, 'missing-entity', WHY, now), now)
  }
  // Read only after the rejections, so the items are seen as those left them.
  const items = openItemsOf(db, gone)
  for (const { lane, itemId, sink } of items) {
    const item = { kind: lane, itemId, sink }
    // The command has to name the state of the item that it follows, so this is looked up right
    // before it is made. The item was just selected as open, so its row exists.
    const predecessor = currentIdentity(selectTaskIdentity(db, lane, sink, itemId)!)
    const command = makeCommand(
      db,
      local.installationId,
      gone,
      item,
      predecessor,
      endOf(lane, itemId, WHY),
      now,
    )
    insertRecord(db, command, now)
    applyCommand(db, gone, command, now)
  }
  // A sink comes once for each item or command, so two open tasks in one queue name it twice.
  return [...items, ...(unanswered as WorkCommand[]).map(({ item }) => item)].map(({ sink }) => sink)
}

/**
 * A task has no place for the reason and drops `why`, while a request carries it as its response.
 * Both ends are states that the query for open items leaves out.
 */
export const endOf = (lane: Lane, itemId: string, why: string): WorkAction =>
  lane === 'task'
    ? { operation: 'task.transition', taskId: itemId, state: 'canceled' }
    : { operation: 'request.resolve', requestId: itemId, response: why, disposition: 'rejected' }

/** What only its owner can end, and has not ended yet. */
export interface OpenItem {
  readonly lane: Lane
  readonly sink: SinkRef
  readonly itemId: string
  readonly state: TaskState
  /** Who works on it, or who asked. */
  readonly seatId: ActorSeatId | null
}

/**
 * The owner is given twice, once for each half of the query.
 */
export const openItemsOf = (db: StateReader, owner: InstallationId): readonly OpenItem[] =>
  db
    .all<Omit<OpenItem, 'sink'> & SinkRef>(SELECT_OPEN, [owner, owner])
    .map(({ canvasName, nodeId, ...item }) => ({ ...item, sink: { canvasName, nodeId } }))

/**
 * Sequences are compared as text, where '10' would come before '9'. Sorting by length first keeps
 * the order in which they were numbered.
 */
const SELECT_UNANSWERED = `SELECT event_home, entity_home, seq FROM work_pending_commands
  WHERE entity_home = ? AND resolution_event_home IS NULL ORDER BY length(seq), seq`
/**
 * The lists of ended states differ: a request ends only as completed or rejected, and counts as
 * open in any other state.
 */
const SELECT_OPEN = `SELECT 'task' AS lane, canvas_name AS canvasName, node_id AS nodeId, task_id AS itemId,
    state, actor_seat_id AS seatId FROM work_tasks WHERE entity_home = ? AND state NOT IN ('completed', 'canceled', 'failed', 'rejected')
  UNION ALL SELECT 'request', canvas_name, node_id, request_id, state, actor_seat_id
    FROM work_requests WHERE entity_home = ? AND state NOT IN ('completed', 'rejected')`
