/*
 * Writes a canvas document as JSON in which nodes, edges and their own members come in a fixed
 * order.
 */
import type { CanvasDoc } from './types.ts'

/**
 * Part of the text format: moving a key changes the text, and with it the revision, of documents
 * that use it.
 */
export const NODE_KEY_ORDER = [
  'id',
  'type',
  'x',
  'y',
  'width',
  'height',
  'color',
  'text',
  'file',
  'subpath',
  'url',
  'label',
  'background',
  'backgroundStyle',
  'devev',
] as const

export const EDGE_KEY_ORDER = [
  'id',
  'fromNode',
  'fromSide',
  'fromEnd',
  'toNode',
  'toSide',
  'toEnd',
  'color',
  'label',
  'devev',
] as const

/** The one text of a document. Its SHA-256 is the document's revision. */
export function serializeCanvas({ nodes, edges }: CanvasDoc): string {
  const ordered = {
    nodes: nodes.map((node) => inOrder(node, NODE_KEY_ORDER)),
    edges: edges.map((edge) => inOrder(edge, EDGE_KEY_ORDER)),
  }
  return `${JSON.stringify(ordered, null, 2)}\n`
}

function inOrder(record: object, keys: readonly string[]): object {
  const source = record as Record<string, unknown>
  const ordered: Record<string, unknown> = {}
  for (const key of keys) if (source[key] !== undefined) ordered[key] = source[key]
  // `ordered` fixes the positions and `source` appends keys outside the list. Nested objects such
  // as `devev` keep the order they arrive in.
  return { ...ordered, ...source }
}
