/*
 * Works out where nodes run and which placements may reach each other. A node's host id is
 * compared with the command centre's: the same id gives Cc, any other a Station that carries it.
 * Route checks and labels look only at that runtime, so placements should be compared only when
 * they were resolved with the same topology.
 */
import { DEFAULT_STATION_HOST_ID, resolveNodeHostId } from './station-hosts.ts'
import type { CanvasDoc, CanvasNode } from './types.ts'

export type RuntimePlacement = { readonly _tag: 'Cc' } | { readonly _tag: 'Station'; readonly hostId: string }

/** Where one node runs. */
export interface NodePlacement {
  readonly runtime: RuntimePlacement
  readonly assignment: string
}

interface PlacementTopology {
  /** The host that counts as the Ruvoded Center. */
  readonly commandCenterHostId: string
}

export const DEFAULT_PLACEMENT_TOPOLOGY: PlacementTopology = { commandCenterHostId: DEFAULT_STATION_HOST_ID }

export function resolveNodePlacement(node: CanvasNode, topology = DEFAULT_PLACEMENT_TOPOLOGY): NodePlacement {
  const hostId = resolveNodeHostId(node)
  const runtime: RuntimePlacement =
    hostId === topology.commandCenterHostId ? { _tag: 'Cc' } : { _tag: 'Station', hostId }
  // The assignment keeps the host id even for Cc, whose runtime has no room for it.
  return { runtime, assignment: hostId }
}

/**
 * If two nodes share an id, the later one wins.
 */
export const placementMapFromDoc = (
  doc: CanvasDoc,
  topology = DEFAULT_PLACEMENT_TOPOLOGY,
): ReadonlyMap<string, NodePlacement> =>
  new Map(doc.nodes.map((node) => [node.id, resolveNodePlacement(node, topology)]))

/** Everything may reach everything, but for two different Remotes. */
export const routeAllowed = (caller: NodePlacement, target: NodePlacement): boolean =>
  caller.runtime._tag === 'Cc' ||
  target.runtime._tag === 'Cc' ||
  caller.runtime.hostId === target.runtime.hostId

export const placementLabel = ({ runtime }: NodePlacement): string =>
  runtime._tag === 'Cc' ? 'cc' : `station:${runtime.hostId}`
