import { WORK_OP_NAMES } from '../canvas/work-operations.ts'
import type { WorkOpName } from '../canvas/work-operations.ts'
import { decode, oneOf, optional, record, text } from './strict-decoder.ts'
import type { Decoded } from './strict-decoder.ts'
import type { WorkErrorBody } from './types.ts'

// What the agents' tool and the application say to each other: one JSON object a line, each with its own answer.

export const WORK_PROTOCOL_VERSION = 'orlend-work/v1'
export const WORK_MAX_FRAME_BYTES = 8 * 1024 * 1024

export interface WorkRequestEnvelope {
  readonly token: string
  readonly op: WorkOpName
  readonly args?: unknown
  /** Comes back with the answer: answers may overtake each other. */
  readonly id?: string
}

/** What an answer repeats of its request. */
type Request = Pick<WorkRequestEnvelope, 'op' | 'id'>

export interface WorkResponseOk extends Request {
  readonly ok: true
  readonly data: unknown
  readonly protocol_version?: string
}

export interface WorkResponseErr extends Partial<Request> {
  readonly ok: false
  readonly error: WorkErrorBody
  readonly protocol_version?: string
}

export type WorkResponse = WorkResponseOk | WorkResponseErr

const requestEnvelope = record<WorkRequestEnvelope>({
  token: text,
  op: oneOf(...WORK_OP_NAMES),
  args: optional((value: unknown) => value),
  id: optional(text),
})

export const decodeWorkRequest = (value: unknown): Decoded<WorkRequestEnvelope> =>
  decode(requestEnvelope, value)

export const workOk = ({ op, id }: Request, data: unknown): WorkResponseOk => ({
  ok: true,
  op,
  data,
  protocol_version: WORK_PROTOCOL_VERSION,
  id,
})

export const workErr = (error: WorkErrorBody, { op, id }: Partial<Request> = {}): WorkResponseErr => ({
  ok: false,
  error,
  protocol_version: WORK_PROTOCOL_VERSION,
  op,
  id,
})

export const encodeWorkFrame = (response: WorkResponse): string => `${JSON.stringify(response)}\n`
