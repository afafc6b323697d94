import { PortGrant } from './ports.ts'
import type { PortSet } from './ports.ts'
import type { FactoryRole } from './types.ts'

export type RolePair =
  | { readonly _tag: 'ActorSink' | 'ActorActor' | 'ActorScheduler' | 'ActorGeography' }
  | { readonly _tag: 'Denied'; readonly from: FactoryRole; readonly to: FactoryRole }

export type GrantLaw = 'Full' | 'OptIn' | 'None'

/** Only actors act, on sinks freely and on each other where an edge names the ports. */
export function grantLawBetween(pair: RolePair): GrantLaw {
  if (pair._tag === 'ActorSink') return 'Full'
  return pair._tag === 'ActorActor' ? 'OptIn' : 'None'
}

const PAIR_OF_ACTOR = {
  sink: 'ActorSink',
  actor: 'ActorActor',
  scheduler: 'ActorScheduler',
  geography: 'ActorGeography',
} as const

export const canonicalRolePair = (from: FactoryRole, to: FactoryRole): RolePair =>
  from === 'actor' ? { _tag: PAIR_OF_ACTOR[to] } : { _tag: 'Denied', from, to }

export const grantLawForRoles = (from: FactoryRole, to: FactoryRole): GrantLaw =>
  grantLawBetween(canonicalRolePair(from, to))

/** The mask is what the edges between the two nodes let through; without one they let everything through. */
export function selectGrant(law: GrantLaw, mask?: PortSet): PortGrant {
  if (law === 'Full') return mask === undefined ? PortGrant.full : PortGrant.full.attenuate(mask)
  return law === 'OptIn' && mask !== undefined ? PortGrant.subset(mask) : PortGrant.empty
}
