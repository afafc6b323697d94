import { effectivePorts } from '../../../shared/canvas/admission.ts'
import { canvasDocToCapabilityView } from '../../../shared/canvas/capability-view.ts'
import { roleOfNode } from '../../../shared/canvas/kinds.ts'
import type { CanvasEdge, CanvasNode, FactoryRole, Port } from '../../../shared/canvas/types.ts'

export interface EdgeGrant {
  readonly caller: CanvasNode
  readonly target: CanvasNode
  readonly ports: readonly Port[]
}

/**
 * What the edges between two nodes let them do. Agents act, whichever end an edge was drawn from, and two of them on each
 * other; of two other nodes the first stands for the caller, and may do nothing.
 */
export function grantsBetween(
  from: CanvasNode,
  to: CanvasNode,
  edges: readonly CanvasEdge[],
): readonly [EdgeGrant, ...EdgeGrant[]] {
  const view = canvasDocToCapabilityView({ nodes: [from, to], edges })
  const grant = (caller: CanvasNode, target: CanvasNode) => ({
    caller,
    target,
    ports: effectivePorts(view, caller.id, target.id),
  })
  if (roleOfNode(to) !== 'actor') return [grant(from, to)]
  return roleOfNode(from) === 'actor' ? [grant(from, to), grant(to, from)] : [grant(to, from)]
}

/** What an edge does besides: a watcher or timer wakes the agents that it is joined to. */
export function wakeLabel(from: CanvasNode, to: CanvasNode): string | undefined {
  const roles = [from, to].map(roleOfNode)
  return roles.includes('scheduler') && roles.includes('actor') ? 'its pulses wake the agent' : undefined
}

export const GRANTLESS_LABEL = 'reach + phase only — no ports offered'

export interface ConnectPreview {
  readonly fromRole: FactoryRole
  readonly toRole: FactoryRole
  readonly ports: readonly Port[]
  readonly label: string
}

/** What an edge between the two nodes will allow, while it is still being drawn. From the caller to the target. */
export function describeConnectPreview(fromNode: CanvasNode, toNode: CanvasNode): ConnectPreview {
  // A new edge is without limits, whatever others between the two allow.
  const edge = { id: '', fromNode: fromNode.id, toNode: toNode.id }
  const [{ caller, target, ports }] = grantsBetween(fromNode, toNode, [edge])
  const label = ports.length > 0 ? `will grant: ${ports.join(', ')}` : GRANTLESS_LABEL
  return { fromRole: roleOfNode(caller), toRole: roleOfNode(target), ports, label }
}
