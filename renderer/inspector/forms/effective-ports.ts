import { grantLawForRoles, selectGrant } from '../../../shared/canvas/grant-law.ts'
import { offersOf, roleOf } from '../../../shared/canvas/kinds.ts'
import type { NodeSpec } from '../../../shared/canvas/kinds.ts'
import { ALL_PORTS } from '../../../shared/canvas/ports.ts'
import type { PortSet } from '../../../shared/canvas/ports.ts'
import type { Port } from '../../../shared/canvas/types.ts'

/** What the caller may use on the target. Without a mask the edges between them limit nothing. */
export function effectivePorts(
  caller: NodeSpec,
  target: NodeSpec,
  mask: PortSet | undefined,
): readonly Port[] {
  const grant = selectGrant(grantLawForRoles(roleOf(caller), roleOf(target)), mask)
  return ALL_PORTS.filter((port) => grant.allows(port, offersOf(target)))
}
