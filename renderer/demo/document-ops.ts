/*
 * Plays a scenario's document steps on a canvas document, each on the result of the one before.
 * Nothing is changed in place: a step returns a new document, or the same one if it is of another
 * kind.
 */
import type { CanvasDoc, CanvasNode, DevevFlag } from '../../shared/canvas/types.ts'
import { withDevev } from '../app/document/edit.ts'
import type { DemoOp, DocOp } from './scenario.ts'

/**
 * Typed by `DocOp` when it is filled, so a wrong kind does not compile, yet open to a lookup with
 * any string.
 */
export const DOC_OP_KINDS: ReadonlySet<string> = new Set<DocOp['kind']>([
  'add-nodes',
  'add-edges',
  'remove-nodes',
  'flag',
])

/** The document after all of them. Those that do not concern it leave it as it is. */
export const applyDocOps = (doc: CanvasDoc, ops: readonly DemoOp[]): CanvasDoc => ops.reduce(applyDocOp, doc)

function applyDocOp(doc: CanvasDoc, op: DemoOp): CanvasDoc {
  switch (op.kind) {
    case 'add-nodes':
      return { ...doc, nodes: [...doc.nodes, ...op.nodes] }
    case 'add-edges':
      return { ...doc, edges: [...doc.edges, ...op.edges] }
    case 'remove-nodes':
      // Edges go with either of their ends, so none is left pointing at a removed node.
      return {
        nodes: doc.nodes.filter(({ id }) => !op.ids.includes(id)),
        edges: doc.edges.filter(
          ({ fromNode, toNode }) => !op.ids.includes(fromNode) && !op.ids.includes(toNode),
        ),
      }
    case 'flag': {
      const flagged = (node: CanvasNode) =>
        op.nodeIds.includes(node.id) ? applyFlag(node, op.flag, op.on) : node
      return { ...doc, nodes: doc.nodes.map(flagged) }
    }
    default:
      return doc
  }
}

export function applyFlag(node: CanvasNode, flag: DevevFlag, on: boolean): CanvasNode {
  const flags = node.devev?.flags ?? []
  // The very same node comes back if the flag already stands as wanted, which also prevents
  // duplicates.
  if (flags.includes(flag) === on) return node
  const next = on ? [...flags, flag] : flags.filter((one) => one !== flag)
  // The last flag takes the list with it; no empty one stays behind.
  return withDevev(node, 'flags', next.length > 0 ? next : undefined)
}
