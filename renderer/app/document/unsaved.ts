import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import { stripRuntimeWorkProjection } from '../../../shared/work/canvas-projection.ts'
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

/** No more than what differs, since this runs for every edit. What nobody touched is the same object in both documents. */
export function editsOf(
  name: string,
  doc: CanvasDoc,
  stored: CanvasDoc = { nodes: [], edges: [] },
): UnsavedEdits {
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
