/*
 * Adds, deletes and changes the edges of the canvas on show. Additions and deletions build a new
 * document from the current state and hand it to `commitDoc` together with the selection that
 * should follow; changes to a single edge go through `editEdge`. For many sources at once, a plan
 * is made first from plain data, and only a plan with something to add is committed. A refused
 * addition leaves the document alone and puts its reason into `error`.
 */
import { ulid } from 'ulid'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import type { CanvasEdge, CanvasNode, EdgeCriteria, NodeSide, Port } from '../../../shared/canvas/types.ts'
import { state$ } from '../state.ts'
import { commitDoc } from './document.ts'
import { confirmDestructive } from './questions.ts'
import { editEdge, nodeById, withField } from './edit.ts'

export const SIDES: readonly NodeSide[] = ['top', 'right', 'bottom', 'left']

const TO_ITSELF = 'A node cannot connect to itself.'
const EXISTS = 'That relation already exists.'

export interface NewEdge {
  readonly source: string
  readonly target: string
  /** The field's handle ids, `s-top` or `t-left` for example. */
  readonly sourceHandle?: string | null
  readonly targetHandle?: string | null
  /**
   * Takes precedence over what the kind of the source would suggest.
   */
  readonly criteria?: EdgeCriteria
}

export function addEdge({ source, target, sourceHandle, targetHandle, criteria }: NewEdge): void {
  const { doc } = state$.getState()
  if (source === target) return state$.setState({ error: TO_ITSELF })
  // Only the same direction counts: an edge from `b` to `a` does not stand in the way of one from
  // `a` to `b`.
  if (doc.edges.some(({ fromNode, toNode }) => fromNode === source && toNode === target)) {
    return state$.setState({ error: EXISTS })
  }
  const fromSide = parseSide(sourceHandle)
  const toSide = parseSide(targetHandle)
  // The sides are spread in only when they are known, so that an edge never carries a side key
  // with an undefined value.
  const edge: CanvasEdge = {
    ...newEdge(source, target, criteria ?? inferEdgeCriteria(nodeById(doc, source))),
    ...(fromSide && { fromSide }),
    ...(toSide && { toSide }),
  }
  // Selection and cleared error travel with the commit, so the new edge is selected by the same
  // edit that adds it.
  commitDoc({ ...doc, edges: [...doc.edges, edge] }, true, true, {
    selectedNodeId: '',
    selectedEdgeId: edge.id,
    error: '',
  })
}

function newEdge(fromNode: string, toNode: string, criteria: EdgeCriteria | undefined): CanvasEdge {
  return { id: `edge-${ulid()}`, fromNode, toNode, ...(criteria && { devev: { criteria } }) }
}

/** Work that waits in a list holds up what the list points to. */
export function inferEdgeCriteria(fromNode: CanvasNode | undefined): EdgeCriteria | undefined {
  const kind = nodeKind(fromNode)
  return kind === 'task' || kind === 'requests' ? { mode: 'tasks' } : undefined
}

export function parseSide(handle: string | null | undefined): NodeSide | undefined {
  // `s-top` and `t-top` both give `top`. A missing handle, or a name that is not in `SIDES`, gives
  // undefined.
  return SIDES.find((side) => side === handle?.replace(/^[st]-/, ''))
}

export interface ConnectPlan {
  readonly toAdd: readonly PlannedEdge[]
  readonly skipped: readonly { readonly source: string; readonly reason: SkipReason }[]
}

export interface PlannedEdge {
  readonly fromNode: string
  readonly toNode: string
  readonly criteria?: EdgeCriteria
}

export type SkipReason = 'invalid-target' | 'self' | 'missing-source' | 'group-source' | 'duplicate'

/**
 * Touches no state: it only sorts the sources into edges to add and sources to skip, keeping their
 * order in both lists.
 */
export function planConnectToTarget(
  sourceIds: readonly string[],
  targetId: string,
  nodes: readonly CanvasNode[],
  edges: readonly CanvasEdge[],
  criteria?: EdgeCriteria,
): ConnectPlan {
  const byId = new Map(nodes.map((node) => [node.id, node]))
  const target = byId.get(targetId)
  // The sources that already have an edge into this target.
  const taken = new Set(edges.filter(({ toNode }) => toNode === targetId).map(({ fromNode }) => fromNode))
  const toAdd: PlannedEdge[] = []
  const skipped: { source: string; reason: SkipReason }[] = []
  for (const id of sourceIds) {
    const source = byId.get(id)
    // The first reason that fits wins. A bad target comes first, so it is given for each source:
    // `a` and `b` onto a region yield `invalid-target` twice.
    const reason = ((): SkipReason | undefined => {
      if (!target || target.type === 'group') return 'invalid-target'
      if (id === targetId) return 'self'
      if (!source) return 'missing-source'
      if (source.type === 'group') return 'group-source'
      return taken.has(id) ? 'duplicate' : undefined
    })()
    if (reason) {
      skipped.push({ source: id, reason })
      continue
    }
    // Makes a repeated id a duplicate within the same call: `a, a, queue` adds `a` and `queue` and
    // skips the second `a`.
    taken.add(id)
    const own = criteria ?? inferEdgeCriteria(source)
    toAdd.push({ fromNode: id, toNode: targetId, ...(own && { criteria: own }) })
  }
  return { toAdd, skipped }
}

export function connectAllToTarget(
  sourceIds: readonly string[],
  targetId: string,
  options: { readonly criteria?: EdgeCriteria; readonly keepSelection?: boolean } = {},
): ConnectPlan {
  const { doc, selectedNodeIds } = state$.getState()
  const plan = planConnectToTarget(sourceIds, targetId, doc.nodes, doc.edges, options.criteria)
  // Without a commit there is no undo step. An empty list of sources gives no refusal either, and
  // then an error already on show stays.
  if (plan.toAdd.length === 0) {
    const error = refusalOf(plan.skipped.map(({ reason }) => reason))
    if (error) state$.setState({ error })
    return plan
  }
  const added = plan.toAdd.map(({ fromNode, toNode, criteria }) => newEdge(fromNode, toNode, criteria))
  // A selection that is kept is named anew: it belongs to this edit.
  const selection = options.keepSelection
    ? { selectedNodeIds: [...selectedNodeIds] }
    : { selectedNodeId: '', selectedNodeIds: [], selectedEdgeId: added.at(-1)!.id }
  commitDoc({ ...doc, edges: [...doc.edges, ...added] }, true, true, { error: '', ...selection })
  return plan
}

/**
 * The empty list has to be handled first, because `every` is true for it. The message about a node
 * and itself needs all sources to be that node; `b` and a region onto `b` give the general one.
 */
function refusalOf(reasons: readonly SkipReason[]): string {
  if (reasons.length === 0) return ''
  if (reasons.includes('invalid-target')) return 'Cannot connect to that target.'
  if (reasons.every((reason) => reason === 'self')) return TO_ITSELF
  return reasons.includes('duplicate') ? EXISTS : 'No new relations to create.'
}

export async function deleteEdges(ids: readonly string[]): Promise<void> {
  const wanted = new Set(ids)
  const { canvasName, doc: shown } = state$.getState()
  // Ids without an edge do not count, so the question names the number that will really go, and
  // none is asked for zero.
  const count = shown.edges.filter(({ id }) => wanted.has(id)).length
  if (count === 0) return
  const question = count === 1 ? 'Delete this relation?' : `Delete ${count} relations?`
  // The operator may have moved to another canvas while the question was open; the answer was not
  // meant for that one.
  if (!(await confirmDestructive(question)) || state$.getState().canvasName !== canvasName) return
  // The document is read again after the question. Building on `shown` would drop every edit made
  // in the meantime.
  const { doc, selectedEdgeId } = state$.getState()
  commitDoc(
    { ...doc, edges: doc.edges.filter(({ id }) => !wanted.has(id)) },
    true,
    true,
    wanted.has(selectedEdgeId) ? { selectedEdgeId: '' } : {},
  )
}

/** New criteria make the stored phase stale, so it goes with the old ones. */
export function setEdgeCriteria(id: string, criteria?: EdgeCriteria): void {
  editEdge(id, (edge) => {
    // With `{ kind, ports }` and new criteria this leaves `{ ports, criteria }`. If nothing
    // remains, the outer `withField` removes `devev` as well.
    const devev = withField(edge.devev ?? {}, 'kind', undefined)
    return withField(edge, 'devev', withField(devev, 'criteria', criteria))
  })
}

/** No ports: the edge lets through all that its ends allow. */
export function setEdgePorts(id: string, ports?: readonly Port[]): void {
  // An empty list is turned into undefined here, since `withField` regards only empty records as
  // absent and would store an empty array.
  editEdge(id, (edge) =>
    withField(edge, 'devev', withField(edge.devev ?? {}, 'ports', ports?.length ? [...ports] : undefined)),
  )
}

export function editEdgeLabel(id: string, label: string): void {
  // A label of blanks removes the field, and on an edge without a label that changes nothing, so
  // `editEdge` commits nothing.
  editEdge(id, (edge) => withField(edge, 'label', label.trim() || undefined))
}

export function toggleEdgeArrow(id: string, side: 'from' | 'to'): void {
  const field = side === 'from' ? 'fromEnd' : 'toEnd'
  // Removing the field, rather than storing another value, brings the edge back to what it was
  // before the first toggle.
  editEdge(id, (edge) => withField(edge, field, edge[field] === 'arrow' ? undefined : 'arrow'))
}
