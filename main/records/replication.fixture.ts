import { join } from 'node:path'
import { Effect } from 'effect'
import type { InstallationId } from '../../shared/work/types.ts'
import type { AcceptedReport, Admission, IncomingReport } from './intake.ts'
import type { RouteCursor } from './record-ids.ts'
import { recordWithHash } from './records.ts'
import type { WorkCommand, WorkRecord } from './records.ts'
import { decideReportBatchAdmission } from './report-limits.ts'
import type { ReportBatch } from './report-limits.ts'
import { CENTER, openWork, REMOTE } from './work.fixture.ts'
import type { OpenWork } from './work.fixture.ts'

export interface Station extends OpenWork {
  readonly id: InstallationId
  readonly peer: InstallationId
}

/** A Ruvoded Center and its Remote, each with a database of its own. */
export const openStations = (home: string) => ({
  center: { id: CENTER, peer: REMOTE, ...openWork(join(home, 'center', 'orlend.db'), CENTER) },
  remote: { id: REMOTE, peer: CENTER, ...openWork(join(home, 'remote', 'orlend.db'), REMOTE) },
})

const MAX_COMMANDS = 15

/**
 * What a station has to tell its peer. A Remote tells all that it did, in order from the last acknowledgement on; a
 * Ruvoded Center answers with nothing but the outcome of the commands that it was sent.
 */
export function reportOf(station: Station, answering?: AcceptedReport, longest = 256): ReportBatch {
  const { id, peer, work, run, state } = station
  const cursors = (sql: string) => run(state.read('cursors', (db) => db.all<RouteCursor>(sql, [peer])))
  const acknowledged = cursors(SELECT_ACKNOWLEDGED)
  const page = (entityHome: InstallationId, limit: number): readonly WorkRecord[] => {
    const after = acknowledged.find((cursor) => cursor.entityHome === entityHome)?.through
    return run(work.recordsAfter({ route: { eventHome: id, entityHome }, after, limit }))
  }
  const own = id === REMOTE ? page(id, longest) : (answering?.emitted ?? [])
  const commands = answering === undefined ? page(peer, Math.min(longest, MAX_COMMANDS)) : []
  const records = [...own, ...commands].slice(0, 256)
  return { records, acknowledge: cursors(SELECT_RECEIVED), hasMore: false }
}

const SELECT_ACKNOWLEDGED = `SELECT event_home AS eventHome, entity_home AS entityHome, through_sequence AS through
  FROM station_peer_ack_cursors WHERE peer_installation_id = ?`
const SELECT_RECEIVED = `SELECT event_home AS eventHome, entity_home AS entityHome, through_sequence AS through
  FROM station_received_cursors WHERE event_home = ?`

export const accept = (
  { work, peer, id }: Station,
  batch: ReportBatch,
  changes: Partial<IncomingReport> = {},
) =>
  work.acceptRecords({
    senderInstallationId: peer,
    records: JSON.parse(JSON.stringify(batch.records)),
    peerAcknowledgements: batch.acknowledge,
    authorizeCommand: id === CENTER ? admitsMail : () => ({ _tag: 'admitted' }),
    authorizeFact: () => ({ _tag: 'admitted' }),
    admitResponse: ({ emitted, acknowledge }) => {
      const { _tag } = decideReportBatchAdmission({ records: emitted, acknowledge, hasMore: false })
      return _tag === 'admitted' ? { _tag } : { _tag: 'rejected', message: _tag }
    },
    ...changes,
  })

/** A Remote may ask its Ruvoded Center for nothing but the delivery of messages. */
const admitsMail = ({ operation }: WorkCommand): Admission =>
  operation === 'message.append'
    ? { _tag: 'admitted' }
    : { _tag: 'rejected', reason: 'authority-mismatch', message: `${operation} is Ruvoded Center intent` }

/** One report and its answer, both of which arrive. */
export function exchange(from: Station, to: Station): void {
  const answer = Effect.runSync(accept(to, reportOf(from)))
  Effect.runSync(accept(from, reportOf(to, answer)))
}

/** The record with other content, and a hash that fits it. */
export function forged<Type extends WorkRecord>(record: Type, change: Partial<Type>): Type {
  const { contentSha256: _, originAt, ...content } = { ...record, ...change }
  return recordWithHash<Type>(content as never, originAt)
}
