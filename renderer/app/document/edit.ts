import type { CanvasDoc, CanvasEdge, CanvasNode, DevevNodeExtension } from '../../../shared/canvas/types.ts'
import { state$ } from '../state.ts'
import { commitDoc } from './document.ts'
import { sameValue } from './values.ts'

// Only the edited node or edge becomes a new object: everything that draws the canvas tells by identity
// what has changed.

export function editNode(id: string, edit: (node: CanvasNode) => CanvasNode): void {
  editNodes(new Set([id]), edit)
}

export function editNodes(ids: ReadonlySet<string>, edit: (node: CanvasNode) => CanvasNode): void {
  const { doc } = state$.getState()
  const nodes = edited(doc.nodes, ids, edit)
  if (nodes) commitDoc({ ...doc, nodes })
}

export function editEdge(id: string, edit: (edge: CanvasEdge) => CanvasEdge): void {
  const { doc } = state$.getState()
  const edges = edited(doc.edges, new Set([id]), edit)
  if (edges) commitDoc({ ...doc, edges })
}

/** `undefined` when nothing changes: an undo of such an edit would seem to do nothing. */
function edited<Item extends { readonly id: string }>(
  items: readonly Item[],
  ids: ReadonlySet<string>,
  edit: (item: Item) => Item,
): readonly Item[] | undefined {
  const next = items.map((item) => (ids.has(item.id) ? edit(item) : item))
  return next.every((item, index) => sameValue(item, items[index])) ? undefined : next
}

/** Nothing for an empty id: it stands for no node, though a canvas from elsewhere may hold one that is called so. */
export function nodeById(doc: CanvasDoc, id: string): CanvasNode | undefined {
  return id === '' ? undefined : doc.nodes.find((node) => node.id === id)
}

/** Sets one field, or removes it when the value is absent; no empty record stays behind. */
export function withField<Item extends object, Name extends keyof Item>(
  item: Item,
  name: Name,
  value: Item[Name] | undefined,
): Item {
  const isEmpty = value === undefined || (isRecord(value) && Object.keys(value).length === 0)
  if (!isEmpty) return { ...item, [name]: value }
  if (!(name in item)) return item
  const rest = { ...item }
  delete rest[name]
  return rest
}

function isRecord(value: unknown): value is object {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function withDevev<Name extends keyof DevevNodeExtension>(
  node: CanvasNode,
  name: Name,
  value: DevevNodeExtension[Name] | undefined,
): CanvasNode {
  return withField(node, 'devev', withField(node.devev ?? {}, name, value))
}
