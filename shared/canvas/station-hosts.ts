import { STATION_ROLES } from '../settings/types.ts'
import { isExecutableNode, nodeKind } from './kinds.ts'
import type { CanvasDoc, CanvasNode, StationRole } from './types.ts'

/** No caller yet: for whoever gets a role as text. */
export const isStationRole = (value: unknown): value is StationRole =>
  (STATION_ROLES as readonly unknown[]).includes(value)

/** The machine itself. */
export const DEFAULT_STATION_HOST_ID = 'local'

export const STATION_HOST_ID_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/

export const isValidStationHostId = (value: string): boolean => STATION_HOST_ID_PATTERN.test(value)

/** The host at the head of an agent key such as "box-2:coder". */
export function hostIdFromAgentKey(key: unknown): string | undefined {
  if (typeof key !== 'string' || !key.includes(':')) return undefined
  const host = key.slice(0, key.indexOf(':'))
  return isValidStationHostId(host) ? host : undefined
}

/** Where a node stands, as placement and eligibility see it. */
export function resolveNodeHostId({ devev }: CanvasNode): string {
  return (
    devev?.host ||
    devev?.herdr?.host ||
    (devev?.entity?.kind === 'agent' && hostIdFromAgentKey(devev.entity.name)) ||
    DEFAULT_STATION_HOST_ID
  )
}

/** What a station is among others. One that was just installed is nothing yet. */
export interface Station {
  readonly role: StationRole | ''
  readonly hostId: string
}

/**
 * Which machine a card's host means on this station: "local" for this one, and nothing for one that cannot be reached
 * from here. On canvases "local" is the Ruvoded Center, and a Remote has the name that it got there.
 */
export function machineOfHost(hostId: string, station: Station | undefined): string | undefined {
  if (station?.role !== 'remote') return hostId
  return hostId === station.hostId ? DEFAULT_STATION_HOST_ID : undefined
}

/** The other way round: what the canvases call a machine that this station knows. */
export function hostOfMachine(machine: string, station: Station | undefined): string | undefined {
  if (station?.role !== 'remote') return machine
  return machine === DEFAULT_STATION_HOST_ID ? station.hostId : undefined
}

/** For a card that cannot be opened on this station. */
export const whereItRuns = (hostId: string): string =>
  `it runs on ${hostId === DEFAULT_STATION_HOST_ID ? 'the Ruvoded Center' : hostId}, and can be opened there`

/** Nothing for a card that can be opened here. */
export const runsElsewhere = (hostId: string, station: Station): string | undefined =>
  machineOfHost(hostId, station) === undefined ? whereItRuns(hostId) : undefined

/** The node on another host, when it stands on this one. The name of an agent stays as it is. */
export function movedToHost(node: CanvasNode, from: string, to: string): CanvasNode {
  const { devev } = node
  if (devev === undefined || resolveNodeHostId(node) !== from) return node
  const { host, herdr, terminal } = devev
  // A seat whose node names no host runs on this machine, whatever the name of its agent says.
  const isNamed = host ? host === from : herdr?.host !== from && terminal === undefined
  return {
    ...node,
    devev: {
      ...devev,
      ...(isNamed && { host: to }),
      ...(herdr?.host === from && { herdr: { ...herdr, host: to } }),
    },
  }
}

export const isNodeEligibleOnStation = (node: CanvasNode, stationHostId: string): boolean =>
  isExecutableNode(node) && resolveNodeHostId(node) === stationHostId

/** A Remote's watchers reach only agents on the same Remote. */
export function watcherMayTargetAgent(hosts: {
  readonly stationRole: StationRole
  readonly stationHostId: string
  readonly watcherHostId: string
  readonly agentHostId: string
}): boolean {
  return (
    hosts.stationRole === 'command-center' ||
    (hosts.watcherHostId === hosts.stationHostId && hosts.agentHostId === hosts.stationHostId)
  )
}

/** The agents that a watcher or timer is joined to and may reach, each once, in the order of the edges. */
export function agentsReachedFrom(
  doc: CanvasDoc,
  sourceNodeId: string,
  stationRole: StationRole,
  stationHostId: string,
): readonly CanvasNode[] {
  const source = doc.nodes.find(({ id }) => id === sourceNodeId)
  if (source === undefined) return []
  const watcherHostId = resolveNodeHostId(source)

  const agents = new Set<CanvasNode>()
  for (const { fromNode, toNode } of doc.edges) {
    if (fromNode !== sourceNodeId && toNode !== sourceNodeId) continue
    const otherId = fromNode === sourceNodeId ? toNode : fromNode
    const agent = doc.nodes.find(({ id }) => id === otherId)
    if (agent === undefined || nodeKind(agent) !== 'agent' || !agent.devev?.entity?.name) continue
    const agentHostId = resolveNodeHostId(agent)
    if (watcherMayTargetAgent({ stationRole, stationHostId, watcherHostId, agentHostId })) agents.add(agent)
  }
  return [...agents]
}
