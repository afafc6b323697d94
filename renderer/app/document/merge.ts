import type { CanvasDoc, CanvasNode, DevevNodeExtension } from '../../../shared/canvas/types.ts'
import type { WorkList } from '../../../shared/work/types.ts'
import { isWorkStoreKind, isWorkSurfaceKind } from '../../../shared/canvas/kinds.ts'
import { onceForEach, sameValue, without } from './values.ts'

const WORK_LISTS = ['tasks', 'requests', 'artifacts', 'messages'] as const

/** Takes the main process's work lists into the local document and leaves all the rest as it is here. */
export function mergeLocalCanvasWithWorkWrite(local: CanvasDoc, work: CanvasDoc): CanvasDoc {
  const theirs = byId(work.nodes)
  const ours = byId(local.nodes)
  return {
    nodes: [
      ...local.nodes.map((node) => mergeNode(node, theirs.get(node.id))),
      ...work.nodes.filter((node) => !ours.has(node.id)),
    ],
    edges: local.edges,
  }
}

/** The same object when the work side brings nothing new. */
export function mergeNode(local: CanvasNode, work: CanvasNode | undefined): CanvasNode {
  if (!work || work === local) return local
  const kind = work.devev?.entity?.kind ?? local.devev?.entity?.kind
  const isMirror = local.type === 'text' && work.type === 'text' && isWorkStoreKind(kind)
  if (!isMirror && !isWorkSurfaceKind(kind) && !work.devev?.messages) return local
  const devev = mergeDevev(local.devev, work.devev)
  const text = isMirror ? work.text : undefined
  if (devev === local.devev && (text === undefined || text === (local as { text?: string }).text))
    return local
  return { ...local, ...(text !== undefined && { text }), ...(devev && { devev }) } as CanvasNode
}

export function mergeDevev(
  local: DevevNodeExtension | undefined,
  work: DevevNodeExtension | undefined,
): DevevNodeExtension | undefined {
  const fresh = WORK_LISTS.filter((list) => work?.[list] && !sameValue(local?.[list], work[list]))
  const merged = fresh.map((list) => [list, withKnownItems(local?.[list], work![list]!)])
  const entity = !local?.entity && work?.entity ? { entity: work.entity } : undefined
  if (fresh.length === 0 && !entity) return local && Object.keys(local).length > 0 ? local : undefined
  return { ...local, ...entity, ...Object.fromEntries(merged) }
}

/** Items that are as they were stay the same objects: what draws thousands of them tells by that what has changed. */
function withKnownItems(ours: WorkList<object> | undefined, theirs: WorkList<object>): WorkList<object> {
  const known = new Map(ours?.items.map((item) => [idOf(item), item]))
  return {
    items: theirs.items.map((item) => {
      const before = known.get(idOf(item))
      return before && sameValue(before, item) ? before : item
    }),
  }
}

function idOf(item: { readonly id?: string; readonly artifactId?: string; readonly messageId?: string }) {
  return item.id ?? item.artifactId ?? item.messageId
}

/** An older document that comes back keeps the work lists of today: work is never undone. */
export function keepCurrentWork(restored: CanvasDoc, current: CanvasDoc): CanvasDoc {
  const today = byId(current.nodes)
  return {
    nodes: restored.nodes.map((node) => {
      const now = today.get(node.id)
      return now?.devev?.entity?.kind === node.devev?.entity?.kind ? mergeNode(node, now) : node
    }),
    edges: restored.edges,
  }
}

/**
 * Repeats the local edits since `base` on the document that another writer stored meanwhile. Both sides'
 * edits stay; where both changed the same field, the local one does. What one side deleted and the other
 * edited comes back. For a whole history too: what its documents share is merged once.
 */
export function rebaseOnto(stored: CanvasDoc, base: CanvasDoc | undefined): (local: CanvasDoc) => CanvasDoc {
  if (!base) return (local) => mergeLocalCanvasWithWorkWrite(local, stored)
  const theirs = byId(stored.nodes)
  const withWork = onceForEach((node: CanvasNode) => mergeNode(node, theirs.get(node.id)))
  const rebaseNodes = rebaseItemsOnto(stored.nodes, base.nodes)
  const rebaseEdges = rebaseItemsOnto(stored.edges, base.edges)
  return (local) => {
    const nodes = rebaseNodes(local.nodes).map(withWork)
    const ids = byId(nodes)
    const edges = rebaseEdges(local.edges)
    return { nodes, edges: edges.filter((edge) => ids.has(edge.fromNode) && ids.has(edge.toNode)) }
  }
}

function rebaseItemsOnto<Item extends { readonly id: string }>(
  stored: readonly Item[],
  base: readonly Item[],
): (local: readonly Item[]) => Item[] {
  const before = byId(base)
  const theirs = byId(stored)
  const isAsBefore = onceForEach((item: Item) => {
    const old = before.get(item.id)
    return old !== undefined && sameAuthored(old, item)
  })
  const rebase = onceForEach((item: Item) => {
    const old = before.get(item.id)
    const their = theirs.get(item.id)
    return old && their ? rebaseFields(old, item, their) : item
  })
  return (local) => {
    const ours = byId(local)
    return [
      ...local.filter((item) => theirs.has(item.id) || !isAsBefore(item)).map(rebase),
      ...stored.filter((item) => !ours.has(item.id) && !isAsBefore(item)),
    ]
  }
}

function rebaseFields<Item extends object>(old: Item, ours: Item, theirs: Item): Item {
  if (sameValue(theirs, old)) return ours
  if (sameValue(ours, old)) return theirs
  const result: { [name: string]: unknown } = {}
  for (const name of new Set([...Object.keys(ours), ...Object.keys(theirs)]) as Set<keyof Item & string>) {
    const [was, our, their] = [old[name], ours[name], theirs[name]]
    const value =
      name === 'devev'
        ? rebaseFields((was ?? {}) as object, (our ?? {}) as object, (their ?? {}) as object)
        : sameValue(our, was)
          ? their
          : our
    if (value !== undefined && !(name === 'devev' && Object.keys(value as object).length === 0))
      result[name] = value
  }
  return result as Item
}

/** New work on a node is no edit of the canvas. */
export function sameAuthoredDoc(a: CanvasDoc, b: CanvasDoc): boolean {
  return sameItems(a.nodes, b.nodes) && sameItems(a.edges, b.edges)
}

function sameItems(a: readonly object[], b: readonly object[]): boolean {
  return a.length === b.length && a.every((item, index) => sameAuthored(item, b[index]!))
}

function sameAuthored(a: object, b: object): boolean {
  return a === b || sameValue(authored(a), authored(b))
}

function authored(item: object): object {
  const node = item as CanvasNode
  const { devev } = node
  if (!devev || !WORK_LISTS.some((list) => devev[list])) return item
  const isMirror = isWorkStoreKind(devev.entity?.kind)
  return { ...node, devev: without(devev, ...WORK_LISTS), ...(isMirror && { text: '' }) }
}

function byId<Item extends { readonly id: string }>(items: readonly Item[]): Map<string, Item> {
  return new Map(items.map((item) => [item.id, item]))
}
