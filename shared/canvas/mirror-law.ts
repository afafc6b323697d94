import type { CanvasDoc, CanvasEdge, CanvasNode } from './types.ts'

const RED = '1'

/** Paints flags and phases as colours, for readers that know only JSON Canvas. */
export const applyMirrorLaw = (doc: CanvasDoc): CanvasDoc => ({
  ...doc,
  nodes: doc.nodes.map(mirrorNode),
  edges: doc.edges.map(mirrorEdge),
})

/** A node keeps its red when the flag is gone: it may be the operator's own. */
const mirrorNode = (node: CanvasNode): CanvasNode =>
  node.devev?.flags?.includes('blocker') ? { ...node, color: RED } : node

function mirrorEdge(edge: CanvasEdge): CanvasEdge {
  if (edge.devev?.kind === 'blocks') return { ...edge, color: RED }
  if (edge.devev?.kind !== 'relates' || edge.color !== RED) return edge
  const { color: _, ...uncoloured } = edge
  return uncoloured
}
