import { nodeKind } from './kinds.ts'
import { placementMapFromDoc } from './placement.ts'
import type { NodePlacement } from './placement.ts'
import { ALL_PORTS, portSet } from './ports.ts'
import type { PortSet } from './ports.ts'
import { groupMembers, isGroup } from './regions.ts'
import type { CanvasDoc, CanvasEdge, CanvasNode } from './types.ts'

interface NodeMeta {
  readonly kind?: string
  readonly isGroup: boolean
}

/** All that admission knows of a canvas. */
export interface CapabilityView {
  readonly nodeMeta: ReadonlyMap<string, NodeMeta>
  /** Who shares an edge with whom, whatever its direction. */
  readonly connected: ReadonlyMap<string, ReadonlySet<string>>
  readonly regionPeers: ReadonlyMap<string, ReadonlySet<string>>
  /** What the edges between two nodes let through, by `undirectedEdgeKey`. No entry: everything. */
  readonly edgePortMask: ReadonlyMap<string, PortSet>
  readonly placement: ReadonlyMap<string, NodePlacement>
}

export function canvasDocToCapabilityView(doc: CanvasDoc): CapabilityView {
  let regionPeers: CapabilityView['regionPeers'] | undefined
  return {
    nodeMeta: new Map(doc.nodes.map((node) => [node.id, nodeMetaOf(node)])),
    connected: connectionsOf(doc),
    // Only refusals ask for them, and in a large region they are by far the most costly part.
    get regionPeers() {
      return (regionPeers ??= regionPeersOf(doc))
    },
    edgePortMask: portMasksOf(doc),
    placement: placementMapFromDoc(doc),
  }
}

export const nodeMetaOf = (node: CanvasNode): NodeMeta => ({ kind: nodeKind(node), isGroup: isGroup(node) })

export const undirectedEdgeKey = (a: string, b: string): string => (a < b ? `${a}\0${b}` : `${b}\0${a}`)

/** The ports that an edge names, or nothing when it lets everything through. */
export function readEdgePorts(edge: CanvasEdge): PortSet | undefined {
  const ports = portSet(...(edge.devev?.ports ?? []).filter((port) => ALL_PORTS.includes(port)))
  return ports.size === 0 ? undefined : ports
}

function connectionsOf({ edges }: CanvasDoc): ReadonlyMap<string, ReadonlySet<string>> {
  const connected = new Map<string, Set<string>>()
  for (const { fromNode, toNode } of edges) {
    setAt(connected, fromNode).add(toNode)
    setAt(connected, toNode).add(fromNode)
  }
  return connected
}

function regionPeersOf(doc: CanvasDoc): ReadonlyMap<string, ReadonlySet<string>> {
  const peers = new Map<string, Set<string>>()
  for (const members of groupMembers(doc).values()) {
    for (const member of members) {
      const known = setAt(peers, member)
      for (const other of members) if (other !== member) known.add(other)
    }
  }
  return peers
}

/** One edge without a port list opens its pair for good. */
function portMasksOf({ edges }: CanvasDoc): ReadonlyMap<string, PortSet> {
  const masks = new Map<string, PortSet>()
  const open = new Set<string>()
  for (const edge of edges) {
    const key = undirectedEdgeKey(edge.fromNode, edge.toNode)
    const ports = readEdgePorts(edge)
    if (ports === undefined) open.add(key)
    else masks.set(key, ports.union(masks.get(key) ?? portSet()))
  }
  for (const key of open) masks.delete(key)
  return masks
}

function setAt(sets: Map<string, Set<string>>, key: string): Set<string> {
  const existing = sets.get(key)
  if (existing !== undefined) return existing
  const created = new Set<string>()
  sets.set(key, created)
  return created
}
