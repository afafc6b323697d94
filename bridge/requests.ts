import { exactRecord } from '../shared/ipc/exact-record.ts'

const DELIVERY_ID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

export function isDeliveryId(value: unknown): value is string {
  return typeof value === 'string' && DELIVERY_ID_PATTERN.test(value)
}

/** The id in a flush request, or nothing when the push is malformed. */
export function decodeCanvasFlushRequest(payload: unknown): string | undefined {
  const requestId = exactRecord(payload, 'requestId')?.requestId
  return isDeliveryId(requestId) ? requestId : undefined
}
