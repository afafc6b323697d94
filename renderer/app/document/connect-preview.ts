/*
 * Works out the roles at both ends of an edge, the ports it would grant and the text that tells
 * the operator so. Nothing is stored.
 */
import { grantLawForRoles, selectGrant } from '../../../shared/canvas/grant-law.ts'
import { offersOf, resolveSpec, roleOf, specOfNode } from '../../../shared/canvas/kinds.ts'
import { ALL_PORTS } from '../../../shared/canvas/ports.ts'
import type { CanvasNode, FactoryRole, Port } from '../../../shared/canvas/types.ts'

export const GRANTLESS_LABEL = 'reach + phase only — no ports offered'

export interface ConnectPreview {
  readonly fromRole: FactoryRole
  readonly toRole: FactoryRole
  readonly ports: readonly Port[]
  readonly label: string
}

/** What an edge between the two nodes will allow, while it is still being drawn. */
export function describeConnectPreview(fromNode?: CanvasNode, toNode?: CanvasNode): ConnectPreview {
  // An end without a node is treated as a plain node that is no group, so there is a preview even
  // before the edge has a target.
  const [from, to] = [fromNode, toNode].map((node) =>
    node ? specOfNode(node) : resolveSpec({ isGroup: false }),
  )
  const fromRole = roleOf(from!)
  const toRole = roleOf(to!)
  const grant = selectGrant(grantLawForRoles(fromRole, toRole))
  // What counts is what the target offers, not the source. The ports keep the order of ALL_PORTS.
  const ports = ALL_PORTS.filter((port) => grant.allows(port, offersOf(to!)))
  const label = ports.length > 0 ? `will grant: ${ports.join(', ')}` : GRANTLESS_LABEL
  return { fromRole, toRole, ports, label }
}
