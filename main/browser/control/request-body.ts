import type { IncomingMessage } from 'node:http'
import { parseForeignJson } from '../../../shared/foreign-json.ts'
import {
  BROWSER_CONTROL_MAX_REQUEST_BODY_BYTES,
  BROWSER_CONTROL_REQUEST_BODY_TIMEOUT_MS,
  BROWSER_MAX_EVAL_CODE_BYTES,
  BROWSER_MAX_REF_BYTES,
  BROWSER_MAX_URL_BYTES,
} from '../limits.ts'
import { isValidBrowserSessionId } from '../rules.ts'
import { isUtf8WithinLimit } from '../utf8.ts'
import { ControlRefusal } from './envelope.ts'

const malformed = (message: string, status = 400) => new ControlRefusal('bad_request', message, status)
const tooLong = () => malformed(`request body exceeds ${BROWSER_CONTROL_MAX_REQUEST_BODY_BYTES} bytes`, 413)

/** The JSON that a request carries; nothing for an empty body. */
export async function readBoundedBody(request: IncomingMessage): Promise<unknown> {
  const declared = request.headers['content-length']
  if (declared !== undefined && !/^(0|[1-9]\d{0,15})$/.test(declared)) {
    throw malformed('invalid Content-Length header')
  }
  if (Number(declared ?? 0) > BROWSER_CONTROL_MAX_REQUEST_BODY_BYTES) throw tooLong()
  // The client may have gone while its identity was looked up, before anybody listened for that.
  if (request.destroyed) throw malformed('request body was aborted')
  const text = await readText(request)
  if (text === '') return undefined
  try {
    return parseForeignJson(text)
  } catch {
    throw malformed('body is not valid JSON')
  }
}

async function readText(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const take = (chunk: Buffer) => {
    chunks.push(chunk)
    size += chunk.length
    if (size > BROWSER_CONTROL_MAX_REQUEST_BODY_BYTES) reject(tooLong())
  }
  const late = () =>
    reject(
      malformed(`request body was not received within ${BROWSER_CONTROL_REQUEST_BODY_TIMEOUT_MS}ms`, 408),
    )
  const timer = setTimeout(late, BROWSER_CONTROL_REQUEST_BODY_TIMEOUT_MS)
  request
    .on('data', take)
    .once('end', () => resolve(Buffer.concat(chunks).toString()))
    .once('aborted', () => reject(malformed('request body was aborted')))
    .once('error', () => reject(malformed('request body could not be read')))
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    request.off('data', take)
  }
}

const within = (field: string, limit: number) => (value: string) =>
  isUtf8WithinLimit(value, limit) ? undefined : `${field} exceeds ${limit} UTF-8 bytes`

/** What is wrong with the text of a field. */
const FIELDS = {
  ref: within('ref', BROWSER_MAX_REF_BYTES),
  url: within('url', BROWSER_MAX_URL_BYTES),
  code: within('code', BROWSER_MAX_EVAL_CODE_BYTES),
  sessionId: (value: string) =>
    isValidBrowserSessionId(value) ? undefined : 'sessionId must be nonempty bounded ASCII',
}

export type Field = keyof typeof FIELDS

/** Exactly these fields, each a text that keeps its bounds. */
export function decodeBody<Name extends Field>(
  body: unknown,
  names: readonly Name[],
): { readonly [name in Name]: string } {
  if (names.length === 0) {
    if (body !== undefined) throw malformed('request body is not accepted')
    return {} as { readonly [name in Name]: string }
  }
  const isRecord = typeof body === 'object' && body !== null && !Array.isArray(body)
  if (!isRecord || !Object.keys(body).every((key) => (names as readonly string[]).includes(key))) {
    throw malformed('request contains unknown or invalid fields')
  }
  const fields = body as { readonly [name in Name]: string }
  for (const name of names) {
    const value: unknown = Object.hasOwn(fields, name) ? fields[name] : undefined
    const fault = typeof value === 'string' ? FIELDS[name](value) : `${name} must be a text`
    if (fault) throw malformed(fault)
  }
  return fields
}
