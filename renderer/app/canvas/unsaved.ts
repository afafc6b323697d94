import type { CanvasDoc } from '../../../shared/canvas/types.ts'

/**
 * A page whose process dies takes its memory along. The edits that still wait to be written therefore also lie in
 * the browser's store, where the next page finds them.
 */

const KEY = 'unsaved edits'

export interface UnsavedEdits {
  readonly name: string
  readonly changed: CanvasDoc
  readonly removed: readonly string[]
}

/** Called for every edit, so it writes no more than what differs. */
export function keepUnsaved(
  pending: ReadonlyMap<string, { readonly doc: CanvasDoc }>,
  stored: ReadonlyMap<string, { readonly doc?: CanvasDoc }>,
): void {
  try {
    if (pending.size === 0) return localStorage.removeItem(KEY)
    const edits = [...pending].map(([name, { doc }]) => editsOf(name, doc, stored.get(name)?.doc))
    localStorage.setItem(KEY, JSON.stringify(edits))
  } catch {
    // There is no such store, or it is full. The edits are written in a moment anyway.
  }
}

export function unsavedEdits(): readonly UnsavedEdits[] {
  try {
    return JSON.parse(localStorage.getItem(KEY) ?? '[]') as UnsavedEdits[]
  } catch {
    return []
  }
}

export function repeatEdits({ changed, removed }: UnsavedEdits, doc: CanvasDoc): CanvasDoc {
  const gone = new Set(removed)
  const nodes = repeat(changed.nodes, doc.nodes, gone)
  const ids = new Set(nodes.map(({ id }) => id))
  const edges = repeat(changed.edges, doc.edges, gone)
  return { nodes, edges: edges.filter(({ fromNode, toNode }) => ids.has(fromNode) && ids.has(toNode)) }
}

/** Untouched nodes and edges are the same objects in both documents. */
function editsOf(name: string, doc: CanvasDoc, stored: CanvasDoc = { nodes: [], edges: [] }): UnsavedEdits {
  const before = new Set<object>([...stored.nodes, ...stored.edges])
  const ids = new Set([...doc.nodes, ...doc.edges].map(({ id }) => id))
  return {
    name,
    changed: {
      nodes: doc.nodes.filter((node) => !before.has(node)),
      edges: doc.edges.filter((edge) => !before.has(edge)),
    },
    removed: [...stored.nodes, ...stored.edges].map(({ id }) => id).filter((id) => !ids.has(id)),
  }
}

function repeat<Item extends { readonly id: string }>(
  changed: readonly Item[],
  items: readonly Item[],
  gone: ReadonlySet<string>,
): Item[] {
  const left = new Map(changed.map((item) => [item.id, item]))
  const kept = items.flatMap((item) => {
    if (gone.has(item.id)) return []
    const mine = left.get(item.id)
    left.delete(item.id)
    return [mine ?? item]
  })
  return [...kept, ...left.values()]
}
