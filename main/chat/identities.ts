import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { AgentIdentity } from '../../shared/ipc/records/chat.ts'
import { parseAgentKey } from './agent-keys.ts'
import { forgetAvatars } from './avatars.ts'
import { avatarFile, hermesHome, isThere, profileFolder, readText } from './profile-files.ts'

const FRESH_MS = 10 * 60_000

interface HostIdentities {
  readonly readAt: number
  readonly byProfile: Promise<ReadonlyMap<string, AgentIdentity>>
}

const known = new Map<string, HostIdentities>()

/** Who the agent is, as the files of its profile say. Nothing for agents of other machines. */
export async function readIdentity(agentKey: string, selfHost: string): Promise<AgentIdentity | null> {
  const target = parseAgentKey(agentKey)
  if (!target) return null
  const { host, profile } = target
  if (host !== selfHost) {
    await forgetHost(host)
    return null
  }
  const kept = known.get(host)
  const isFresh = kept && Date.now() - kept.readAt < FRESH_MS
  const identities = isFresh ? kept : { readAt: Date.now(), byProfile: readIdentities(host) }
  known.set(host, identities)
  return (await identities.byProfile).get(profile) ?? null
}

/** For a host that is another machine from now on. */
export async function forgetHost(host: string): Promise<void> {
  known.delete(host)
  await forgetAvatars(host)
}

async function readIdentities(host: string): Promise<ReadonlyMap<string, AgentIdentity>> {
  const entries = await readdir(join(hermesHome(), 'profiles'), { withFileTypes: true }).catch(() => [])
  const profiles = ['default', ...entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)]
  return new Map(
    await Promise.all(profiles.map(async (profile) => [profile, await identityOf(host, profile)] as const)),
  )
}

async function identityOf(host: string, profile: string): Promise<AgentIdentity> {
  const folder = profileFolder(profile)
  const [brief, ownBrief, env] = await Promise.all([
    readText(join(folder, 'assets/identity-brief.md')),
    readText(join(folder, 'identity-brief.md')),
    readText(join(folder, '.env')),
  ])
  const displayName = displayNameIn(brief) || displayNameIn(ownBrief)
  const matrixUserId = valueIn(env, /^MATRIX_USER_ID=(.*)$/m)
  const homeRoomName = valueIn(env, /^MATRIX_HOME_ROOM_NAME=(.*)$/m)
  return {
    key: `${host}:${profile}`,
    ...(displayName && { displayName }),
    ...(matrixUserId && { matrixUserId }),
    ...(homeRoomName && { homeRoomName }),
    hasAvatar: await isThere(avatarFile(folder)),
  }
}

const displayNameIn = (brief: string) => valueIn(brief, /Display name\/code:(.*)$/m)

const valueIn = (text: string, pattern: RegExp) => pattern.exec(text)?.[1]?.trim()
