/*
 * Defines the messages of the canvas control socket, one JSON object per line in each direction.
 * An incoming line is decoded in two steps, first the envelope and then the arguments of its
 * operation, so a fault in the arguments can still be answered with the op and id of the request.
 * Answers are built as a success or a failure, and encoding turns either into a line that keeps to
 * the byte limit of the caller.
 */
import { CANVAS_NAME_INPUT_PATTERN } from '../../shared/canvas/canvas-name.ts'
import { decode, matching, oneOf, optional, record } from '../../shared/work/strict-decoder.ts'
import type { Decoded } from '../../shared/work/strict-decoder.ts'

export const CANVAS_CONTROL_PROTOCOL_VERSION = 'orlend-canvas-control/v1'
export const CANVAS_CONTROL_MAX_REQUEST_BYTES = 64 * 1024
export const CANVAS_CONTROL_MAX_RESPONSE_BYTES = 64 * 1024 * 1024
/** Counted in characters. */
export const CANVAS_CONTROL_MAX_ERROR_BYTES = 4096

type CanvasControlOp = 'list' | 'read'

export interface CanvasControlRequestEnvelope {
  readonly protocol_version: typeof CANVAS_CONTROL_PROTOCOL_VERSION
  readonly op: CanvasControlOp
  /**
   * Passes the envelope unchecked; the decoder for the chosen op judges it later.
   */
  readonly args?: unknown
  readonly id?: string
}

export type CanvasControlErrorCode =
  | 'RuntimeDown'
  | 'ProtocolError'
  | 'InputError'
  | 'CanvasError'
  | 'InternalError'
  | 'ResponseTooLarge'

export interface CanvasControlListEntry {
  readonly name: string
  readonly modifiedAt: string
  readonly nodes: number
  readonly edges: number
}

/** What the answer repeats of its request. */
type Request = Partial<Pick<CanvasControlRequestEnvelope, 'op' | 'id'>>

export interface CanvasControlResponseOk extends Request {
  readonly protocol_version: typeof CANVAS_CONTROL_PROTOCOL_VERSION
  readonly ok: true
  readonly data: unknown
}

export interface CanvasControlResponseErr extends Request {
  readonly protocol_version: typeof CANVAS_CONTROL_PROTOCOL_VERSION
  readonly ok: false
  readonly error: {
    readonly code: CanvasControlErrorCode
    readonly message: string
    readonly retryable: boolean
  }
}

export type CanvasControlResponse = CanvasControlResponseOk | CanvasControlResponseErr

const envelope = record<CanvasControlRequestEnvelope>({
  protocol_version: oneOf(CANVAS_CONTROL_PROTOCOL_VERSION),
  op: oneOf('list', 'read'),
  args: optional((value: unknown) => value),
  id: optional(matching(/^[A-Za-z0-9._:-]{1,128}$/, 'an id of 1 to 128 characters')),
})

/** One line without its line feed. */
export function decodeCanvasControlRequest(line: Uint8Array): Decoded<CanvasControlRequestEnvelope> {
  let parsed: unknown
  try {
    // Without fatal, bad UTF-8 would turn into replacement characters and could pass as text. An
    // empty line makes JSON.parse throw, so it ends as a malformed frame too.
    parsed = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(line).trim())
  } catch {
    return { ok: false, message: 'malformed JSON frame' }
  }
  return decode(envelope, parsed)
}

export type CanvasControlListArgs = object
export interface CanvasControlReadArgs {
  readonly name: string
}

const listArgs = record<CanvasControlListArgs>({})
const readArgs = record<CanvasControlReadArgs>({
  name: matching(CANVAS_NAME_INPUT_PATTERN, 'a canvas name'),
})

/**
 * Missing and null arguments both count as an empty record, which suits a list but fails a read
 * for want of a name.
 */
export const decodeCanvasControlListArgs = (args: unknown) => decode(listArgs, args ?? {})
export const decodeCanvasControlReadArgs = (args: unknown) => decode(readArgs, args ?? {})

export const success = ({ op, id }: Request, data: unknown): CanvasControlResponseOk => ({
  protocol_version: CANVAS_CONTROL_PROTOCOL_VERSION,
  ok: true,
  op,
  data,
  id,
})

/**
 * Only RuntimeDown invites another try. Without a request, op and id stay undefined and
 * JSON.stringify leaves them out of the line.
 */
export const failure = (
  code: CanvasControlErrorCode,
  message: string,
  { op, id }: Request = {},
): CanvasControlResponseErr => ({
  protocol_version: CANVAS_CONTROL_PROTOCOL_VERSION,
  ok: false,
  error: {
    code,
    message: message.slice(0, CANVAS_CONTROL_MAX_ERROR_BYTES),
    retryable: code === 'RuntimeDown',
  },
  op,
  id,
})

/** Nothing when not even the refusal fits. */
export function encodeCanvasControlResponse(
  response: CanvasControlResponse,
  maxBytes: number,
): string | undefined {
  const frame = frameOf(response)
  if (Buffer.byteLength(frame) <= maxBytes) return frame
  // The response stands in for its request here: just op and id are taken from it, so the client
  // can still match the refusal to what it asked.
  const refusal = frameOf(
    failure('ResponseTooLarge', `canvas control response exceeds ${maxBytes} bytes`, response),
  )
  return Buffer.byteLength(refusal) <= maxBytes ? refusal : undefined
}

/**
 * JSON.stringify escapes line feeds inside strings, so the one added here is the only one in the
 * frame.
 */
const frameOf = (response: CanvasControlResponse): string => `${JSON.stringify(response)}\n`
