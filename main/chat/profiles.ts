/*
 * Collects the agents of all listed Hermes hosts into one snapshot bundle. The hosts are asked at
 * the same time, each for its profiles and then for its version. One that does not answer makes
 * the bundle not ok and is named in its error, but the agents of the others are still in it.
 */
import type { Entity, SnapshotBundle } from '../../shared/ipc/records/factory.ts'
import { parseHermesProfiles } from '../harness/index.ts'
import { isHermesProfileName, type StationHermesIdentity } from './agent-keys.ts'
import { type HermesHostEntry, listHermesHosts } from './hermes-hosts.ts'
import type { HermesTransport } from './hermes-transport.ts'

/** The agents of all machines. */
export async function fetchHermesBundle(
  hermes: HermesTransport,
  identity: StationHermesIdentity,
): Promise<SnapshotBundle> {
  const fetchedAt = new Date().toISOString()
  const hosts = listHermesHosts(identity)
  const found = await Promise.all(hosts.map((host) => fetchHost(hermes, host)))
  // `found` has the order of `hosts`, so the index links them. An empty list is truthy: a host
  // without profiles has answered.
  const unreachable = hosts.filter((_, index) => !found[index]).map(({ agentHostId }) => agentHostId)
  const bundle = {
    source: 'hermes',
    fetchedAt,
    entities: found.flatMap((entities) => entities ?? []),
  } as const
  if (unreachable.length === 0) return { ...bundle, ok: true }
  return { ...bundle, ok: false, error: `hermes host refresh failed (${unreachable.join(' + ')})` }
}

/** Nothing when the host does not answer. */
async function fetchHost(
  hermes: HermesTransport,
  { agentHostId, hostId, label, isLocal }: HermesHostEntry,
): Promise<readonly Entity[] | undefined> {
  const ask = (...args: readonly string[]) => hermes.run(args, isLocal ? undefined : agentHostId)
  const listed = await ask('profile', 'list')
  if (listed === undefined) return undefined
  const profiles = parseHermesProfiles(listed).filter(({ name }) => isHermesProfileName(name))
  // The version is only asked for when there is an agent to carry it. If that fails, it is left
  // out and the host still counts as reached.
  const version = profiles.length > 0 ? /v\d+\.\d+\.\d+/.exec((await ask('version')) ?? '')?.[0] : undefined
  const updatedAt = new Date().toISOString()
  return profiles.map(({ name, model = 'unknown', gateway = 'unknown' }) => ({
    source: 'hermes',
    key: `${agentHostId}:${name}`,
    kind: 'agent',
    title: name,
    stats: {
      host: label,
      hostId,
      model,
      gateway,
      running: gateway === 'running' ? 1 : 0,
      ...(version !== undefined && { version }),
    },
    updatedAt,
  }))
}
