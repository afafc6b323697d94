import type { InstallationId } from '../../shared/work/types.ts'
import type { StateReader, StateWriter } from '../state/index.ts'
import { replicationError } from './failures.ts'
import type { LocalWorkAuthority } from './local-facts.ts'
import { recordId, sameRoute } from './record-ids.ts'
import type { RouteCursor, WorkRoute } from './record-ids.ts'
import { STATION_API_MAX_ACKS_PER_REPORT } from './report-limits.ts'
import { lastSequence, rememberIncomingSequence } from './sequences.ts'

/** Remembers how far a peer has received the routes of this installation: the next report to it starts there. */
export function advancePeerAcknowledgements(
  db: StateWriter,
  local: LocalWorkAuthority,
  peer: InstallationId,
  acknowledgements: readonly RouteCursor[],
  acknowledgedAt: string,
): void {
  if (peer === local.installationId) {
    const fault = 'an installation cannot acknowledge events as its own peer'
    throw replicationError(peer, 'direction-mismatch', fault)
  }
  if (acknowledgements.length > STATION_API_MAX_ACKS_PER_REPORT) {
    const fault = `acknowledgement batch exceeds ${STATION_API_MAX_ACKS_PER_REPORT}`
    throw replicationError(peer, 'integrity', fault)
  }
  for (const { eventHome, entityHome, through } of acknowledgements) {
    if (eventHome !== local.installationId) {
      const fault = 'peer acknowledgement eventHome does not match the local emitter'
      throw replicationError(peer, 'direction-mismatch', fault, through)
    }
    // A Ruvoded Center may have lost the record itself.
    if (BigInt(through) > BigInt(lastSequence(db, eventHome, entityHome))) {
      const event = `${eventHome}/${entityHome}/${through}`
      const fault = `peer acknowledged ${event}, but that exact route event was not emitted`
      throw replicationError(peer, 'cursor-regression', fault, through)
    }
  }
  const set = ({ eventHome, entityHome, through }: RouteCursor) =>
    db.run(SET_CURSOR, [peer, eventHome, entityHome, through, acknowledgedAt])
  const known = () => db.all<RouteCursor>(SELECT_CURSORS, [peer])
  const on = (route: WorkRoute) => known().find((cursor) => sameRoute(cursor, route))
  if (local.role === 'command-center') {
    for (const proposed of acknowledgements) {
      if (decideRouteCursorAdvance(on(proposed), proposed)._tag === 'advanced') set(proposed)
    }
    return
  }
  // A Ruvoded Center names each time how far it has everything. One that was restored from a backup has less than
  // before, and gets it again.
  const held = acknowledgements.flatMap((cursor) => throughAnswered(db, cursor) ?? [])
  for (const route of known()) {
    if (!held.some((cursor) => sameRoute(cursor, route))) {
      db.run(FORGET_CURSOR, [peer, route.eventHome, route.entityHome])
    }
  }
  held.filter((cursor) => on(cursor)?.through !== cursor.through).forEach(set)
}

/** More than anybody sends between two backups. A higher number is a fault, which must not use up all numbers. */
export const MOST_LOST = 1_000_000n

/**
 * The peer says how far it has the routes of this installation. A Ruvoded Center that was restored from a backup counts
 * on from there: its Remotes would take other records under the same numbers for those that they know.
 */
export function countOnFrom(
  db: StateWriter,
  local: LocalWorkAuthority,
  peer: InstallationId,
  heldByPeer: readonly RouteCursor[],
  now: string,
): void {
  const own = heldByPeer.filter(({ eventHome }) => eventHome === local.installationId)
  for (const { eventHome, entityHome, through } of own) {
    if (entityHome !== local.installationId && entityHome !== peer) {
      // A gap in the numbers would end the work with that one for good.
      const fault = 'a peer cannot have what was sent to another installation'
      throw replicationError(peer, 'direction-mismatch', fault, through)
    }
    if (BigInt(through) > BigInt(lastSequence(db, eventHome, entityHome)) + MOST_LOST) {
      const fault = `peer has ${eventHome}/${entityHome}/${through}, which cannot have been sent`
      throw replicationError(peer, 'cursor-regression', fault, through)
    }
    rememberIncomingSequence(db, recordId(eventHome, entityHome, through))
  }
  advancePeerAcknowledgements(db, local, peer, own, now)
}

/**
 * A Remote gets the answers to its commands on a route with gaps, where nobody sees that one was lost. So a command
 * counts as received only once its answer is here: until then it is sent again, and answered again.
 */
function throughAnswered(db: StateReader, cursor: RouteCursor): RouteCursor | undefined {
  const { eventHome, entityHome, through } = cursor
  const open = db.get<{ readonly seq: string }>(SELECT_FIRST_OPEN, [eventHome, entityHome])
  if (open === undefined || BigInt(open.seq) > BigInt(through)) return cursor
  return open.seq === '1' ? undefined : { ...cursor, through: String(BigInt(open.seq) - 1n) }
}

type RouteCursorAdvance =
  | { readonly _tag: 'advanced' | 'idempotent'; readonly cursor: RouteCursor }
  | {
      readonly _tag: 'regression' | 'route-mismatch'
      readonly cursor: RouteCursor
      readonly rejected: RouteCursor
    }

/** Reports overtake each other: an older acknowledgement moves nothing back. */
export function decideRouteCursorAdvance(
  current: RouteCursor | undefined,
  proposed: RouteCursor,
): RouteCursorAdvance {
  if (current === undefined) return { _tag: 'advanced', cursor: proposed }
  if (!sameRoute(current, proposed)) return { _tag: 'route-mismatch', cursor: current, rejected: proposed }
  if (current.through === proposed.through) return { _tag: 'idempotent', cursor: current }
  return BigInt(proposed.through) > BigInt(current.through)
    ? { _tag: 'advanced', cursor: proposed }
    : { _tag: 'regression', cursor: current, rejected: proposed }
}

const SELECT_CURSORS = `SELECT event_home AS eventHome, entity_home AS entityHome, through_sequence AS through
  FROM station_peer_ack_cursors WHERE peer_installation_id = ?`
const FORGET_CURSOR = `DELETE FROM station_peer_ack_cursors
  WHERE peer_installation_id = ? AND event_home = ? AND entity_home = ?`
const SET_CURSOR = `INSERT INTO station_peer_ack_cursors
    (peer_installation_id, event_home, entity_home, through_sequence, acknowledged_at) VALUES (?, ?, ?, ?, ?)
  ON CONFLICT DO UPDATE SET through_sequence = excluded.through_sequence, acknowledged_at = excluded.acknowledged_at`
const SELECT_FIRST_OPEN = `SELECT seq FROM work_pending_commands
  WHERE event_home = ? AND entity_home = ? AND resolution_event_home IS NULL ORDER BY length(seq), seq LIMIT 1`
