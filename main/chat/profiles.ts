import type { Entity, SnapshotBundle } from '../../shared/ipc/records/factory.ts'
import { parseHermesProfiles } from '../harness/managed-lists.ts'
import { runCli } from '../process/cli.ts'
import { isHermesProfileName, type StationHermesIdentity } from './agent-keys.ts'

const COMMAND_TIMEOUT_MS = 12_000
const LOCAL_LABEL = 'local'

/** The agents of this machine. */
export async function fetchProfiles(identity: StationHermesIdentity): Promise<SnapshotBundle> {
  const fetchedAt = new Date().toISOString()
  const bundle = { source: 'hermes', fetchedAt } as const
  const listed = await runCli('hermes', ['profile', 'list'], COMMAND_TIMEOUT_MS)
  if (!listed.ok) {
    return {
      ...bundle,
      ok: false,
      error: `hermes host refresh failed (${identity.agentHostId})`,
      entities: [],
    }
  }
  const profiles = parseHermesProfiles(listed.stdout).filter(({ name }) => isHermesProfileName(name))
  const version = profiles.length > 0 ? await readVersion() : undefined
  return {
    ...bundle,
    ok: true,
    entities: profiles.map(({ name, model = 'unknown', gateway = 'unknown' }): Entity => ({
      source: 'hermes',
      key: `${identity.agentHostId}:${name}`,
      kind: 'agent',
      title: name,
      stats: {
        host: LOCAL_LABEL,
        hostId: identity.hostId,
        model,
        gateway,
        running: gateway === 'running' ? 1 : 0,
        ...(version !== undefined && { version }),
      },
      updatedAt: fetchedAt,
    })),
  }
}

async function readVersion(): Promise<string | undefined> {
  const answer = await runCli('hermes', ['version'], COMMAND_TIMEOUT_MS)
  return answer.ok ? /v\d+\.\d+\.\d+/.exec(answer.stdout)?.[0] : undefined
}
