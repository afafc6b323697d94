/*
 * Decides from a capability view whether one canvas node may use a port on another. The decision
 * runs through a fixed order of checks: both nodes known, an edge between them, placement and
 * route, the roles, and last the ports that the edge lets through. The first failure comes back as
 * a value with a reason for code and a message for people, and nothing is thrown for it. The
 * smaller checks are exported as well, so that callers can ask a single question without a port.
 */
import { undirectedEdgeKey } from './capability-view.ts'
import type { CapabilityView } from './capability-view.ts'
import { grantLawForRoles, selectGrant } from './grant-law.ts'
import { resolveSpec, roleOf } from './kinds.ts'
import { routeAllowed } from './placement.ts'
import type { NodePlacement } from './placement.ts'
import { ALL_PORTS } from './ports.ts'
import type { PortGrant } from './ports.ts'
import type { Port } from './types.ts'

export type ScopeDenialReason =
  | 'invisible'
  | 'not_connected'
  | 'no_port'
  | 'role_law'
  | 'unknown_node'
  | 'placement_unknown'
  | 'route'

/**
 * The `_tag` tells a denial from a `Granted`, so callers must look at it before they read `grant`
 * or `message`.
 */
export interface ScopeDenial {
  readonly _tag: 'ScopeDenial'
  readonly reason: ScopeDenialReason
  readonly caller: string
  readonly target: string
  /**
   * Absent when `checkPlacement` was asked without a port.
   */
  readonly port?: Port
  readonly message: string
}

/**
 * Exists for the type checker only. As the symbol is not exported, other modules cannot write the
 * property that `Granted` demands, short of a cast.
 */
declare const proof: unique symbol

/** Proves an admission: only `admitPure` makes one. */
export interface Granted {
  readonly _tag: 'Granted'
  readonly caller: string
  readonly target: string
  readonly port: Port
  readonly grant: PortGrant
  readonly [proof]: true
}

/** May `caller` use `port` on `target`? The first law that refuses gives the reason. */
export function admitPure(
  view: CapabilityView,
  caller: string,
  target: string,
  port: Port,
): Granted | ScopeDenial {
  const deny = (reason: ScopeDenialReason, message: string): ScopeDenial => ({
    _tag: 'ScopeDenial',
    reason,
    caller,
    target,
    port,
    message,
  })

  // The caller is looked up before the target, so when both are unknown the message names the
  // caller. This has to come before the edge check, because an edge may name a node that the
  // document does not hold.
  const callerMeta = view.nodeMeta.get(caller)
  const targetMeta = view.nodeMeta.get(target)
  if (callerMeta === undefined) return deny('unknown_node', `unknown node "${caller}"`)
  if (targetMeta === undefined) return deny('unknown_node', `unknown node "${target}"`)

  // Sharing a region makes a target visible but gives no ports. Region peers are read only after
  // the edge check has failed, which keeps their costly, lazy computation out of the granted path.
  if (!isConnected(view, caller, target)) {
    return isRegionPeer(view, caller, target)
      ? deny(
          'not_connected',
          `region co-member "${target}" is visible but has no edge from "${caller}" — ports require a connected edge`,
        )
      : deny('invisible', invisibleMessage(caller, target))
  }

  const misplaced = checkPlacement(view, caller, target, port)
  if (misplaced !== undefined) return misplaced

  const targetSpec = resolveSpec(targetMeta)
  const callerRole = roleOf(resolveSpec(callerMeta))
  const targetRole = roleOf(targetSpec)
  const law = grantLawForRoles(callerRole, targetRole)
  // Without a law for this pair of roles no port list on the edge can help, so the edge is not
  // consulted.
  if (law === 'None') {
    return deny('role_law', `role law denies ${callerRole} → ${targetRole} for port "${port}"`)
  }

  // The mask is stored per pair and not per direction, hence the undirected key. It is undefined
  // when an edge of the pair has no port list, and also when a node targets itself without a loop
  // edge.
  const grant = selectGrant(law, view.edgePortMask.get(undirectedEdgeKey(caller, target)))
  // The cast is needed because `proof` has no value at run time; the object really lacks that
  // property.
  return grant.allows(port, targetSpec.offers)
    ? ({ _tag: 'Granted', caller, target, port, grant } as Granted)
    : deny('no_port', `port "${port}" is not granted on edge ${caller} → ${target}`)
}

/** All that `caller` may use on `target`. */
export const effectivePorts = (view: CapabilityView, caller: string, target: string): readonly Port[] =>
  ALL_PORTS.filter((port) => admitPure(view, caller, target, port)._tag === 'Granted')

/**
 * A node counts as connected to itself, so a request to itself goes on to the placement, role and
 * port checks.
 */
export const isConnected = (view: CapabilityView, caller: string, target: string): boolean =>
  caller === target || view.connected.get(caller)?.has(target) === true

export const isRegionPeer = (view: CapabilityView, caller: string, target: string): boolean =>
  view.regionPeers.get(caller)?.has(target) === true

export const placementOf = (view: CapabilityView, id: string): NodePlacement | undefined =>
  view.placement.get(id)

/** Refuses what it cannot place: the view may be older than the canvas. */
export function checkPlacement(
  view: CapabilityView,
  caller: string,
  target: string,
  port?: Port,
): ScopeDenial | undefined {
  const from = placementOf(view, caller)
  const to = placementOf(view, target)
  // The `port` key is left out entirely when none was given, rather than being present as
  // undefined.
  const denied = { _tag: 'ScopeDenial', caller, target, ...(port !== undefined && { port }) } as const
  if (from === undefined || to === undefined) {
    // When both placements are missing, the caller is the one named.
    const missing = from === undefined ? caller : target
    return {
      ...denied,
      reason: 'placement_unknown',
      message: `placement unknown for "${missing}" — fail closed (stale or missing projection)`,
    }
  }
  if (routeAllowed(from, to)) return undefined
  return {
    ...denied,
    reason: 'route',
    message: `route denied ${runtimeName(from)} → ${runtimeName(to)}: cross-runtime actions require a Ruvoded Center route (Station↔Station is not representable as a grant)`,
  }
}

export const invisibleMessage = (caller: string, target: string): string =>
  `target "${target}" is not visible from "${caller}" — no edge and not region co-members`

const runtimeName = ({ runtime }: NodePlacement): string =>
  runtime._tag === 'Cc' ? 'cc' : `station(${runtime.hostId})`
