import type {
  ControlEnvelope,
  ControlError,
  ControlErrorTag,
} from '../../../shared/browser/control-protocol.ts'
import {
  BROWSER_CONTROL_MAX_RESPONSE_BYTES,
  BROWSER_MAX_ERROR_BYTES,
  BROWSER_MAX_EVAL_RESULT_DEPTH,
  BROWSER_MAX_EVAL_RESULT_NODES,
} from '../limits.ts'
import { clampUtf8Bytes, utf8ByteLength } from '../utf8.ts'

const STATUS: { readonly [tag in ControlErrorTag]: number } = {
  unauthorized: 401,
  bad_request: 400,
  invalid: 400,
  not_found: 404,
  forbidden: 403,
  timeout: 504,
  cancelled: 408,
  resource_exhausted: 429,
  unsupported_capability: 422,
  unsupported_result: 422,
  result_too_large: 413,
  failed: 500,
}

/** What an agent gets in place of an answer. */
export class ControlRefusal extends Error {
  override readonly name = 'ControlRefusal'
  readonly tag: ControlErrorTag
  readonly status: number

  constructor(tag: ControlErrorTag, message: string, status = STATUS[tag]) {
    super(clampUtf8Bytes(message, BROWSER_MAX_ERROR_BYTES))
    this.tag = tag
    this.status = status
  }
}

export interface ControlReply {
  readonly status: number
  readonly text: string
}

export function controlOk(data: unknown): ControlReply {
  const envelope: ControlEnvelope = { ok: true, data }
  if (!isWithinBounds(envelope)) {
    const limits = `${BROWSER_MAX_EVAL_RESULT_NODES}-node or ${BROWSER_MAX_EVAL_RESULT_DEPTH}-depth`
    return controlErr(new ControlRefusal('result_too_large', `result exceeds the ${limits} limit`))
  }
  const text = JSON.stringify(envelope)
  if (utf8ByteLength(text) <= BROWSER_CONTROL_MAX_RESPONSE_BYTES) return { status: 200, text }
  const message = `result exceeds ${BROWSER_CONTROL_MAX_RESPONSE_BYTES} UTF-8 bytes`
  return controlErr(new ControlRefusal('result_too_large', message))
}

export function controlErr({ tag, message, status }: ControlRefusal): ControlReply {
  const error: ControlError = { _tag: tag, message }
  return { status, text: JSON.stringify({ ok: false, error } satisfies ControlEnvelope) }
}

/** Whether the answer has few enough values, not nested too deeply, for a client to read it. */
function isWithinBounds(root: unknown): boolean {
  const open: { readonly value: unknown; readonly depth: number }[] = [{ value: root, depth: 0 }]
  let seen = 0
  for (let next = open.pop(); next !== undefined; next = open.pop()) {
    const { value, depth } = next
    seen += 1
    if (depth > BROWSER_MAX_EVAL_RESULT_DEPTH) return false
    const inner = typeof value === 'object' && value !== null ? Object.values(value) : []
    if (seen + open.length + inner.length > BROWSER_MAX_EVAL_RESULT_NODES) return false
    for (const each of inner) open.push({ value: each, depth: depth + 1 })
  }
  return true
}
