import type { InstallationId } from '../../shared/work/types.ts'
import type { StateReader, StateWriter } from '../state/index.ts'
import type { WorkLogicalSequence, WorkRecordId } from './record-ids.ts'

/** The number of the last record on a route; "0" before the first. */
export const lastSequence = (
  db: StateReader,
  eventHome: InstallationId,
  entityHome: InstallationId,
): string => db.get<{ readonly seq: string }>(SELECT_COUNTER, [eventHome, entityHome])?.seq ?? '0'

/** The number of the next record on a route. Until it is allocated, the next one gets the same. */
export const nextSequence = (
  db: StateReader,
  eventHome: InstallationId,
  entityHome: InstallationId,
): WorkLogicalSequence => String(BigInt(lastSequence(db, eventHome, entityHome)) + 1n)

/** A failed transaction gives the number back, so a route has no gaps. */
export function allocateSequence(
  db: StateWriter,
  eventHome: InstallationId,
  entityHome: InstallationId,
): WorkLogicalSequence {
  const next = nextSequence(db, eventHome, entityHome)
  db.run(RAISE_COUNTER, [eventHome, entityHome, next])
  return next
}

/** Every record needs the counter of its route, a received one too. */
export function rememberIncomingSequence(db: StateWriter, { route, seq }: WorkRecordId): void {
  db.run(RAISE_COUNTER, [route.eventHome, route.entityHome, seq])
}

const SELECT_COUNTER =
  'SELECT last_seq AS seq FROM work_event_sequences WHERE event_home = ? AND entity_home = ?'
/** A longer text without leading zeros is the greater number. */
const RAISE_COUNTER = `INSERT INTO work_event_sequences (event_home, entity_home, last_seq) VALUES (?, ?, ?)
  ON CONFLICT (event_home, entity_home) DO UPDATE SET last_seq = excluded.last_seq
  WHERE (length(excluded.last_seq), excluded.last_seq) > (length(last_seq), last_seq)`
