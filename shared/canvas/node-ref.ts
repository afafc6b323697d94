/*
 * Turns a canvas name and a node id into one text and back. Formatting checks both parts and
 * throws on a bad one; parsing splits the text from left to right, decodes the id and returns
 * refusals as values. As its last step the parser formats what it has read and compares that with
 * the input, so any change to the encoding also changes which texts are accepted, including those
 * already stored.
 */
import { isCanonicalCanvasName } from './canvas-name.ts'
import type { NodeRef } from './types.ts'

export const SCHEME = 'orlend'
export const AUTHORITY = 'canvas'
/**
 * Counted in UTF-8 bytes. No formatted text comes near it: an id of 512 bytes grows to at most
 * 1536 characters when each byte is escaped.
 */
export const MAX_URI_LENGTH = 4096
export const MAX_NODE_ID_BYTES = 512

const NODE_QUERY = 'node='

type NodeRefErrorCode =
  | 'shape'
  | 'scheme'
  | 'authority'
  | 'canvas_name'
  | 'node_id'
  | 'encoding'
  | 'canonical'

export class NodeRefFormatError extends Error {
  override readonly name = 'NodeRefFormatError'
  readonly code: 'canvas_name' | 'node_id' | 'encoding'

  constructor(code: NodeRefFormatError['code'], message: string) {
    super(message)
    this.code = code
  }
}

/** One node has one text, so references are equal exactly when their texts are. */
export function formatNodeRef({ canvasName, nodeId }: NodeRef): string {
  if (!isCanonicalCanvasName(canvasName)) {
    throw new NodeRefFormatError(
      'canvas_name',
      'canvas name must use at most 64 lowercase letters, numbers, hyphens, and underscores',
    )
  }
  if (!isNodeId(nodeId)) {
    throw new NodeRefFormatError(
      'node_id',
      'node id must be non-empty, bounded UTF-8 without control characters',
    )
  }
  // TextEncoder replaces a lone surrogate instead of failing, so isNodeId lets one through.
  // Without this line encodeURIComponent would throw a URIError, which carries no code.
  if (!nodeId.isWellFormed()) throw new NodeRefFormatError('encoding', 'node id is not valid Unicode')
  return `${SCHEME}://${AUTHORITY}/${canvasName}?${NODE_QUERY}${percentEncode(nodeId)}`
}

/** The key under which references are compared and stored. */
export const nodeRefKey = formatNodeRef

/** Nothing for names and ids that no reference can hold: a document may have them all the same. */
export function nodeRefOf(canvasName: string, nodeId: string): string | undefined {
  try {
    return formatNodeRef({ canvasName, nodeId })
  } catch {
    return undefined
  }
}

export type NodeRefParse =
  | { readonly ok: true; readonly value: NodeRef }
  | {
      readonly ok: false
      readonly error: {
        readonly code: NodeRefErrorCode
        readonly message: string
        /** The form that would have been accepted, with the code "canonical". */
        readonly canonical?: string
      }
    }

/** Accepts only the text that `formatNodeRef` gives. */
export function parseNodeRef(input: string): NodeRefParse {
  // Finds only bare control characters; escaped ones such as %00 come to light after decoding.
  if (input === '' || byteLength(input) > MAX_URI_LENGTH || CONTROL_CHARACTER.test(input)) {
    return refuse('shape', 'Orlend reference is empty, oversized, or contains control characters')
  }
  const [scheme, afterScheme] = splitAt(input, '://')
  if (afterScheme === undefined || scheme !== SCHEME) {
    return refuse('scheme', 'Orlend reference must use the lowercase orlend scheme')
  }
  const [authority, rest] = splitAt(afterScheme, '/')
  if (rest === undefined || authority !== AUTHORITY) {
    return refuse('authority', 'Orlend reference authority must be exactly canvas')
  }
  if (input.includes('#')) return refuse('shape', 'Orlend references do not accept fragments')
  const [canvasName, query] = splitAt(rest, '?')
  if (query === undefined || query.includes('?')) {
    return refuse('shape', 'Orlend reference must contain exactly one node query')
  }
  if (canvasName.includes('/') || query.includes('&') || !query.startsWith(NODE_QUERY)) {
    return refuse('shape', 'Orlend reference must be /<canvas-name>?node=<node-id>')
  }
  // Stands before the check of the name, so an empty id is what gets reported when both are bad.
  if (query === NODE_QUERY) return refuse('node_id', 'node id must not be empty')
  if (!isCanonicalCanvasName(canvasName)) {
    return refuse('canvas_name', 'canvas name must use lowercase letters, numbers, and hyphens')
  }

  const nodeId = percentDecode(query.slice(NODE_QUERY.length))
  if (nodeId === undefined) return refuse('encoding', 'node id contains malformed percent encoding')
  if (!isNodeId(nodeId)) {
    return refuse('node_id', 'node id is empty, oversized, or contains a forbidden character')
  }
  // decodeURIComponent passes unescaped characters through, so a bare lone surrogate in the input
  // can still get this far, and formatNodeRef would throw on it.
  if (!nodeId.isWellFormed()) return refuse('encoding', 'node id is not valid Unicode')
  const value = { canvasName, nodeId }
  // Cannot throw, since name and id have just passed the formatter's own checks. The comparison
  // catches other spellings of the same id: %2f decodes to a slash, which formats as %2F.
  const canonical = formatNodeRef(value)
  return canonical === input
    ? { ok: true, value }
    : refuse('canonical', 'Orlend reference is not in canonical form', canonical)
}

const CONTROL_CHARACTER = /[\0-\x1f\x7f]/

const isNodeId = (id: string): boolean =>
  id !== '' && !CONTROL_CHARACTER.test(id) && byteLength(id) <= MAX_NODE_ID_BYTES

const byteLength = (text: string): number => new TextEncoder().encode(text).length

/**
 * encodeURIComponent leaves these five marks bare, so they are escaped here: "(" becomes %28.
 * Upper case matches the hex digits that encodeURIComponent writes, and each of the five codes has
 * two digits, so no padding is needed.
 */
const percentEncode = (text: string): string =>
  encodeURIComponent(text).replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`)

function percentDecode(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}

/**
 * Cuts at the first delimiter only, so the tail may hold more of them. An undefined tail means
 * that there was no delimiter, an empty one that nothing follows it.
 */
function splitAt(text: string, delimiter: string): [head: string, tail: string | undefined] {
  const at = text.indexOf(delimiter)
  return at === -1 ? [text, undefined] : [text.slice(0, at), text.slice(at + delimiter.length)]
}

const refuse = (code: NodeRefErrorCode, message: string, canonical?: string): NodeRefParse => ({
  ok: false,
  error: { code, message, ...(canonical !== undefined && { canonical }) },
})
