import { STATION_HOST_ID_PATTERN } from '../../shared/canvas/station-hosts.ts'
import type { StationSettings } from '../../shared/settings/types.ts'

/** An agent's key is its host and its profile there, joined by a colon. */
export interface AgentTarget {
  readonly host: string
  readonly profile: string
}

const PROFILE = /^[A-Za-z0-9_-]+$/

/** Nothing for a text that is no agent key. */
export function parseAgentKey(key: string): AgentTarget | undefined {
  const colon = key.indexOf(':')
  const target = { host: key.slice(0, Math.max(colon, 0)), profile: key.slice(colon + 1) }
  return STATION_HOST_ID_PATTERN.test(target.host) && isHermesProfileName(target.profile) ? target : undefined
}

export const isHermesProfileName = (value: string): boolean => PROFILE.test(value)

/** This profile is the home of the program itself. */
export const isDefaultHermesProfile = (profile: string): boolean => profile === 'default'

export const commandArgs = (profile: string, args: readonly string[]): readonly string[] =>
  isDefaultHermesProfile(profile) ? args : ['-p', profile, ...args]

export interface StationHermesIdentity {
  /** This machine in the list of hosts. */
  readonly hostId: string
  /** The host part of the keys of the agents that run on this machine. */
  readonly agentHostId: string
}

export function resolveHermesStationIdentity(station: StationSettings): StationHermesIdentity {
  const { role, hostId, agentHostId } = station
  if (role !== 'remote') return { hostId, agentHostId: hostId }
  if (!agentHostId) throw new Error('Remote station is missing its canonical Hermes host identity')
  return { hostId, agentHostId }
}
