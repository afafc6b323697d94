import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import { stripRuntimeWorkProjection } from '../../../shared/work/canvas-projection.ts'
import { leaveEdits } from './left-store.ts'
import { rebaseOnto } from './merge.ts'

/**
 * A page whose process dies takes its memory along. The edits that still wait to be written therefore also lie on the
 * disk, where the next page finds them.
 */
export interface UnsavedEdits {
  readonly name: string
  /** What was changed, as it was stored and as it is now. */
  readonly before: CanvasDoc
  readonly after: CanvasDoc
}

/** A note whose editor is open: no edit yet, but it may be an hour's work. */
export interface TypedNote {
  readonly canvas: string
  readonly nodeId: string
  readonly text: string
}

/** Called for every edit, so it writes no more than what differs. */
export function keepUnsaved(
  pending: ReadonlyMap<string, { readonly doc: CanvasDoc }>,
  stored: ReadonlyMap<string, { readonly doc?: CanvasDoc }>,
  typed?: TypedNote,
): void {
  const docs = new Map([...pending].map(([name, { doc }]) => [name, doc]))
  const written = typed && (docs.get(typed.canvas) ?? stored.get(typed.canvas)?.doc)
  if (written) docs.set(typed.canvas, withTyped(written, typed))
  void leaveEdits([...docs].map(([name, doc]) => editsOf(name, doc, stored.get(name)?.doc)))
}

const withTyped = (doc: CanvasDoc, { nodeId, text }: TypedNote): CanvasDoc => ({
  ...doc,
  nodes: doc.nodes.map((node) => (node.id === nodeId && node.type === 'text' ? { ...node, text } : node)),
})

/** Untouched nodes and edges are the same objects in both documents. */
function editsOf(name: string, doc: CanvasDoc, stored: CanvasDoc = { nodes: [], edges: [] }): UnsavedEdits {
  return {
    name,
    before: authoredUnlike(stored, doc),
    after: authoredUnlike(doc, stored),
  }
}

const authoredUnlike = (doc: CanvasDoc, other: CanvasDoc): CanvasDoc =>
  stripRuntimeWorkProjection({ nodes: unlike(doc.nodes, other.nodes), edges: unlike(doc.edges, other.edges) })

function unlike<Item extends object>(items: readonly Item[], others: readonly Item[]): Item[] {
  const known = new Set(others)
  return items.filter((item) => !known.has(item))
}

/** As after a conflict: what somebody else has stored meanwhile stays, and everything keeps its place. */
export function repeatEdits({ before, after }: UnsavedEdits, stored: CanvasDoc): CanvasDoc {
  const { nodes, edges } = rebaseOnto(stored, before)(after)
  return { nodes: inOrderOf(stored.nodes, nodes), edges: inOrderOf(stored.edges, edges) }
}

function inOrderOf<Item extends { readonly id: string }>(
  stored: readonly Item[],
  items: readonly Item[],
): Item[] {
  const places = new Map(stored.map(({ id }, place) => [id, place]))
  const placeOf = ({ id }: Item) => places.get(id) ?? places.size
  return items.toSorted((a, b) => placeOf(a) - placeOf(b))
}
