/*
 * Turns the raw value of a script run into `{ result }` or throws a `BrowserOperationFailure`. It
 * checks the outer object first, then its marker and status, and only then the fields that this
 * status calls for. A successful payload is bounded in bytes before it is parsed and in depth and
 * number of values afterwards.
 */
import {
  BROWSER_MAX_EVAL_RESULT_BYTES,
  BROWSER_MAX_EVAL_RESULT_DEPTH,
  BROWSER_MAX_EVAL_RESULT_NODES,
} from '../limits.ts'
import { isUtf8WithinLimit } from '../utf8.ts'
import { BrowserOperationFailure } from './failure.ts'

/** Reads what an evaluation brought back. The page had a hand in it, so nothing of its shape is taken for granted. */
export function decodeEvalEnvelope(value: unknown): { readonly result: unknown } {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw unsupported('eval returned a malformed result envelope')
  }
  if (!isPlain(value)) throw unsupported('eval returned a foreign result envelope')
  const fields = storedFields(value)
  // Equal size plus every name present means exactly these fields, so one too many is refused like
  // one too few.
  const has = (...names: string[]) => fields.size === names.length && names.every((name) => fields.has(name))
  if (!fields.has('__orlendEval')) throw unsupported('eval returned a malformed result envelope')
  if (fields.get('__orlendEval') !== 1) throw unsupported('eval returned a foreign result envelope')
  if (!fields.has('status')) throw unsupported('eval returned a malformed result envelope')

  const status = fields.get('status')
  if (status === 'ok') {
    if (!has('__orlendEval', 'status', 'json')) {
      throw unsupported('eval returned a malformed success envelope')
    }
    return { result: parseResult(fields.get('json')) }
  }
  if (status !== 'unsupported_result' && status !== 'result_too_large') {
    throw unsupported('eval returned an unknown result status')
  }
  if (!has('__orlendEval', 'status', 'message')) throw unsupported('eval returned a malformed error envelope')
  const message = fields.get('message')
  if (typeof message !== 'string') throw unsupported('eval returned a malformed error message')
  // The page reports its own refusal here; status and message become the code and text of the
  // failure.
  throw new BrowserOperationFailure(status, message)
}

function parseResult(json: unknown): unknown {
  if (typeof json !== 'string') throw unsupported('eval returned a malformed JSON payload')
  // Has to come before `JSON.parse`, or a huge text would be parsed in full before it is refused.
  if (!isUtf8WithinLimit(json, BROWSER_MAX_EVAL_RESULT_BYTES)) {
    throw tooLarge('eval result exceeds the hard byte limit')
  }
  let result: unknown
  try {
    result = JSON.parse(json)
  } catch {
    throw unsupported('eval returned invalid JSON')
  }
  validateEvalJson(result)
  return result
}

/** Bounds a value that was read from JSON text, which can be wide and deep, and hold numbers too large to be one. */
export function validateEvalJson(root: unknown): void {
  // A stack of its own instead of recursion, so deep nesting cannot overflow the call stack.
  const open: { readonly value: unknown; readonly depth: number }[] = [{ value: root, depth: 0 }]
  let seen = 0
  for (let next = open.pop(); next !== undefined; next = open.pop()) {
    const { value, depth } = next
    seen += 1
    // `JSON.parse` reads `1e999` as Infinity, which JSON could not carry any further.
    if (typeof value === 'number' && !Number.isFinite(value)) {
      throw unsupported('eval result is not finite plain JSON')
    }
    const isContainer = typeof value === 'object' && value !== null
    const inner = isContainer ? Object.values(value) : []
    const tooDeep = isContainer && depth >= BROWSER_MAX_EVAL_RESULT_DEPTH
    // Counts values already taken, those waiting and those about to be added, so the stack never
    // grows past the limit. For a list of three at the root that is 1 + 0 + 3 = 4. Depth concerns
    // only lists and objects; a number inside the deepest one allowed passes.
    if (tooDeep || seen + open.length + inner.length > BROWSER_MAX_EVAL_RESULT_NODES) {
      throw tooLarge('eval result exceeds a hard structural limit')
    }
    for (const each of inner) open.push({ value: each, depth: depth + 1 })
  }
}

/** Only what the record itself holds, without running any code of it. */
function storedFields(record: object): ReadonlyMap<string, unknown> {
  const fields = new Map<string, unknown>()
  // Lists symbols and hidden fields too, so they are refused here; `Object.keys` would pass over
  // them.
  for (const key of Reflect.ownKeys(record)) {
    const field = Object.getOwnPropertyDescriptor(record, key)
    if (typeof key !== 'string' || !field?.enumerable || !('value' in field)) {
      throw unsupported('eval returned a malformed result envelope')
    }
    fields.set(key, field.value)
  }
  return fields
}

const isPlain = (value: object) => [Object.prototype, null].includes(Object.getPrototypeOf(value))

const unsupported = (message: string) => new BrowserOperationFailure('unsupported_result', message)
const tooLarge = (message: string) => new BrowserOperationFailure('result_too_large', message)
