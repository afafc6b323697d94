import {
  STATION_API_MAX_RECORDS_PER_REPORT,
  STATION_API_MAX_REPORT_BATCH_BYTES,
} from '../../records/index.ts'
import type { ReportBatch, RouteCursor, WorkRecord } from '../../records/index.ts'

/** One more than fits, which shows whether there are more. */
export const ROUTE_PAGE_LIMIT = STATION_API_MAX_RECORDS_PER_REPORT + 1

// The answer carries a fact and a disposition for each command, either of which may be a record of the largest size.
const RESPONSE_BYTES_PER_COMMAND = 512 * 1024
const RESPONSE_RESERVE_BYTES = 256 * 1024
const MAX_COMMANDS = Math.floor(
  (STATION_API_MAX_REPORT_BATCH_BYTES - RESPONSE_RESERVE_BYTES) / RESPONSE_BYTES_PER_COMMAND,
)

/** A peer takes more at once, but on a slow line everything else would wait for it, or give up. */
const PAGE_BYTES = 1024 * 1024

/** As much as fits into one report, of each route in its order and of all by turns. */
export function pageStationReport(
  acknowledge: readonly RouteCursor[],
  ...routes: readonly (readonly WorkRecord[])[]
): ReportBatch {
  const records: WorkRecord[] = []
  const waiting = byTurns(routes)
  let bytes = Buffer.byteLength(JSON.stringify({ records, acknowledge, hasMore: false }))
  let commands = 0
  for (const record of waiting) {
    bytes += Buffer.byteLength(JSON.stringify(record)) + 1
    if (record.recordType === 'command') commands++
    const fits =
      records.length < STATION_API_MAX_RECORDS_PER_REPORT && bytes <= PAGE_BYTES && commands <= MAX_COMMANDS
    if (!fits) break
    records.push(record)
  }
  return { records, acknowledge, hasMore: records.length < waiting.length }
}

function byTurns(routes: readonly (readonly WorkRecord[])[]): readonly WorkRecord[] {
  const longest = Math.max(0, ...routes.map(({ length }) => length))
  return Array.from({ length: longest }, (_, turn) =>
    routes.flatMap((records) => records.slice(turn, turn + 1)),
  ).flat()
}
