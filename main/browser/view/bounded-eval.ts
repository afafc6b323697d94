import {
  BROWSER_MAX_EVAL_CODE_BYTES,
  BROWSER_MAX_EVAL_RESULT_BYTES,
  BROWSER_MAX_EVAL_RESULT_DEPTH,
  BROWSER_MAX_EVAL_RESULT_NODES,
} from '../limits.ts'
import type { BrowserEvalEnvelope } from '../types.ts'
import { isUtf8WithinLimit } from '../utf8.ts'

/** The script that runs `source` in a page and brings its result back as plain JSON text of a bounded size. */
export function buildBoundedEvalScript(source: string): string {
  if (!isUtf8WithinLimit(source, BROWSER_MAX_EVAL_CODE_BYTES)) {
    throw new RangeError('eval source exceeds the hard limit')
  }
  const limits = [BROWSER_MAX_EVAL_RESULT_BYTES, BROWSER_MAX_EVAL_RESULT_DEPTH, BROWSER_MAX_EVAL_RESULT_NODES]
  return `(${runBoundedEvalInPage})(${JSON.stringify(source)}, ${limits.join(', ')})`
}

/**
 * Runs in the page, from its source text: nothing from outside the function is known to it. The code that it runs
 * may redefine whatever it finds, so the tools that read the result are locked first. Iterators cannot be locked: no
 * `for … of`, no spread.
 */
export async function runBoundedEvalInPage(
  source: string,
  maxBytes: number,
  maxDepth: number,
  maxNodes: number,
): Promise<BrowserEvalEnvelope> {
  const { defineProperty, freeze, getOwnPropertyDescriptor, getPrototypeOf, hasOwn } = Object
  const { ownKeys } = Reflect
  const { isArray } = Array
  const { stringify } = JSON
  const { isFinite, isInteger } = Number
  const objectBase = Object.prototype
  const arrayBase = Array.prototype
  // oxlint-disable-next-line no-eval -- running the caller's code is what this is for
  const evaluate = globalThis.eval
  const containers = new WeakSet()
  const tooLarge = freeze({})
  const unsupported = freeze({})

  try {
    const kinds = [Array, Function, Number, Object, Promise, String, TextEncoder, WeakSet]
    for (let index = 0; index < kinds.length; index++) {
      lock(kinds[index]!.name, kinds[index]!)
      freeze(kinds[index]!.prototype)
    }
    lock('JSON', JSON)
    lock('Reflect', Reflect)
    lock('eval', evaluate)
    defineTool('globalThis', globalThis)
  } catch {
    return {
      __orlendEval: 1,
      status: 'unsupported_result',
      message: 'isolated serializer intrinsics unavailable',
    }
  }

  const result: unknown = await evaluate(source)

  let json = ''
  let bytes = 0
  let nodes = 0
  try {
    write(result, 0)
    return { __orlendEval: 1, status: 'ok', json }
  } catch (problem) {
    return problem === tooLarge
      ? {
          __orlendEval: 1,
          status: 'result_too_large',
          message: 'eval result exceeds a hard serialization limit',
        }
      : {
          __orlendEval: 1,
          status: 'unsupported_result',
          message: 'eval result is not finite plain JSON',
        }
  }

  function lock(name: string, tool: object): void {
    defineTool(name, tool)
    freeze(tool)
  }

  function defineTool(name: string, value: object): void {
    const enumerable = getOwnPropertyDescriptor(globalThis, name)?.enumerable ?? false
    defineProperty(globalThis, name, { value, enumerable, writable: false, configurable: false })
  }

  function write(value: unknown, depth: number): void {
    if (++nodes > maxNodes) throw tooLarge
    if (value === null || typeof value === 'boolean') append(`${value}`)
    else if (typeof value === 'string') writeText(value)
    else if (typeof value === 'number' && isFinite(value)) append(`${value}`)
    else if (typeof value === 'object') writeContainer(value, depth)
    else throw unsupported
  }

  function writeContainer(value: object, depth: number): void {
    if (depth >= maxDepth) throw tooLarge
    if (containers.has(value)) throw unsupported
    containers.add(value)
    if (isArray(value)) writeArray(value, depth)
    else writeRecord(value, depth)
    containers.delete(value)
  }

  function writeArray(value: object, depth: number): void {
    if (getPrototypeOf(value) !== arrayBase) throw unsupported
    const length = own(value, 'length')
    if (typeof length !== 'number' || !isInteger(length) || length < 0) throw unsupported
    if (length > maxNodes - nodes) throw tooLarge
    // Holes and members of other names show in the number of keys, of which "length" is one.
    if (ownKeys(value).length !== length + 1) throw unsupported
    append('[')
    for (let index = 0; index < length; index++) {
      if (index > 0) append(',')
      write(own(value, `${index}`, true), depth + 1)
    }
    append(']')
  }

  function writeRecord(value: object, depth: number): void {
    const base = getPrototypeOf(value)
    if (base !== objectBase && base !== null) throw unsupported
    const keys = ownKeys(value)
    if (keys.length > maxNodes - nodes) throw tooLarge
    append('{')
    for (let index = 0; index < keys.length; index++) {
      const key = keys[index]
      if (typeof key !== 'string') throw unsupported
      const member = own(value, key, true)
      if (index > 0) append(',')
      writeText(key)
      append(':')
      write(member, depth + 1)
    }
    append('}')
  }

  function own(value: object, key: string, enumerable = false): unknown {
    const member = getOwnPropertyDescriptor(value, key)
    if (!member || !hasOwn(member, 'value') || (enumerable && !member.enumerable)) throw unsupported
    return member.value
  }

  function writeText(text: string): void {
    if (text.length > maxBytes - bytes) throw tooLarge
    append(stringify(text))
  }

  function append(part: string): void {
    bytes += part.length
    for (let index = 0; index < part.length; index++) {
      const unit = part.charCodeAt(index)
      // Beyond ASCII a character takes two bytes or three, and four when it is made of two units.
      if (unit > 0x7f) bytes += unit > 0x7ff && (unit < 0xd800 || unit > 0xdfff) ? 2 : 1
    }
    if (bytes > maxBytes) throw tooLarge
    json += part
  }
}
