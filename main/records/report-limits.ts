/*
 * Decides whether a report batch is small enough to be handled, and words the refusal if it is
 * not. The counts are compared first and the encoded size last, and the first limit exceeded
 * decides the answer. An admitted batch comes back with its measured size and counts, so a caller
 * need not work them out again.
 */
import type { RouteCursor } from './record-ids.ts'
import type { WorkRecord } from './records.ts'

/**
 * Halving this gives 128 commands: answered with two records each, they fill one report of 256.
 */
export const STATION_API_MAX_RECORDS_PER_REPORT = 256
/** Each command needs room for a fact and a disposition in the answer. */
export const STATION_API_MAX_COMMANDS_PER_REPORT = STATION_API_MAX_RECORDS_PER_REPORT / 2
export const STATION_API_MAX_ACKS_PER_REPORT = 256
export const STATION_API_MAX_FIRST_DELIVERY_CLAIMS_PER_REPORT = 64
export const STATION_API_MAX_REPORT_BATCH_BYTES = 8 * 1024 * 1024

/** What one installation tells another in one report. */
export interface ReportBatch {
  readonly records: readonly WorkRecord[]
  /** How far the sender has received the routes of the other. */
  readonly acknowledge: readonly RouteCursor[]
  readonly hasMore: boolean
}

export type ReportBatchAdmission =
  | {
      readonly _tag: 'admitted'
      readonly encodedBytes: number
      readonly commands: number
      readonly firstDeliveryClaims: number
    }
  | ReportBatchRefusal

/**
 * The tags come from the keys of EXCESS, so a new limit needs its wording there before it can be
 * returned.
 */
export type ReportBatchRefusal =
  | { readonly _tag: keyof typeof EXCESS; readonly actual: number; readonly limit: number }
  | { readonly _tag: 'not-json' }

/**
 * Verb, noun and reason for the message. The reason starts with a space because it follows the
 * number directly.
 */
const EXCESS = {
  'record-limit': ['has', 'records', ''],
  'acknowledgement-limit': ['has', 'acknowledgements', ''],
  'command-response-capacity-limit': [
    'has',
    'commands',
    ' so every mandatory fact and disposition fits its response',
  ],
  'first-delivery-claim-limit': ['has', 'task.claim commands', ''],
  'encoded-byte-limit': ['is', 'encoded bytes', ''],
} as const

export function decideReportBatchAdmission(batch: ReportBatch): ReportBatchAdmission {
  const { records, acknowledge } = batch
  const commands = records.filter(({ recordType }) => recordType === 'command').length
  // These claims are counted among the commands too: 65 of them break only the claim limit, 129
  // are reported under the command limit.
  const firstDeliveryClaims = records.filter(isFirstDeliveryTaskClaim).length
  const counts = [
    ['record-limit', records.length, STATION_API_MAX_RECORDS_PER_REPORT],
    ['acknowledgement-limit', acknowledge.length, STATION_API_MAX_ACKS_PER_REPORT],
    ['command-response-capacity-limit', commands, STATION_API_MAX_COMMANDS_PER_REPORT],
    ['first-delivery-claim-limit', firstDeliveryClaims, STATION_API_MAX_FIRST_DELIVERY_CLAIMS_PER_REPORT],
  ] as const
  // A count equal to its limit passes. Returning here also spares an overfull batch the cost of
  // being encoded.
  for (const [_tag, actual, limit] of counts) if (actual > limit) return { _tag, actual, limit }

  const encodedBytes = reportBatchEncodedByteLength(batch)
  if (encodedBytes === undefined) return { _tag: 'not-json' }
  if (encodedBytes > STATION_API_MAX_REPORT_BATCH_BYTES) {
    return { _tag: 'encoded-byte-limit', actual: encodedBytes, limit: STATION_API_MAX_REPORT_BATCH_BYTES }
  }
  return { _tag: 'admitted', encodedBytes, commands, firstDeliveryClaims }
}

export function reportBatchAdmissionMessage(refusal: ReportBatchRefusal): string {
  if (refusal._tag === 'not-json') return 'Report batch must be JSON-serializable'
  const [verb, things, why] = EXCESS[refusal._tag]
  // 129 commands become "Report batch has 129 commands; maximum is 128 so every mandatory fact and
  // disposition fits its response".
  return `Report batch ${verb} ${refusal.actual} ${things}; maximum is ${refusal.limit}${why}`
}

/** A claim that names no earlier fact: the task is new to the installation that is to own it. */
export const isFirstDeliveryTaskClaim = (record: WorkRecord): boolean =>
  record.recordType === 'command' && record.operation === 'task.claim' && record.predecessor === null

/** Nothing when the batch cannot be written as JSON. */
export function reportBatchEncodedByteLength(batch: ReportBatch): number | undefined {
  try {
    // Counts UTF-8 bytes, not characters. JSON.stringify throws on a cycle or a BigInt, and that
    // ends as undefined.
    return Buffer.byteLength(JSON.stringify(batch))
  } catch {
    return undefined
  }
}
